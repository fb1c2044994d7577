#include "media/rezav/config/param_handlers.h"

#include <limits>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

namespace {

// One query on its way to the module that knows the answer.
class Inquiry {
 public:
  Inquiry(ZudGeneralConfig* config, const char* tag, AMessage& query)
      : mpConfig(config), mTag(tag), mQuery(query) {}

  int32_t Answer();

 private:
  struct Question {
    std::string_view item;
    AMessage::ItemType type;
    int32_t (Inquiry::*answer)(const Question&);
    const char* failure = nullptr;  // logged when the module is missing
  };
  static const Question kQuestions[];

  int32_t FromSourcer(const Question& question);
  int32_t Position(const Question& question);
  int32_t BufferState(const Question& question);
  int32_t StartPosition(const Question& question);
  int32_t AudioTrack(const Question& question);
  int32_t Duration(const Question& question);
  int32_t Resolution(const Question& question);
  int32_t Picture(const Question& question);
  int32_t Target(const Question& question);
  int32_t Seekable(const Question& question);
  int32_t Url(const Question& question);
  int32_t ResponseHeader(const Question& question);
  int32_t DecoderType(const Question& question);
  int32_t AccurateSeek(const Question& question);

  bool IsAsked(const Question& question) const;
  sp<IModuleView> Find(ModuleKind kind, MediaType type) const;
  sp<IModuleView> Sourcer() const { return Find(KIND_SOURCER, MEDIA_ANY); }
  sp<IModuleView> PositionConsumer() const;
  bool IsAudioPipelineEmpty() const;
  // False without a module. What the module returns does not count.
  bool Forward(const sp<IModuleView>& module, const Question& question);
  int32_t Missing(const char* failure) const;
  int32_t PlayerId() const { return Query<IConfigEnvContext>(mpConfig)->GetDataSourceId(); }

  ZudGeneralConfig* const mpConfig;
  const char* const mTag;
  AMessage& mQuery;
};

constexpr auto kInt32 = AMessage::kTypeInt32;
constexpr auto kInt64 = AMessage::kTypeInt64;
constexpr auto kDouble = AMessage::kTypeDouble;

// The first that the query holds is answered.
const Inquiry::Question Inquiry::kQuestions[] = {
    {"current position", kInt64, &Inquiry::Position,
     "Cannot get consumer module during get current position"},
    {"buffer state set", kInt32, &Inquiry::BufferState},
    {"start position", kInt64, &Inquiry::StartPosition,
     "Cannot get source module during get start position"},
    {"current audio track", kInt32, &Inquiry::AudioTrack},
    {"duration", kInt64, &Inquiry::Duration, "Cannot get source module during get duration"},
    {"resolution", kInt32, &Inquiry::Resolution},
    {"capture picture", kInt32, &Inquiry::Picture,
     "Get Video consumer failed, capture picture return null"},
    {"current bit rate", kInt64, &Inquiry::FromSourcer, "Get current bitrate failed."},
    {"current target", kInt32, &Inquiry::Target, "Get current bitrate failed."},
    {"seekable", kInt32, &Inquiry::Seekable, "Cannot get source module seekable param"},
    {"current netsource url", kInt32, &Inquiry::Url,
     "Cannot get source module current net url param"},
    {"sample aspect ratio", kInt32, &Inquiry::FromSourcer, "Get sample aspect ratio failed."},
    {"display aspect ratio", kInt32, &Inquiry::FromSourcer, "Get display aspect ratio failed."},
    {"current url response header", kInt32, &Inquiry::ResponseHeader,
     "Cannot get source module current net url param"},
    {"video frame rate", kDouble, &Inquiry::FromSourcer, "Get current frame rate failed."},
    {"video key frame size", kInt64, &Inquiry::FromSourcer, "Get current key frame size failed."},
    {"avg video bitrate", kInt64, &Inquiry::FromSourcer, "Get avg video bitrate failed."},
    {"decoder type", kInt32, &Inquiry::DecoderType, "Get decoder type failed."},
    {"source codec type", kInt32, &Inquiry::FromSourcer, "Get source codec type failed."},
    {"support change source", kInt32, &Inquiry::FromSourcer, "Get SupportChangeSource failed."},
    {"source enable accurate seek", kInt32, &Inquiry::AccurateSeek},
    {"source consumed size", kInt64, &Inquiry::FromSourcer, "Get SourceConsumedSize failed."},
    {"BA count info", kInt32, &Inquiry::FromSourcer, "Get BA count info failed."},
    {"Qoe calc info", kInt32, &Inquiry::FromSourcer, "Get Qoe calc info failed."},
    {"avg speed before buffering", kInt32, &Inquiry::FromSourcer,
     "Get AvgSpeedBeforeBuffering failed."},
    {"avg bitrate before buffering", kInt32, &Inquiry::FromSourcer,
     "Get DKeyAvgBitrateBeforeBuffering failed."},
    {"film tracks", kInt32, &Inquiry::FromSourcer},
    {"abr impairment info", kInt32, &Inquiry::FromSourcer, "Get DKeyABRImpairmentInfo failed."},
};

int32_t Inquiry::Answer() {
  for (const Question& question : kQuestions)
    if (IsAsked(question)) return (this->*question.answer)(question);
  return ME_OK;
}

bool Inquiry::IsAsked(const Question& question) const {
  for (size_t index = 0; index < mQuery.countEntries(); ++index) {
    AMessage::ItemType type{};
    if (mQuery.getEntryNameAt(index, &type) == question.item) return type == question.type;
  }
  return false;
}

sp<IModuleView> Inquiry::Find(ModuleKind kind, MediaType type) const {
  auto* modules = mpConfig->GetManager<IManagerModules>();
  return modules ? modules->FindModuleView(kind, type) : nullptr;
}

bool Inquiry::Forward(const sp<IModuleView>& module, const Question& question) {
  if (!module) {
    Missing(question.failure);
    return false;
  }
  module->QueryModuleInfo(&mQuery);
  return true;
}

int32_t Inquiry::Missing(const char* failure) const {
  if (failure) ZudLogPrintId(LOG_ERROR, mTag, PlayerId(), "%s", failure);
  return ME_NOT_EXIST;
}

int32_t Inquiry::FromSourcer(const Question& question) {
  const sp<IModuleView> sourcer = Sourcer();
  return sourcer ? sourcer->QueryModuleInfo(&mQuery) : Missing(question.failure);
}

bool Inquiry::IsAudioPipelineEmpty() const {
  const sp<IModuleView> sourcer = Find(KIND_SOURCER, MEDIA_AUDIO);
  auto* pipelines = mpConfig->GetManager<IManagerPipelines>();
  if (!sourcer || !pipelines) return false;
  const auto state = pipelines->GetSiblingPipelineState(sourcer.get(), MEDIA_AUDIO);
  return state && state->sourcePipeCount == 0 && state->decoderPipeCount == 0;
}

// The sound tells the position for as long as there is any.
sp<IModuleView> Inquiry::PositionConsumer() const {
  const sp<IModuleView> audio = Find(KIND_CONSUMER, MEDIA_AUDIO);
  const sp<IModuleView> video = Find(KIND_CONSUMER, MEDIA_VIDEO);
  if (!audio) return video;
  if (!video || !IsAudioPipelineEmpty()) return audio;
  ZudLogPrintId(LOG_INFO, mTag, PlayerId(),
                "Audio pipeline is empty, use video pts for current position.");
  return video;
}

int32_t Inquiry::Position(const Question& question) {
  if (!Forward(PositionConsumer(), question)) mQuery.setInt64(question.item, 0);
  return ME_OK;
}

int32_t Inquiry::BufferState(const Question& question) {
  Forward(Sourcer(), question);
  return ME_OK;
}

int32_t Inquiry::StartPosition(const Question& question) {
  if (!Forward(Sourcer(), question)) mQuery.setInt64(question.item, 0);
  return ME_OK;
}

int32_t Inquiry::AudioTrack(const Question& question) {
  const sp<IModuleView> sourcer = Find(KIND_SOURCER, MEDIA_AUDIO);
  if (!sourcer) {
    ZudLogPrintId(LOG_VERBOSE, mTag, PlayerId(), "DKeyCurAudioTrace, source is null");
    return ME_NOT_EXIST;
  }
  const std::optional<int32_t> track = sourcer->GetFirstEnabledTrack(MEDIA_AUDIO);
  if (!track) return ME_NOT_EXIST;
  mQuery.setInt32(question.item, *track);
  ZudLogPrintId(LOG_VERBOSE, mTag, PlayerId(), "Current audio track is %d", *track);
  return ME_OK;
}

int32_t Inquiry::Duration(const Question& question) {
  sp<IModuleView> sourcer = Find(KIND_SOURCER, MEDIA_AUDIO);
  if (!sourcer) sourcer = Find(KIND_SOURCER, MEDIA_VIDEO);
  if (!Forward(sourcer, question))
    mQuery.setInt64(question.item, std::numeric_limits<int32_t>::max());
  return ME_OK;
}

int32_t Inquiry::Resolution(const Question& question) {
  if (Forward(Find(KIND_SOURCER, MEDIA_VIDEO), question)) return ME_OK;
  mQuery.setInt32("width", 0);
  mQuery.setInt32("height", 0);
  return ME_OK;
}

int32_t Inquiry::Picture(const Question& question) {
  const sp<IModuleView> consumer = Find(KIND_CONSUMER, MEDIA_VIDEO);
  return consumer ? consumer->QueryModuleInfo(&mQuery) : Missing(question.failure);
}

int32_t Inquiry::Target(const Question& question) {
  const sp<IModuleView> sourcer = Sourcer();
  if (!sourcer) return Missing(question.failure);
  const std::optional<int32_t> result = sourcer->QueryNetAdaptor(&mQuery);
  return result ? *result : Missing("Get datasource form module failed");
}

int32_t Inquiry::Seekable(const Question& question) {
  if (!Forward(Sourcer(), question)) mQuery.setInt32(question.item, 0);
  return ME_OK;
}

int32_t Inquiry::Url(const Question& question) {
  if (!Forward(Sourcer(), question)) mQuery.setString(question.item, "bad url");
  return ME_OK;
}

int32_t Inquiry::ResponseHeader(const Question& question) {
  if (!Forward(Sourcer(), question)) mQuery.setString(question.item, "");
  return ME_OK;
}

int32_t Inquiry::DecoderType(const Question& question) {
  constexpr int32_t kSoftware = 1;
  constexpr int32_t kHardware = 2;
  const sp<IModuleView> decoder = Find(KIND_DECODER, MEDIA_VIDEO);
  if (!decoder) return Missing(question.failure);
  const bool omx = Query<IConfigEnvContext>(mpConfig)->IsOmxModule(decoder.get());
  mQuery.setInt32(question.item, omx ? kHardware : kSoftware);
  return ME_OK;
}

int32_t Inquiry::AccurateSeek(const Question& question) {
  mQuery.setInt32(question.item, mpConfig->GetInt32(question.item));
  return ME_OK;
}

}  // namespace

int32_t CParamGetHandler::GetParam(const sp<AMessage>& query) {
  if (!query) return ME_BAD_PARAM;
  return Inquiry(mpOwner, GetObjectName(), *query).Answer();
}
