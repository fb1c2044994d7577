/*
 * Puts a decoder behind each sourcer output that is announced through a filter pipe, then has the
 * consumer filter do the same behind the decoder. The sourcer filter waits all the while, and its
 * answer is the first error on the way or else what the consumer filter replied. Because the
 * request is passed on, it is kept until the output pipe has room.
 */
#include "media/pipeline/filter/decoder_filter.h"

#include <string_view>

#include "common/osal/zud_log.h"
#include "media/component/manager/managers.h"
#include "media/rezav/config/config.h"

namespace {
constexpr CGeneralFilter::Role kRole{"CGeneralDecoderFilter", "GenDecFilter", KIND_DECODER,
                                     MEDIA_ANY};
constexpr int32_t kIdleCmd = 104;
constexpr int32_t kInfoConnectFailed = 11021;

bool IsHardware(std::string_view name) { return name.find("VTB") != std::string_view::npos; }
}  // namespace

CGeneralDecoderFilter::CGeneralDecoderFilter(IMsgSink* engine, ZudGeneralConfig* config)
    : CGeneralFilter(kRole, engine, config) {}

void CGeneralDecoderFilter::OnPipeCmd() {
  // Without an output pipe the command will never be carried out, so it is refused at once;
  // otherwise the sender would wait for good.
  if (!KeepUntilRoom(mFilterCmd.mediaType)) ReplyToSender(kAcceptRefused);
}

int32_t CGeneralDecoderFilter::ProcessOwnCmd(SCmd& cmd) {
  if (cmd.code == CMD_PIPE_SPACE) return OnPipeSpace();
  if (cmd.code == kIdleCmd || cmd.code == CMD_CLEAR_EOS) return ME_OK;
  return CGeneralFilter::ProcessOwnCmd(cmd);
}

int32_t CGeneralDecoderFilter::ProcessFilterCmd() {
  ZudLogPrint(LOG_VERBOSE, mTag, "CGeneralDecoderFilter::ProcessFilterCmd, %d", mFilterCmd.code);
  const bool known = ZudCheck(mFilterCmd.code == FILTER_CMD_ACCEPT_MODULE, "Should not be here.");
  if (!known) ZudLogPrint(LOG_ERROR, mTag, "Filter cmd:%s", "mFilterCmd.code");
  ReplyToSender(known ? AcceptModule() : kAcceptRefused);
  return ME_OK;
}

int32_t CGeneralDecoderFilter::AcceptModule() {
  // Held until PlugIn returns, which includes the wait for the consumer filter's answer. What that
  // filter does to answer must therefore not need this lock.
  const std::scoped_lock lock(mpConfig->GetConfigLock());
  const ModuleRequest request = RequestOfFilterCmd();
  if (!request.upstream) return kAcceptRefused;
  ZudLogPrint(LOG_INFO, mTag, "Create Decoder Module To Accept Module:%s\n",
              request.upstream->GetModuleName());
  const sp<IModule> decoder = CreateDecoder(request);
  return decoder ? PlugIn(decoder, request) : kAcceptRefused;
}

// A video decoder that fails is struck from this call's own list, so each round has one candidate
// fewer and the loop ends. If the hardware one fails and a software one works, only the latter is
// reported, as "video is hw" 0. A failing audio decoder ends the search and goes into the error
// report.
sp<IModule> CGeneralDecoderFilter::CreateDecoder(const ModuleRequest& request) {
  const bool video = request.mediaType == MEDIA_VIDEO;
  std::vector<const SModuleRegEntry*> entries = RegisteredModules(KIND_DECODER);
  while (const SModuleRegEntry* best = ChooseModule(entries, request)) {
    if (sp<IModule> decoder = best->Create(request)) {
      if (video) PostInfo("video is hw", IsHardware(best->name));
      ZudLogPrint(LOG_INFO, mTag, "Find Module Decoder:%s\n", best->name);
      return decoder;
    }
    ZudLogPrint(LOG_ERROR, mTag, "Create Module Failed %s.", best->name);
    if (!video) {
      mpConfig->GetStatisticsMessages()->GetErrorReport()->param.setInt32(
          "static error hw decoder audio no exist", 1);
      return nullptr;
    }
    ZudLogPrint(LOG_WARNING, mTag, "Video Decoder %s create failed", best->name);
    std::erase(entries, best);
  }
  ZudLogPrint(LOG_ERROR, mTag, "No Find Decoder\n");
  return nullptr;
}

int32_t CGeneralDecoderFilter::PlugIn(const sp<IModule>& decoder, const ModuleRequest& request) {
  const MediaType type = request.mediaType;
  if (const int32_t error = mpManagerModules->AddModule(this, decoder)) return error;
  // The pointer form gives null instead of throwing when the command carries no pipe.
  const auto* pipe = std::any_cast<sp<IPipe>>(&mFilterCmd.second);
  if (const int32_t error = mpManagerModules->ConnectModule(decoder.get(), request.upstream.get(),
                                                            type, pipe ? *pipe : nullptr)) {
    PostInfo("info_code", kInfoConnectFailed);
    return error;
  }
  if (const int32_t error = mpManagerModules->BindModuleOutputPipe(decoder.get(), type))
    return error;
  return SendAccept(decoder.get(), type);
}

void CGeneralDecoderFilter::PostInfo(const char* name, int32_t value) {
  SMsg info(MSG_DATASOURCE_INFO);
  info.param.setInt32(name, value);
  PostAppMsg(info);
}

int32_t CGeneralDecoderFilter::MsgProc(SMsg& msg) {
  // Handed straight to the audio sourcer filters; the base class never sees it.
  if (msg.code != MSG_AUDIO_DRAINED) return CMsgActiveFilter::MsgProc(msg);
  for (const sp<IFilter>& sourcer : mpManagerFilters->GetFilterByType(KIND_SOURCER, MEDIA_AUDIO)) {
    if (auto* sink = Query<IMsgSink>(sourcer.get())) sink->MsgProc(msg);
  }
  return ME_OK;
}
