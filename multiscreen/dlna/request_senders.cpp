#include "multiscreen/dlna/request_senders.h"

#include <map>

#include "multiscreen/dlna/automatic_play.h"
#include "multiscreen/dlna/client_callback.h"
#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/json.h"
#include "multiscreen/upnp/soap.h"

namespace dlna {
namespace {

constexpr char kActionUri[] = "ActionURI";
constexpr size_t kLongestManufacturer = 255;

struct Action {
  const char* name;
  const char* serviceType;
  std::vector<const char*> arguments;  // in the order in which they are sent
};

struct Outcome {
  int32_t code;
  const char* failedArgument = nullptr;
  bool refusedByStack = false;
};

Outcome send(const Action& action, const Json& request, Cookie& cookie, DmrActionContext record) {
  const upnp::ClientHandle client = State().client;
  const auto controlUrl = request[kActionUri].text();
  if (client == upnp::kNoClient || !controlUrl) return {kNothingSent};

  std::optional<upnp::XmlNode> document;
  if (action.arguments.empty()) document = upnp::UpnpMakeAction(action.name, action.serviceType);
  for (const char* argument : action.arguments) {
    const auto value = request[argument].text();
    if (!value) return {kNothingSent};
    const int code =
        upnp::UpnpAddToAction(document, action.name, action.serviceType, argument, *value);
    if (code != 0) return {code, argument};
  }
  if (!document) return {kNothingSent};

  record.actionName = action.name;
  const int code = HandToStack(std::move(record), cookie, [&](upnp::Cookie context) {
    return upnp::UpnpSendActionAsync(client, *controlUrl, action.serviceType, *document,
                                     ControlPointCallback, std::move(context));
  });
  return {.code = code, .refusedByStack = code != 0};
}

Outcome send(const Action& action, const std::string& text, Cookie& cookie, RendererCopy renderer) {
  return send(action, Json::parse(text), cookie, {.renderer = std::move(renderer)});
}

void reportCastFailure(const Outcome& outcome, const std::optional<std::string>& manufacturer) {
  const std::string code = std::to_string(outcome.code);
  if (outcome.failedArgument) {
    const std::map<std::string_view, std::string> messages = {
        {"InstanceID", "UpnpAddToAction InstanceID fail,error code:"},
        {"CurrentURI", "UpnpAddToAction CurrentURI fail, error code:"},
        {"CurrentURIMetaData", "UpnpAddToAction CurrentURIMetaData fiail, error code:"}};
    upnp::ReportError("dlna_error_params", messages.at(outcome.failedArgument) + code);
  } else if (outcome.refusedByStack) {
    upnp::ReportError("dlna_error_send", "send setAVTransportURI fail code=" + code +
                                             (manufacturer ? ", manifacture=" + *manufacturer
                                                           : ", manifacture is unknown"));
  }
}

}  // namespace

std::string RequestText(const std::string& controlUrl, const RequestMembers& members) {
  Json request = Json::object();
  request.add(kActionUri, controlUrl);
  for (const auto& [name, value] : members) request.add(name, value);
  return request.printOnOneLine();
}

int32_t SendSetAVTransportURI(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  if (State().client == upnp::kNoClient) {
    upnp::ReportError("dlna_error_stack", "dlan client is invalid");
    return kNothingSent;
  }
  const Json request = Json::parse(text);
  const auto manufacturer = request["Manifacturer"].text();
  const Action action{
      "SetAVTransportURI", kAvTransport, {"InstanceID", "CurrentURI", "CurrentURIMetaData"}};
  const Outcome outcome =
      send(action, request, cookie,
           {.manufacturer = manufacturer.value_or("").substr(0, kLongestManufacturer),
            .renderer = std::move(renderer),
            .stopAsked = WatchForStop(request[kActionUri].text().value_or(""))});
  reportCastFailure(outcome, manufacturer);
  return outcome.code;
}

int32_t SendPlay(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"Play", kAvTransport, {"InstanceID", "Speed"}};
  const Outcome outcome = send(action, text, cookie, std::move(renderer));
  if (outcome.refusedByStack) {
    upnp::ReportError("dlna_error_send", "send play fail code=" + std::to_string(outcome.code));
  }
  return outcome.code;
}

int32_t SendPause(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"Pause", kAvTransport, {"InstanceID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendSeek(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"Seek", kAvTransport, {"InstanceID", "Unit", "Target"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendStop(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  if (const auto controlUrl = Json::parse(text)[kActionUri].text()) NoteStop(*controlUrl);
  const Action action{"Stop", kAvTransport, {"InstanceID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetMediaInfo(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetMediaInfo", kAvTransport, {"InstanceID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetPositionInfo(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetPositionInfo", kAvTransport, {"InstanceID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetTransportInfo(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetTransportInfo", kAvTransport, {"InstanceID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetVolume(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetVolume", kRenderingControl, {"InstanceID", "Channel"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendSetVolume(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"SetVolume", kRenderingControl, {"InstanceID", "Channel", "DesiredVolume"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetMute(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetMute", kRenderingControl, {"InstanceID", "Channel"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendSetMute(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"SetMute", kRenderingControl, {"InstanceID", "Channel", "DesiredMute"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetProtocolInfo(const std::string& text, Cookie&& cookie, RendererCopy renderer) {
  const Action action{"GetProtocolInfo", kConnectionManager, {}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetCurrentConnectionInfo(const std::string& text, Cookie&& cookie,
                                     RendererCopy renderer) {
  const Action action{"GetCurrentConnectionInfo", kConnectionManager, {"ConnectionID"}};
  return send(action, text, cookie, std::move(renderer)).code;
}

int32_t SendGetCurrentConnectionIDs(const std::string& text, Cookie&& cookie,
                                    RendererCopy renderer) {
  const Action action{"GetCurrentConnectionIDs", kConnectionManager, {}};
  return send(action, text, cookie, std::move(renderer)).code;
}

void SendProbe(const DmrDevice& renderer, RendererCopy listWhenItAnswers) {
  const DeviceService* transport = FindService(renderer.serviceList, kAvTransport);
  if (!transport) return;
  const std::string text =
      RequestText(transport->controlURL, {{"UDN", renderer.UDN}, {"InstanceID", "0"}});
  SendGetTransportInfo(text, nullptr, std::move(listWhenItAnswers));
}

}  // namespace dlna
