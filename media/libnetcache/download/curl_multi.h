#pragma once

#include <curl/curl.h>

#include <memory>
#include <optional>

// Drives easy handles and keeps their connections open between transfers. One thread uses it.
class CurlMulti {
 public:
  static constexpr int kTickMs = 100;

  struct Ended {
    CURL* easy;
    CURLcode code;
  };

  explicit operator bool() const { return mMulti != nullptr; }
  // Closes all connections. Nothing may be attached. On failure it stays as it was.
  bool renew();

  // Not from a callback of libcurl.
  CURLMcode attach(CURL* easy) { return curl_multi_add_handle(mMulti.get(), easy); }
  void detach(CURL* easy) { curl_multi_remove_handle(mMulti.get(), easy); }

  // Does what can be done without waiting; libcurl's callbacks run in here.
  CURLMcode perform();
  std::optional<Ended> nextEnded();
  // For something to do, one tick at most.
  CURLMcode wait() { return curl_multi_poll(mMulti.get(), nullptr, 0, kTickMs, nullptr); }
  // Ends wait() at once. Any thread.
  void wakeUp() { curl_multi_wakeup(mMulti.get()); }

 private:
  std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> mMulti{nullptr, curl_multi_cleanup};
};
