#pragma once

#include <atomic>
#include <map>

#include "media/rezav/base/msg_sys.h"
#include "media/rezav/base/records.h"
#include "media/rezav/config/manager_interfaces.h"
#include "media/rezav/config/statistics.h"
#include "media/rezav/module/pipe.h"

class IConfigEnvContext;
struct SourceContext;

// Marks a message that filters hand to the engine at once.
constexpr const char* kDirectMessageKey = "message no post to engine message queue";

enum ModuleFlag : uint32_t {
  // On an audio consumer: it joins a running playback and reports no first sync.
  EFLAG_MODULE_TRACK_SWITCH = 1,
};

// What the quality monitor asks with GetModuleParam. Counts are running totals.
enum ModuleParamKind : int32_t {
  MODULE_PARAM_AV_UNSYNC = 1,          // video consumer: pictures out of step with the sound
  MODULE_PARAM_VIDEO_DECODE = 4,       // frames decoded, packets taken
  MODULE_PARAM_AUDIO_DECODE = 5,       // the same
  MODULE_PARAM_HARDWARE = 6,           // video decoder: its DecodingKind
  MODULE_PARAM_SAMPLES_PER_FRAME = 7,  // audio decoder
};

enum DecodingKind : int32_t { DECODING_SOFTWARE = 1, DECODING_HARDWARE = 2 };

using MediaCounts = std::map<MediaType, int32_t>;

// Filled by the module's Construct. After that only the flags change.
struct ModuleSpec {
  int64_t index = 0;
  const char* name = nullptr;
  ModuleKind kind = KIND_SOURCER;
  // How many pipelines of each media type it is part of. Sourcers fill it too.
  MediaCounts inputs{};
  // How many buffers its output pipes hold.
  MediaCounts outputs{};
  std::atomic<uint32_t> flags{0};
};

// One stage of a pipeline, as filters, managers and the engine see it. Any thread may call.
class IModule : public IModuleView {
 public:
  static constexpr InterfaceId kId = interface_id::kModule;

  // ME_FAILED for a kind that the module does not count.
  virtual int32_t GetModuleParam(int32_t kind, int32_t* first, int32_t* second) = 0;
  // With `wait`, returns the module's answer. Never wait on the module's own thread.
  virtual int32_t SendModuleCmd(SCmd cmd, bool wait) = 0;
  virtual ModuleSpec* GetModuleSpec() = 0;
  // Sourcers hand these to their source.
  virtual int32_t SetModuleParam(const AMessage& params) = 0;
};

// What a module is scored and made for.
struct ModuleRequest {
  IObject* owner = nullptr;  // the filter, which answers for IEngineMsgSink
  ZudGeneralConfig* config = nullptr;
  SourceContext* source = nullptr;  // sourcers: the current or the next source, whichever is meant
  sp<IModule> upstream{};           // decoders and consumers: the module that will feed it
  MediaType mediaType = MEDIA_ANY;
};

// The module manager numbers the modules of its engine.
class IModuleNumbers : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_MODULES;

  virtual int64_t NextModuleIndex() = 0;
};

// What sourcers, decoders and consumers have in common. CActiveModule adds thread and pipes.
class CModule : public virtual CObject, public IModule {
 public:
  explicit CModule(const ModuleRequest& request);
  ~CModule() override;

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return mSpec.name; }
  int32_t GetId() const override;

  const char* GetModuleName() const override { return mSpec.name; }
  int32_t QueryModuleInfo(AMessage*) override { return ME_OK; }
  int32_t GetModuleParam(int32_t, int32_t*, int32_t*) override { return ME_OK; }
  int32_t SendModuleCmd(SCmd, bool) override { return ME_OK; }
  ModuleSpec* GetModuleSpec() override { return &mSpec; }
  int32_t SetModuleParam(const AMessage&) override { return ME_OK; }

  // Three ways up; an owner that does not listen swallows the message. This one does not wait.
  int32_t NotifyEngine(SMsg msg);
  // Returns once the filter has handled it.
  int32_t NotifyEngineSync(SMsg msg);
  // Past all queues, on the caller's thread.
  int32_t NotifyEngineDirect(SMsg& msg);
  // Posts MSG_DATASOURCE_INFO with this "info_code".
  int32_t NotifyInfoCode(int32_t infoCode);

 protected:
  int64_t NextModuleIndex();
  // Takes the next index too.
  void DescribeModule(const char* name, ModuleKind kind, MediaCounts inputs,
                      MediaCounts outputs = {});
  // Gives the current buffer, if there is one, back to the pipe. It is empty afterwards.
  int32_t ReturnCurrentBuffer(const sp<IPipe>& pipe);
  // The first step of deletion, while the module is whole: stop being called from outside.
  virtual void StopListening() {}

  ModuleSpec mSpec;
  ZudGeneralConfig* const mpConfig;
  IConfigEnvContext* const mpEnv;  // null without a configuration
  IObject* const mpOwner;
  // Stays, with its codec descriptions, as long as this module does. Null for sourcers.
  const sp<IModule> mpUpModule;
  CGBuffer mCurBuffer;  // the module's own thread only
  CStreamStat mAudioStat;
  CStreamStat mVideoStat;
  CStreamStat mSubtitleStat;
};

// The codec descriptions of a source. They belong to its sourcer; null where there is none.
class ICodecInfoSource : public virtual IObject {
 public:
  virtual sp<SMediaInfo> GetMediaInfo() = 0;
  virtual AudioTrackInfo* GetCurAudioInfo() = 0;
  virtual VideoTrackInfo* GetCurVideoInfo() = 0;
  virtual SubtitleCodecInfo* GetCurSubtitleInfo() = 0;
};
