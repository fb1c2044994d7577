#pragma once

#include <cstdint>
#include <string>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/dlna/control_point_state.h"

namespace dlna {

// The way into the control point. It has no data: renderers are kept by DmrDeviceManager, whose
// delegate gets all results. Any thread may call; Init, StartSearch and Uninit not from a delegate.
// A `const char*` may be null for "none".
class DlnaControlPoint {
 public:
  using Text = const std::string&;

  static DlnaControlPoint* GetInstance();

  // Empties the list and starts the stack; IsInited tells whether it runs. A running stack looks
  // for its address anew and searches.
  void Init();
  // Registers the client, without which no request goes out, and searches. Once for each start.
  // 1 when the stack does not run, else the registration's result.
  int32_t StartSearch();
  int32_t Search();
  // Asks the history's reader and probes what it gives.
  int32_t LoadHistoryDevices();
  // Saves the history, forgets all renderers without a report, and stops the stack.
  int32_t Uninit();
  // A StackState.
  int32_t IsInited() const { return State().stack; }

  // Fetches up to ten descriptions in the background. The text is {"result":[TEXT...]}, each TEXT
  // itself JSON with "desUrl" and "MacAddr". -1 when it is not JSON.
  int32_t DownloadDeviceDesUrls(int32_t origin, const char* text);
  // Entries that name another router are passed over from then on.
  void SetCurrentRounterMac(const char* mac);

  void SetVantorData(int32_t retryCount, int32_t projectionTimeout);
  // A JSON object of strings, named like the fields of DlnaSettings. A flag never goes off again.
  void SetVantorStrData(const char* text);
  void SetVantorDataAndAutoClean(int32_t retryCount, int32_t projectionTimeout, bool autoClean);
  void EnableAutoClean(bool on);
  void EnableUpnpNoblockingConnect(int32_t timeoutSeconds, int32_t on);
  void SetHistoryReadAndWrite(ReadHistory read, WriteHistory write);
  // After Init, which installs the one that tells the delegate.
  int SetErrorCallback(upnp::ErrorCallback callback);

  // Requests work on a copy of the renderer and never wait for it. 0: the delegate will get the
  // result. Else kNothingSent or the stack's code, and the cookie is still the caller's.

  // Two seconds after its completion the control point sends "Play" by itself.
  int32_t SetAVTransportURI(Text instanceId, Text uri, Text metadata, Cookie&& cookie,
                            const DmrDevice* renderer);
  int32_t Play(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  int32_t Pause(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  int32_t Seek(Text instanceId, Text unit, Text target, Cookie&& cookie, const DmrDevice* renderer);
  int32_t Stop(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  int32_t GetMediaInfo(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  int32_t GetPositionInfo(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  // Without a cookie it counts as a probe, and the delegate gets no result.
  int32_t GetTransportInfo(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);

  int32_t GetVolume(Text instanceId, Text channel, Cookie&& cookie, const DmrDevice* renderer);
  int32_t SetVolume(Text instanceId, Text channel, Text desiredVolume, Cookie&& cookie,
                    const DmrDevice* renderer);
  int32_t GetMute(Text instanceId, Text channel, Cookie&& cookie, const DmrDevice* renderer);
  int32_t SetMute(Text instanceId, Text channel, Text desiredMute, Cookie&& cookie,
                  const DmrDevice* renderer);

  int32_t GetProtocolInfo(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);
  int32_t GetCurrentConnectionInfo(Text instanceId, Text connectionId, Cookie&& cookie,
                                   const DmrDevice* renderer);
  int32_t GetCurrentConnectionIDs(Text instanceId, Cookie&& cookie, const DmrDevice* renderer);

  // Nothing is sent without a text, whatever it says.
  void SubscribeEvent(Text instanceId, const char* text, Cookie&& cookie,
                      const DmrDevice* renderer);
  void UnSubscribeEvent(Text instanceId, const char* text, Cookie&& cookie,
                        const DmrDevice* renderer);
};

}  // namespace dlna
