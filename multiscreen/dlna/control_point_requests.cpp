/*
 * Turns each call of the public interface into a request to one of the renderer's services. The
 * action methods gather their arguments as named members, and request() finds the service's
 * control URL and calls the sender. The position and transport queries go through askAboutCast,
 * which marks a copy of the renderer with the cast that SetAVTransportURI recorded in
 * DmrDeviceManager. Subscriptions bypass all this and go straight to their senders.
 */
#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/request_senders.h"
#include "multiscreen/dlna/subscription.h"
#include "multiscreen/dlna/text.h"

namespace dlna {
namespace {

// A device that lacks AVTransport is no renderer to us, whichever service is asked for.
const DeviceService* usableService(const DmrDevice* renderer, const char* type) {
  // Null is answered here too, so callers may pass their renderer on unchecked.
  if (!renderer || !FindService(renderer->serviceList, kAvTransport)) return nullptr;
  return FindService(renderer->serviceList, type);
}

// Takes the cookie as a plain reference and moves it only when it calls the sender. When no
// service is found, the caller's cookie is therefore untouched.
int32_t request(Sender& send, const char* serviceType, const RequestMembers& members,
                Cookie& cookie, const DmrDevice* renderer) {
  const DeviceService* service = usableService(renderer, serviceType);
  if (!service) return kNothingSent;
  return send(RequestText(service->controlURL, members), std::move(cookie), *renderer);
}

// The copy names the cast, so that the answer can be told from one about an earlier cast.
int32_t askAboutCast(Sender& send, const std::string& instanceId, Cookie& cookie,
                     const DmrDevice* renderer) {
  // Has to come before the copy, which dereferences the pointer; the check in request() would be
  // too late.
  if (!renderer) return kNothingSent;
  DmrDevice copy = *renderer;
  const PlayingMedia playing = DmrDeviceManager::GetInstance()->GetPlayingMedia();
  // Only a completed cast is named. If one address has completed and the next is merely requested,
  // the copy keeps the mediaUri that the caller's renderer came with.
  if (playing.state == PlayingMedia::kCompleted) copy.mediaUri = playing.uri;
  // The copy ends with this call, so a sender must not keep its address.
  return request(send, kAvTransport, {{"InstanceID", instanceId}}, cookie, &copy);
}

}  // namespace

int32_t DlnaControlPoint::SetAVTransportURI(Text instanceId, Text uri, Text metadata,
                                            Cookie&& cookie, const DmrDevice* renderer) {
  // request() checks this again, but here the renderer is about to be dereferenced, and the
  // playing media must not change for a cast that has no service to go to.
  if (!usableService(renderer, kAvTransport)) return kNothingSent;
  // The metadata is XML in its own right, and the addresses in it come with bare ampersands.
  std::string escaped = metadata;
  // An address with "a=1&b=2" goes out as "a=1&amp;b=2", which keeps the metadata well-formed.
  ReplaceAll(escaped, "&", "&amp;");
  const RequestMembers members = {{"Manifacturer", renderer->manufacturer},
                                  {"InstanceID", instanceId},
                                  {"CurrentURI", uri},
                                  {"CurrentURIMetaData", escaped}};
  DmrDevice copy = *renderer;
  // Marks the record of this request with the new address, while the caller's renderer keeps its
  // old one.
  copy.mediaUri = uri;
  // Before sending: the completion may come sooner than this call returns.
  DmrDeviceManager::GetInstance()->SetPlayingMedia(uri, PlayingMedia::kRequested, 0);
  return request(SendSetAVTransportURI, kAvTransport, members, cookie, &copy);
}

int32_t DlnaControlPoint::Play(Text instanceId, Cookie&& cookie, const DmrDevice* renderer) {
  // UPnP wants a speed with "Play"; "1" is the normal one.
  return request(SendPlay, kAvTransport, {{"InstanceID", instanceId}, {"Speed", "1"}}, cookie,
                 renderer);
}

int32_t DlnaControlPoint::Pause(Text instanceId, Cookie&& cookie, const DmrDevice* renderer) {
  return request(SendPause, kAvTransport, {{"InstanceID", instanceId}}, cookie, renderer);
}

int32_t DlnaControlPoint::Seek(Text instanceId, Text unit, Text target, Cookie&& cookie,
                               const DmrDevice* renderer) {
  // Unit and target are passed on unchecked and have to fit each other, such as "REL_TIME" with
  // "00:01:30".
  const RequestMembers members = {{"InstanceID", instanceId}, {"Unit", unit}, {"Target", target}};
  return request(SendSeek, kAvTransport, members, cookie, renderer);
}

int32_t DlnaControlPoint::Stop(Text instanceId, Cookie&& cookie, const DmrDevice* renderer) {
  return request(SendStop, kAvTransport, {{"InstanceID", instanceId}}, cookie, renderer);
}

int32_t DlnaControlPoint::GetMediaInfo(Text instanceId, Cookie&& cookie,
                                       const DmrDevice* renderer) {
  // Unlike the position and transport queries, this one sends the caller's renderer as it is,
  // without naming the current cast.
  return request(SendGetMediaInfo, kAvTransport, {{"InstanceID", instanceId}}, cookie, renderer);
}

int32_t DlnaControlPoint::GetPositionInfo(Text instanceId, Cookie&& cookie,
                                          const DmrDevice* renderer) {
  return askAboutCast(SendGetPositionInfo, instanceId, cookie, renderer);
}

int32_t DlnaControlPoint::GetTransportInfo(Text instanceId, Cookie&& cookie,
                                           const DmrDevice* renderer) {
  // An empty cookie goes through as it is, since that is what makes the request a probe.
  return askAboutCast(SendGetTransportInfo, instanceId, cookie, renderer);
}

int32_t DlnaControlPoint::GetVolume(Text instanceId, Text channel, Cookie&& cookie,
                                    const DmrDevice* renderer) {
  // Although the volume belongs to RenderingControl, usableService asks for AVTransport as well. A
  // device with RenderingControl alone gets kNothingSent.
  return request(SendGetVolume, kRenderingControl,
                 {{"InstanceID", instanceId}, {"Channel", channel}}, cookie, renderer);
}

int32_t DlnaControlPoint::SetVolume(Text instanceId, Text channel, Text desiredVolume,
                                    Cookie&& cookie, const DmrDevice* renderer) {
  // The volume is sent as the caller wrote it. No range is applied here, because the scale is the
  // renderer's own.
  const RequestMembers members = {
      {"InstanceID", instanceId}, {"Channel", channel}, {"DesiredVolume", desiredVolume}};
  return request(SendSetVolume, kRenderingControl, members, cookie, renderer);
}

int32_t DlnaControlPoint::GetMute(Text instanceId, Text channel, Cookie&& cookie,
                                  const DmrDevice* renderer) {
  return request(SendGetMute, kRenderingControl, {{"InstanceID", instanceId}, {"Channel", channel}},
                 cookie, renderer);
}

int32_t DlnaControlPoint::SetMute(Text instanceId, Text channel, Text desiredMute, Cookie&& cookie,
                                  const DmrDevice* renderer) {
  // The wanted state is text too and is not brought into one spelling, as ParseMute does with an
  // answer.
  const RequestMembers members = {
      {"InstanceID", instanceId}, {"Channel", channel}, {"DesiredMute", desiredMute}};
  return request(SendSetMute, kRenderingControl, members, cookie, renderer);
}

int32_t DlnaControlPoint::GetProtocolInfo(Text, Cookie&& cookie, const DmrDevice* renderer) {
  // ConnectionManager actions know no instance, so the first argument is accepted for a uniform
  // interface and ignored.
  return request(SendGetProtocolInfo, kConnectionManager, {}, cookie, renderer);
}

int32_t DlnaControlPoint::GetCurrentConnectionInfo(Text, Text connectionId, Cookie&& cookie,
                                                   const DmrDevice* renderer) {
  // The connection takes the place of the instance as the thing asked about. UPnP uses "0" for the
  // connection of a device that doesn't prepare them one by one.
  return request(SendGetCurrentConnectionInfo, kConnectionManager, {{"ConnectionID", connectionId}},
                 cookie, renderer);
}

int32_t DlnaControlPoint::GetCurrentConnectionIDs(Text, Cookie&& cookie,
                                                  const DmrDevice* renderer) {
  return request(SendGetCurrentConnectionIDs, kConnectionManager, {}, cookie, renderer);
}

void DlnaControlPoint::SubscribeEvent(Text, const char* text, Cookie&& cookie,
                                      const DmrDevice* renderer) {
  // There is no result to return, so a null renderer is passed over silently and the cookie stays
  // with the caller. AVTransport is not checked here, unlike for actions.
  if (renderer) SendSubscribe(text, std::move(cookie), *renderer);
}

void DlnaControlPoint::UnSubscribeEvent(Text, const char* text, Cookie&& cookie,
                                        const DmrDevice* renderer) {
  // A null renderer leaves the cookie with the caller here as well.
  if (renderer) SendUnSubscribe(text, std::move(cookie), *renderer);
}

}  // namespace dlna
