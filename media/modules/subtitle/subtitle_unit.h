#pragma once

#include <atomic>
#include <string>

#include "media/component/manager/managers.h"
#include "media/component/manager/subtitle_manager.h"
#include "media/rezav/module/registry.h"

constexpr const char* kSubtitleManagerTag = "manager_subtitle";

// Builds and drives one subtitle pipeline: an extra one, with a sourcer of its own for a file or an
// address, or an intra one behind the main sourcer. It is the filter of its modules but has no
// thread: see IManagerSubtitle for who calls what. Without a pipeline its operations answer
// ME_NOT_EXIST.
class CManagerSubtitleUnit : public CActiveFilter, public IEngineMsgSink {
 public:
  static Owned<CManagerSubtitleUnit> Create(IMsgSink* engine, ZudGeneralConfig* config) {
    return CreateObject<CManagerSubtitleUnit>(engine, config);
  }
  using CActiveFilter::CActiveFilter;

  int32_t Construct();
  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "Manager Subtitle"; }

  // From the modules, on their threads.
  int32_t PostMsg(SMsg msg, int64_t delayMs = 0) override;
  int32_t SendMsg(SMsg msg) override;
  int32_t MsgProc(SMsg& msg) override { return OnModuleMessage(msg); }

  int32_t AcceptExtraSubtitleFile(std::string_view path);
  void SetTrackIndex(int32_t index) { mTrackIndex = index; }
  int32_t GetTrackIndex() const { return mTrackIndex; }

  int32_t DriveSubtitlePipeline();
  int32_t StartSubtitlePipeline();
  int32_t RemoveSubtitlePipeline();
  int32_t SelectSubtitleTrack(const SCmd& cmd);
  int32_t RemoveSelectedSubtitleTrack(const SCmd& cmd);

  int32_t BeginSubtitlePlayback();
  int32_t PauseSubtitlePipeline();
  int32_t ResumeSubtitlePipeline();
  int32_t FlushSubtitlePipeline();
  int32_t RefreshSubtitlePipeline();
  int32_t SeekSubtitlePipeline(int64_t target);
  int32_t OffsetSubtitleShifting(int64_t offset);
  int32_t SwitchSubtitle(int32_t on);
  int32_t SetSubtitleStyle(int32_t reset, const SubtitleStyle* style);
  int32_t LoadSubtitleUrl(const char* url);

 private:
  int32_t OnModuleMessage(SMsg msg);

  int32_t CreateSubtitleSource();
  int32_t CreateExtraSource();
  int32_t UseIntraSource();
  sp<IModule> FindMainSourcer() const;
  int32_t BindSourcePipe();
  int32_t CreateProcesserAndConsumer();
  // Scores, makes and connects one module. Null on failure.
  sp<IModule> AppendModule(const SModuleRegEntry& entry, const sp<IModule>& upstream,
                           const char* role, const char* checkText);
  void ApplyModuleSync(const CPipeline& pipeline);
  void StartAtPlaybackPosition(CPipeline& pipeline);
  int64_t GetPlaybackPosition();
  // In place of the present pipeline, if there is one.
  int32_t Rebuild(bool extra, bool paused);
  int32_t SelectIntraTrack(int32_t track, bool paused);

  sp<CPipeline> Pipeline() const;
  // The same, with a complaint when there is none.
  sp<CPipeline> RequirePipeline() const;
  // The modules that are this unit's to command.
  int32_t OwnModules() const { return mbExtra ? SELECT_ALL : SELECT_DOWNSTREAM; }
  int32_t SendToPipeline(const SCmd& cmd, int32_t selector);

  std::atomic<int32_t> mTrackIndex{-1};
  std::atomic<bool> mbExtra{false};

  // For whoever builds and removes, one at a time.
  bool mbLive = false;
  bool mbNeedDrive = true;
  bool mbStarted = false;
  std::string mExtraPath;
  sp<IModule> mpSourcer;
  sp<IPipe> mpSourcePipe;

  mutable CMutex mLock;  // guards the pointer
  sp<CPipeline> mpSubtitlePipeline;
};
