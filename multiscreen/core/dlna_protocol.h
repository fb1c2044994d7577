#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "multiscreen/core/call_param.h"
#include "multiscreen/core/protocol_base.h"
#include "multiscreen/core/task_thread.h"
#include "multiscreen/dlna/device_delegate.h"

namespace multiscreen {

class DlnaInitTask : public MSThreadTask {
  void Execute() override;
};

class DlnaUnintTask : public MSThreadTask {
  void Execute() override;
};

// Casting by the control point, whose one delegate it is. It keeps no renderer itself. A request
// that can't be sent fails at once, on the caller's thread; an answer that the control point
// withholds completes nothing.
class Dlna : public ProtocolBase, public dlna::QuietDelegate {
 public:
  Dlna();
  ~Dlna() override;

  // Both return before the work is done. Release does nothing unless the stack runs.
  int Init() override;
  int Release() override;
  int search() override;
  std::vector<ClientInfo> getClients() override;
  ClientInfo getCurrentClient() override;
  int getProtocolType() override { return kDlnaProtocol; }
  void setCurrentClient(Text uuid) override;
  // Stops a renderer, which would else play on, and waits for that. One that tells of another
  // address than `uri` plays somebody else's film and is left alone, unless `uri` is empty.
  void leaveClient(Text uuid, Text uri) override;
  int setListener(std::shared_ptr<MultiScreenListener> listener) override;

  // The first two give the new syncTimeout.
  int setVantorDataAndAutoClean(int retryCount, int timeout, bool autoClean) override;
  int setVantorData(int retryCount, int timeout) override;
  int enableAutoClean(bool on) override;
  void setHistoryReadAndWrite(ReadHistory read, WriteHistory write) override;
  int downloadDeviceDesUrls(int origin, Text json) override;
  void enableUpnpNoblockingConnect(int timeout, int on) override;
  void setCurrentRounterMac(Text mac) override;
  void setVantorStrData(Text json) override;
  int canSetMute(bool& can) override;
  int canSetVolume(bool& can) override;

  void subscribeEvent(Text uuid, Callback<> done) override;
  // Never completes once it is sent.
  void unsubscribeEvent(Callback<> done) override;
  // The control point sends "Play" by itself afterwards. The start position is not used.
  void start(Text uuid, Text uri, Text metadata, int64_t startPosition, int64_t duration,
             Callback<> done) override;
  void start(const ClientInfo&, Text, Text, int64_t, int64_t, Callback<>) override {}
  void stop(Callback<> done) override;
  void play(Callback<> done) override;
  void pause(Callback<> done) override;
  void getCurrentPosition(Callback<int64_t> done) override;
  void seek(int64_t target, Callback<> done) override;
  void setMute(bool on, Callback<> done) override;
  void getMute(Callback<bool> done) override;
  void setVolume(int volume, Callback<> done) override;
  void getVolume(Callback<int> done) override;
  void getMaxVolume(Callback<int> done) override { done->onSuccess(100); }
  void getMinVolume(Callback<int> done) override { done->onSuccess(0); }
  void getTransportState(Callback<std::string> done) override;
  void getTransportStatus(Callback<std::string> done) override;
  void getPlaySpeed(Callback<std::string> done) override;
  void getMediaDuration(Callback<int64_t> done) override;
  void getCurrentURI(Callback<std::string> done) override;
  void sendAuthentication(const ClientInfo&, Text, Callback<> done) override;

  bool OnDeviceAdded(Renderer renderer) override;
  void OnDeviceRemoved(Renderer renderer) override;
  void OnErrorReport(Text tag, Text detail) override;

  void OnActionResult(int error, Renderer, Request request) override;
  void OnSetAVTransportURI(int error, Renderer renderer, Request request) override;
  void OnPlay(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnPause(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnSeek(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnStop(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnSetVolume(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnSetMute(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnSubscribeEvent(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnReserved2(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnReserved3(int error, Renderer r, Request q) override { OnActionResult(error, r, q); }
  void OnGetMediaInfo(int error, Renderer, const dlna::DmrMediaInfo& answer, Request) override;
  void OnGetPositionInfo(int error, Renderer, const dlna::DmrPositionInfo& answer,
                         Request) override;
  void OnGetTransportInfo(int error, Renderer, const dlna::DmrTransportInfo& answer,
                          Request) override;
  void OnGetVolume(int error, Renderer, Text channel, int volume, Request) override;
  void OnGetMute(int error, Renderer, Text channel, bool mute, Request) override;

 private:
  using Send = std::function<int32_t(dlna::Cookie&&, const dlna::DmrDevice*)>;

  void sendToCurrent(const CallParamNew& param, const Send& send);
  // For a request whose arguments are all texts.
  void request(const CallParamNew& param, auto operation, const auto&... arguments);
  std::optional<dlna::DmrDevice> selectRenderer(Text uuid);
  std::optional<dlna::DmrDevice> currentRenderer();
  std::shared_ptr<MultiScreenListener> listener();

  std::mutex mReportLock;  // additions and removals reach the listener one at a time
  std::mutex mCurrentLock;
  std::mutex mListenerLock;
  std::shared_ptr<MultiScreenListener> mListener;
  MSTaskManager mTasks{1};
};

}  // namespace multiscreen
