#pragma once

#include <cstdint>
#include <string>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/dlna/answers.h"

namespace dlna {

// A renderer as one report tells of it. Each kind of report fills only some fields.
struct DmrDeviceInfo {
  std::string UDN = {};
  std::string friendlyName = {};
  std::string ip = {};
  std::string manufacturer = {};
  std::string rcsPort = {};
  std::string modelName = {};
  std::string port = {};
  std::string dlnaPort = {};
  std::string modelVersion = {};
  std::string location = {};
  int32_t origin = 0;
};

// The four fields that every report has.
inline DmrDeviceInfo BriefInfo(const DmrDevice& renderer) {
  return {renderer.UDN, renderer.friendlyName, renderer.ip, renderer.manufacturer};
}

// Everything the control point tells the layer above. Calls come on the control point's threads,
// several at a time. A delegate may use the renderer list and send requests, but must not stop the
// stack or wait for another thread: discovery stands still during OnDeviceAdded.
//
// In results, `error` is 0, the stack's code or the renderer's, and comes before the answer in
// meaning; `renderer` is the brief info and the port of the request's target; `request` is valid
// for the call only, and its cookie may be null.
class DlnaDeviceDelegeate {
 public:
  using Renderer = const DmrDeviceInfo&;
  using Request = DmrActionContext*;

  virtual ~DlnaDeviceDelegeate() = default;

  // Of the actions that have no operation of their own.
  virtual void OnActionResult(int error, Renderer renderer, Request request) = 0;
  // New, renamed, moved, or now known from another origin. Nobody reads the result.
  virtual bool OnDeviceAdded(Renderer renderer) = 0;
  virtual void OnDeviceRemoved(Renderer renderer) = 0;
  virtual void OnGetMediaInfo(int error, Renderer renderer, const DmrMediaInfo& answer,
                              Request request) = 0;
  // These two are withheld when they are not about the present cast.
  virtual void OnGetPositionInfo(int error, Renderer renderer, const DmrPositionInfo& answer,
                                 Request request) = 0;
  virtual void OnGetTransportInfo(int error, Renderer renderer, const DmrTransportInfo& answer,
                                  Request request) = 0;
  // The three reserved operations are never called.
  virtual void OnReserved1() = 0;
  virtual void OnPause(int error, Renderer renderer, Request request) = 0;
  virtual void OnPlay(int error, Renderer renderer, Request request) = 0;
  virtual void OnReserved2(int error, Renderer renderer, Request request) = 0;
  virtual void OnSeek(int error, Renderer renderer, Request request) = 0;
  virtual void OnSetAVTransportURI(int error, Renderer renderer, Request request) = 0;
  virtual void OnReserved3(int error, Renderer renderer, Request request) = 0;
  virtual void OnStop(int error, Renderer renderer, Request request) = 0;
  virtual void OnSetMute(int error, Renderer renderer, Request request) = 0;
  virtual void OnGetMute(int error, Renderer renderer, const std::string& channel, bool mute,
                         Request request) = 0;
  virtual void OnSetVolume(int error, Renderer renderer, Request request) = 0;
  virtual void OnGetVolume(int error, Renderer renderer, const std::string& channel, int volume,
                           Request request) = 0;
  // `renderer` is the current renderer, not the request's.
  virtual void OnSubscribeEvent(int error, Renderer renderer, Request request) = 0;
  // Also from inside a call that sends a request, on the caller's thread.
  virtual void OnErrorReport(const std::string& tag, const std::string& detail) = 0;
};

// For a delegate that cares about a few reports only.
class QuietDelegate : public DlnaDeviceDelegeate {
 public:
  void OnActionResult(int, Renderer, Request) override {}
  bool OnDeviceAdded(Renderer) override { return true; }
  void OnDeviceRemoved(Renderer) override {}
  void OnGetMediaInfo(int, Renderer, const DmrMediaInfo&, Request) override {}
  void OnGetPositionInfo(int, Renderer, const DmrPositionInfo&, Request) override {}
  void OnGetTransportInfo(int, Renderer, const DmrTransportInfo&, Request) override {}
  void OnReserved1() override {}
  void OnPause(int, Renderer, Request) override {}
  void OnPlay(int, Renderer, Request) override {}
  void OnReserved2(int, Renderer, Request) override {}
  void OnSeek(int, Renderer, Request) override {}
  void OnSetAVTransportURI(int, Renderer, Request) override {}
  void OnReserved3(int, Renderer, Request) override {}
  void OnStop(int, Renderer, Request) override {}
  void OnSetMute(int, Renderer, Request) override {}
  void OnGetMute(int, Renderer, const std::string&, bool, Request) override {}
  void OnSetVolume(int, Renderer, Request) override {}
  void OnGetVolume(int, Renderer, const std::string&, int, Request) override {}
  void OnSubscribeEvent(int, Renderer, Request) override {}
  void OnErrorReport(const std::string&, const std::string&) override {}
};

}  // namespace dlna
