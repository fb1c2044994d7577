// What the control point reports, passed on to the callbacks and the listener.

#include "multiscreen/core/dlna_protocol.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/upnp/errors.h"

namespace multiscreen {
namespace {

constexpr struct {
  std::string_view tag;
  std::string dlna::DmrTransportInfo::*field;
} kTransportFields[] = {
    {"state", &dlna::DmrTransportInfo::CurrentTransportState},
    {"status", &dlna::DmrTransportInfo::CurrentTransportStatus},
    {"speed", &dlna::DmrTransportInfo::CurrentSpeed},
};

// Null for the control point's own requests.
const CallParamNew* paramOf(const dlna::DmrActionContext* request) {
  return dynamic_cast<const CallParamNew*>(request->cookie.get());
}

// A request that waits for another kind of value is left alone.
template <class... Value>
void complete(const dlna::DmrActionContext* request, int error, Value... value) {
  const CallParamNew* param = paramOf(request);
  const auto* done = param ? std::get_if<Callback<Value...>>(&param->payload) : nullptr;
  if (!done) return;
  if (error != 0) return (*done)->onError(error);
  (*done)->onSuccess(std::move(value)...);
}

int errorOnChannel(int error, const std::string& channel) {
  return error == 0 && channel != dlna::kMasterChannel ? kWrongChannel : error;
}

}  // namespace

bool Dlna::OnDeviceAdded(Renderer renderer) {
  const std::lock_guard lock(mReportLock);
  if (const auto told = listener()) {
    told->onDeviceAdded({.name = renderer.friendlyName,
                         .type = kDlnaProtocol,
                         .uuid = renderer.UDN,
                         .manufacturer = renderer.manufacturer,
                         .model = renderer.modelName,
                         .ip = renderer.ip,
                         .rcsPort = renderer.rcsPort,
                         .deviceFrm = renderer.origin});
  }
  return true;
}

void Dlna::OnDeviceRemoved(Renderer renderer) {
  const std::lock_guard lock(mReportLock);
  if (const auto told = listener()) told->onDeviceRemoved(renderer.UDN, kDlnaProtocol);
}

void Dlna::OnErrorReport(Text tag, Text detail) {
  if (const auto told = listener()) told->onStringVariableChanged(tag, detail);
}

void Dlna::OnActionResult(int error, Renderer, Request request) { complete(request, error); }

void Dlna::OnSetAVTransportURI(int error, Renderer, Request request) {
  complete(request, error);
  if (error == upnp::kSocketConnect && paramOf(request) && request->renderer) {
    dlna::DmrDeviceManager::GetInstance()->RemoveDevice(*request->renderer);
  }
}

void Dlna::OnGetMediaInfo(int error, Renderer, const dlna::DmrMediaInfo& answer, Request request) {
  complete(request, error, std::max<int64_t>(timeTextToSeconds(answer.MediaDuration), 0) * 1000);
  complete(request, error, answer.CurrentURI);
}

void Dlna::OnGetPositionInfo(int error, Renderer, const dlna::DmrPositionInfo& answer,
                             Request request) {
  const auto playing = dlna::DmrDeviceManager::GetInstance()->GetPlayingMedia();
  complete(request, error, dlna::PositionSeconds(answer, playing.duration) * 1000);
}

void Dlna::OnGetTransportInfo(int error, Renderer, const dlna::DmrTransportInfo& answer,
                              Request request) {
  const CallParamNew* param = paramOf(request);
  if (!param) return;
  for (const auto& [tag, field] : kTransportFields) {
    if (param->tag == tag) return complete(request, error, answer.*field);
  }
  complete(request, error != 0 ? error : kUnknownTag, std::string());
}

void Dlna::OnGetVolume(int error, Renderer, Text channel, int volume, Request request) {
  complete(request, errorOnChannel(error, channel), volume);
}

void Dlna::OnGetMute(int error, Renderer, Text channel, bool mute, Request request) {
  complete(request, errorOnChannel(error, channel), mute);
}

}  // namespace multiscreen
