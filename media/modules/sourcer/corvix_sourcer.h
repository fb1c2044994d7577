#pragma once

#include "media/modules/sourcer/abr_impairment.h"
#include "media/modules/sourcer/quality_times.h"
#include "media/modules/sourcer/queue_sourcer.h"

// The sourcer for adaptive streams. Construct blocks until the extractor knows the tracks.
class CModuleCorvixSourcer : public CQueueSourcer {
 public:
  static int32_t ParseSource(const ModuleRequest& request);
  static int32_t ClearParser();
  // A general sourcer for a stream that turns out to be none for the extractor.
  static Owned<IModule> Create(const ModuleRequest& request);

  explicit CModuleCorvixSourcer(const ModuleRequest& request) : CQueueSourcer(kNames, request) {}
  ~CModuleCorvixSourcer() override;
  int32_t Construct();
  void Delete() override;

  int32_t QueryModuleInfo(AMessage* query) override;
  int32_t MsgProc(SMsg& msg) override;
  bool IsInterrupted() override { return InterruptWrapper(); }
  void OnRun() override;

 private:
  static const Names kNames;

  void CoverToCGBuffer(const CMediaSample& sample) override;
  std::optional<int32_t> RunCommand(const SCmd& cmd) override;
  int32_t DoSeek(const SCmd& cmd) override;
  void DoStop() override;
  void BeforePost() override;
  int32_t ForceStop() override;

  bool InterruptWrapper();
  int32_t CreateExtractor();
  void CreateController();
  int32_t LoadSource();
  int32_t WaitForExtractor();
  void FindMediaStream();
  void FetchStartPlayTimes();
  void FollowVideo(const CMediaSample& sample);
  void CountQuality(int32_t segment, int32_t gear);
  void AnalyseImpairment();
  std::optional<int32_t> AnswerFromExtractor(AMessage* query);
  void AnswerQualityCounts(AMessage* query);

  // From Construct until Delete.
  Owned<CExtractor> mpExtractor;
  std::unique_ptr<IBitrateController> mpZeruvid;  // null for a stream in one gear

  // The module's thread's.
  int64_t mLastVideoPts = 0;
  int64_t mLastAudioPts = 0;
  int32_t mLastSegment = -1;

  CMutex mStatisticsLock;  // guards the rest
  StartPlayTimes mStartPlayTimes;
  QualityTimes mQualityTimes;
  AbrImpairment mImpairment;
  std::optional<int64_t> mBeginPlaybackTime;
  std::optional<int64_t> mSeekTime;
};
