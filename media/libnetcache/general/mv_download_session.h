#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/download/response_headers.h"
#include "media/libnetcache/general/download_handle.h"
#include "media/libnetcache/general/mv_slice_unit.h"
#include "media/libnetcache/general/speed_window.h"
#include "media/libnetcache/tools/mv_actions_client.h"
#include "media/libnetcache/url/mv_url.h"

// One transfer of one slice. It writes the bytes into the slice, watches the time limits, and posts
// an MVSliceMessage to the controller for whatever needs a decision. It is started once, and must
// live until its handle has been stopped.
class MVDownloadSession : public MVRefBase {
 public:
  // Gets each DL_Event and its length, on the transfer's thread.
  using DataCallback = std::function<void(int32_t event, int32_t length)>;

  // What is referred to outlives the session.
  struct Setup {
    int32_t playerId;
    DownloadHandle& handle;
    IMVLoadController& controller;
    MVPlayerStatistics& players;
    MVSliceRef unit;
    DataCallback dataCallback = {};
    // Who is told how the host's addresses have served; may be null.
    IMVActionsClient* ipStrategy = nullptr;
    std::string host = {};
    DL_Strings addresses = {};
  };

  explicit MVDownloadSession(Setup setup);
  ~MVDownloadSession() override;

  // In seconds; before `start`. A completion time-out of 0 is none.
  void setParams(int32_t firstPacketTimeout, int32_t dataTimeout, int32_t completeTimeout);
  // The download library's result.
  int32_t start(const std::string& url, int64_t rangeStart, int64_t length,
                const DL_Strings& headers);
  // Waits until no event will come any more.
  int32_t stop() { return mSetup.handle.stop(); }
  // Tells the IP strategy that the addresses are in use, and how fast. Any thread.
  void reportUrls() const;

  int64_t id() const { return mId; }
  // The server's own reason for a refusal, or 0.
  int32_t errorDetail() const { return mErrorDetail; }

 private:
  // Runs out once.
  struct Timer {
    bool expires(int64_t nowUs);

    int32_t seconds;
    int64_t sinceUs = 0;  // 0 while it isn't armed
  };

  static void onTransferEvent(void* handle, void* session, int32_t event, const void* data,
                              int32_t length);
  void onEvent(int32_t event, const void* data, int32_t length);
  void onData(std::span<const uint8_t> bytes);
  void writeData(std::span<const uint8_t> bytes);
  void onHeader(std::string_view line);
  void onVia(const std::string& via);
  void onHeadersEnd();
  void onConnected(const std::string& address);
  void onFinish(int32_t result);
  void onStopped();

  void setSize(int64_t size);
  void countBytes(int32_t count, int64_t nowUs);
  void checkTimeouts(int64_t nowUs);
  // For an answer that can't be used: nothing more of it is taken.
  void refuse(int32_t error);

  void post(int32_t code, MVMessage entries = MVMessage()) const;
  void postError(int32_t code, int32_t error);
  void reportAddresses(MVIpReport report) const;
  MVUrlType urlType() const { return mv_get_url_type(mUnit.url.get()); }

  const int64_t mId;
  const Setup mSetup;
  MVSliceUnit& mUnit;

  std::atomic<bool> mStarted{false};
  std::atomic<int32_t> mErrorDetail{0};
  std::atomic<double> mSpeed{0};  // bytes per second

  // From the start on, these are the transfer's.
  ResponseHeaders mHeaders;
  std::string mAddress;  // connected to
  int64_t mStartUs = 0;
  int64_t mBytesReceived = 0;
  SpeedWindow mWindow{3 * kUsPerSecond};
  MVTrafficReport mTraffic;
  Timer mFirstPacket{4};
  Timer mLastData{7};
  Timer mCompletion{10};
  int32_t mErrorCode = 0;
  bool mFromProxy = false;
  bool mRedirected = false;  // the next address is that of the redirect's host
  bool mRefused = false;
  bool mOverflowed = false;  // bytes were dropped, so that later ones have no place
  bool mOutOfTime = false;
};

using MVSessionRef = MVRefPtr<MVDownloadSession>;
