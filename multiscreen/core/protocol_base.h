#pragma once

#include <atomic>
#include <vector>

#include "multiscreen/core/callbacks.h"

namespace multiscreen {

// "01:02:03"
std::string msToTimeText(int64_t milliseconds);
// As the control point reads it.
int32_t timeTextToSeconds(const std::string& text);

// A way to find renderers and to drive one. Times are milliseconds. Any thread may call.
class ProtocolBase {
 public:
  using Text = const std::string&;
  using ReadHistory = const char* (*)(void*);
  using WriteHistory = int (*)(const char* text);

  static constexpr int32_t kUsualWait = 10'000;

  virtual ~ProtocolBase() = default;

  virtual int Init() = 0;
  virtual int Release() = 0;
  virtual int search() = 0;
  virtual std::vector<ClientInfo> getClients() = 0;
  virtual ClientInfo getCurrentClient() = 0;
  virtual int getProtocolType() = 0;
  virtual void setCurrentClient(Text uuid) = 0;
  virtual void leaveClient(Text /*uuid*/, Text /*uri*/) {}
  virtual int setListener(std::shared_ptr<MultiScreenListener> listener) = 0;

  virtual int setVantorDataAndAutoClean(int retryCount, int timeout, bool autoClean) = 0;
  virtual int setVantorData(int retryCount, int timeout) = 0;
  virtual int enableAutoClean(bool on) = 0;
  virtual void setHistoryReadAndWrite(ReadHistory, WriteHistory) {}
  virtual int downloadDeviceDesUrls(int /*origin*/, Text /*json*/) { return 0; }
  virtual void enableUpnpNoblockingConnect(int /*timeout*/, int /*on*/) {}
  virtual void setCurrentRounterMac(Text) {}
  virtual void setVantorStrData(Text /*json*/) {}
  virtual int canSetMute(bool& can) = 0;
  virtual int canSetVolume(bool& can) = 0;

  // These return at once. The callback must not be null; it may never be completed.
  virtual void subscribeEvent(Text uuid, Callback<> done) = 0;
  virtual void unsubscribeEvent(Callback<> done) = 0;
  virtual void start(Text id, Text uri, Text metadata, int64_t startPosition, int64_t duration,
                     Callback<> done) = 0;
  // For the clients of other protocols than DLNA.
  virtual void start(const ClientInfo& client, Text uri, Text metadata, int64_t startPosition,
                     int64_t duration, Callback<> done) = 0;
  virtual void stop(Callback<> done) = 0;
  virtual void play(Callback<> done) = 0;
  virtual void pause(Callback<> done) = 0;
  virtual void getCurrentPosition(Callback<int64_t> done) = 0;
  virtual void seek(int64_t target, Callback<> done) = 0;
  virtual void setMute(bool on, Callback<> done) = 0;
  virtual void getMute(Callback<bool> done) = 0;
  virtual void setVolume(int volume, Callback<> done) = 0;
  virtual void getVolume(Callback<int> done) = 0;
  virtual void getMaxVolume(Callback<int> done) = 0;
  virtual void getMinVolume(Callback<int> done) = 0;
  virtual void getTransportState(Callback<std::string> done) = 0;
  virtual void getTransportStatus(Callback<std::string> done) = 0;
  virtual void getPlaySpeed(Callback<std::string> done) = 0;
  virtual void getMediaDuration(Callback<int64_t> done) = 0;
  virtual void getCurrentURI(Callback<std::string> done) = 0;
  virtual void sendAuthentication(const ClientInfo& client, Text password, Callback<> done) = 0;

  // Their twins that wait and give a public code. A failure leaves the value untouched. The first
  // five wait for syncTimeout at most, the others for kUsualWait.
  int subscribeEvent(Text uuid);
  int unsubscribeEvent();
  int start(Text id, Text uri, Text metadata, int64_t startPosition, int64_t duration);
  int stop();
  int play();
  int pause();
  int getCurrentPosition(int64_t& position);
  int seek(int64_t target);
  int setMute(bool on);
  int getMute(bool& on);
  int setVolume(int volume);
  int getVolume(int& volume);
  int getMaxVolume(int& volume);
  int getMinVolume(int& volume);
  int getTransportState(std::string& state);
  int getTransportStatus(std::string& status);
  int getPlaySpeed(std::string& speed);
  int getMediaDuration(int64_t& duration);
  int getCurrentURI(std::string& uri);
  int sendAuthentication(const ClientInfo& client, Text password);

  std::atomic<int32_t> syncTimeout = kUsualWait;
};

}  // namespace multiscreen
