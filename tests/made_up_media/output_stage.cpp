/*
 * Puts consumers under test between an idle decoder, whose pipe Feed fills, and real outputs that
 * report back through Render. Configure comes first, then the constructor starts the clock, and
 * Add joins each consumer to its decoder, pipe and clock observer before running it. Messages,
 * shown pictures and overlays are collected under mLock, and the getters return copies, so a test
 * can look while the outputs go on.
 */
#include "tests/made_up_media/output_stage.h"

#include <algorithm>

#include "media/rezav/module/active_module.h"

namespace {
// Only describes the stream and owns the pipe.
class IdleDecoder : public CActiveDecoder {
 public:
  explicit IdleDecoder(const ModuleRequest& request)
      : CActiveDecoder("IdleDecoder", request), mType(request.mediaType) {}

  int32_t Construct() {
    DescribeModule("Idle Decoder", KIND_DECODER, {{mType, 1}});
    return CActiveObject::Construct();
  }
  VideoTrackInfo* GetCurVideoInfo() override { return &mVideo; }
  AudioTrackInfo* GetCurAudioInfo() override { return &mAudio; }
  void NoteMade(const CGBuffer& buffer) { mNewestPts = buffer.pts; }

 private:
  const MediaType mType;
  VideoTrackInfo mVideo{.codec = {.width = OutputStage::kWidth, .height = OutputStage::kHeight},
                        .dec_process = {.omx_pixfmt = 19}};
  AudioTrackInfo mAudio;
};

CManagerClock* StartClock(ZudGeneralConfig* config) {
  auto* clock = config->GetManager<CManagerClock>();
  clock->SetClockSource(CClockSourceSystem::Create());
  clock->Start();
  return clock;
}
}  // namespace

Owned<ZudGeneralConfig> OutputStage::Configure(AMessage settings) {
  ManagerMakers makers = GraphManagerMakers();
  makers.hal = CManagerHAL::Create;
  Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create(makers);
  for (const char* output : {"video hal type", "audio hal type"}) {
    // An output named in the settings is kept; only a missing one becomes "osal".
    if (AString given; !settings.findString(output, &given)) settings.setString(output, "osal");
  }
  settings.setFloat("set audio volume", 1);
  config->SetupContext(std::make_shared<AMessage>(std::move(settings)));
  Query<IConfigTimeStamp>(config.get())->SetAVSyncPolicy(2);
  return config;
}

// The clock is declared ahead of the observer and so initialised first, as the observer is made
// from it.
OutputStage::OutputStage(ZudGeneralConfig* config)
    : CActiveFilter(nullptr, config), clock(StartClock(config)), observer(clock->CreateObserver()) {
  mSpec.index = NextFilterIndex();
  // The stage goes out as a bare pointer and comes back as the first argument of Render, which
  // casts it to exactly this type.
  Query<IConfigHAL>(config)->SetHalSettings({.renderSurface = this, .renderCallback = Render},
                                            true);
}

OutputStage::~OutputStage() {
  // The consumers go while the clock they observe still runs.
  Stop();
  clock->Stop();
}

void* OutputStage::QueryInterface(const InterfaceId& id) {
  return Answer<IMsgSink, IEngineMsgSink>(this, id);
}

sp<IModule> OutputStage::Add(const SModuleRegEntry& entry, MediaType type, ZudRational frameRate) {
  ModuleRequest request{.owner = this, .config = mpConfig, .mediaType = type};
  request.upstream = CreateModule<IdleDecoder>(request);
  // Set before the consumer is scored and made, so that it can read the rate from its upstream at
  // any point.
  Query<IModuleDecoder>(request.upstream.get())->GetCurVideoInfo()->codec.frameRate = frameRate;
  mDecoders[type] = request.upstream;
  mpManagerModules->AddModule(this, request.upstream);
  mpManagerModules->BindModuleOutputPipe(request.upstream.get(), type);
  mPipes[type] = mpManagerPipes->GetModuleOutputPipe(request.upstream.get(), type);

  // A score of zero or less refuses the request, and Add returns null.
  const sp<IModule> module = entry.ParseModule(request) > 0 ? entry.Create(request) : nullptr;
  if (!module) return nullptr;
  mpManagerModules->AddModule(this, module);
  mpManagerModules->ConnectModule(module.get(), request.upstream.get(), type);
  auto* consumer = Query<IModuleConsumer>(module.get());
  consumer->SetClockObserver(observer);
  // Only sound is permitted to lead the clock; pictures just follow the observer they share.
  if (type == MEDIA_AUDIO) consumer->PermitMainObserver();
  // Runs last, when the pipe is connected and the observer set, because the module may start work
  // at once.
  module->SendModuleCmd(SCmd(CMD_RUN), true);
  return mConsumers.emplace_back(module);
}

void OutputStage::Feed(CGBuffer buffer) {
  // Throws when no Add was made for this type, since the pipe comes from there.
  const sp<IPipe> pipe = mPipes.at(buffer.GetMediaType());
  if (buffer.GetBufferType() == ETYPE_BUFFER_DATA)
    dynamic_cast<IdleDecoder&>(*mDecoders.at(buffer.GetMediaType())).NoteMade(buffer);
  pipe->PostToPipe(std::move(buffer), true);
}

void OutputStage::Send(const SCmd& cmd) {
  for (const sp<IModule>& consumer : mConsumers) consumer->SendModuleCmd(cmd, true);
}

void OutputStage::Stop() {
  // Goes out while mConsumers is still filled. A second Stop finds the lists empty, so the
  // destructor may repeat it.
  Send(SCmd(CMD_MODULE_STOP));
  DoRemoveModules();
  mConsumers.clear();
  mDecoders.clear();
}

int32_t OutputStage::MsgProc(SMsg& msg) {
  const std::scoped_lock lock(mLock);
  mMessages.push_back(msg);
  return ME_OK;
}

void OutputStage::Render(void* stage, int event, void* record) {
  auto& self = *static_cast<OutputStage*>(stage);
  const int64_t clockMs = self.observer->GetTime() / kTicksPerMs;
  // Render may come from a thread of the outputs, so all it notes is guarded. What the record
  // points to depends on the event, and for the display size it is also written to, as the answer.
  const std::scoped_lock lock(self.mLock);
  if (event == RENDER_EVENT_FRAME)
    self.mPictures.push_back({static_cast<FrameDescriptor*>(record)->timeMs, clockMs});
  if (event == RENDER_EVENT_DISPLAY_SIZE) static_cast<DisplaySize*>(record)->covered = self.covered;
  if (event == RENDER_EVENT_OVERLAY) {
    auto* overlay = static_cast<OverlayPicture*>(record);
    // The swap takes the new overlay without a copy and hands the layer's former one back to the
    // caller.
    std::swap(self.mOverlays[overlay->layer], *overlay);
  }
}

std::vector<SMsg> OutputStage::Messages() const {
  const std::scoped_lock lock(mLock);
  return mMessages;
}

std::vector<SMsg> OutputStage::Messages(int32_t code) const {
  // The other overload takes the lock and returns a copy. Locking here as well would deadlock, as
  // the mutex is not recursive.
  std::vector<SMsg> messages = Messages();
  std::erase_if(messages, [code](const SMsg& msg) { return msg.code != code; });
  return messages;
}

std::vector<OutputStage::Picture> OutputStage::Pictures() const {
  const std::scoped_lock lock(mLock);
  return mPictures;
}

OverlayPicture OutputStage::Overlay(int32_t layer) const {
  const std::scoped_lock lock(mLock);
  // A layer that was never drawn gives an empty overlay.
  return mOverlays.contains(layer) ? mOverlays.at(layer) : OverlayPicture();
}
