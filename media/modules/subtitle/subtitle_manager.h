#pragma once

#include <vector>

#include "media/component/manager/subtitle_manager.h"

class CManagerSubtitleUnit;

// Gives the engines that are made from now on a CManagerSubtitle.
void RegisterSubtitles();

// Keeps one unit for each subtitle source that it was given, and hands every operation to all of
// them in that order. A unit that fails does not stop the others, and does not change the answer.
class CManagerSubtitle : public virtual CObject, public IManagerSubtitle {
 public:
  static Owned<IManagerSubtitle> Create(IMsgSink* engine, ZudGeneralConfig* config);
  ~CManagerSubtitle() override;

  void Delete() override;
  const char* GetObjectName() const override { return "Manager Subtitle"; }

  // ME_BAD_PARAM without a path, ME_NOT_EXIST for a file that can't be read.
  int32_t AddSubtitleSource(const char* path, int32_t id) override;
  int32_t DriveSubtitlePipeline() override;
  int32_t StartSubtitlePipeline() override;
  int32_t BeginSubtitlePlayback(int64_t firstPts) override;
  int32_t PauseSubtitlePipeline() override;
  int32_t ResumeSubtitlePipeline() override;
  int32_t FlushSubtitlePipeline() override;
  int32_t RefreshSubtitlePipeline() override;
  int32_t SeekSubtitlePipeline(int64_t target) override;
  int32_t OffsetSubtitleShifting(int64_t offset) override;
  int32_t SelectSubtitleTrack(const SCmd& cmd) override;
  int32_t RemoveSelectedSubtitleTrack(const SCmd& cmd) override;
  int32_t GetUnitCount() const override;
  int32_t RemoveSubtitlePipeline() override;
  int32_t SwitchSubtitle(int32_t on) override;
  int32_t SetSubtitleStyle(int32_t reset, const SubtitleStyle* style) override;
  int32_t LoadSubtitleUrl(int32_t id, const char* url) override;

 private:
  using Unit = CManagerSubtitleUnit;

  CManagerSubtitle(IMsgSink* engine, ZudGeneralConfig* config);
  std::vector<sp<Unit>> Units() const;
  template <class Operation, class... Arguments>
  int32_t ForEach(Operation operation, const Arguments&... arguments);

  IMsgSink* const mpEngine;
  ZudGeneralConfig* const mpConfig;

  mutable CMutex mLock;          // guards the list
  std::vector<sp<Unit>> mUnits;  // none leaves before the manager goes
};
