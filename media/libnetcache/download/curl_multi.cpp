/*
 * Moves the attached transfers on without waiting and hands out those that have ended.
 */
#include "media/libnetcache/download/curl_multi.h"

bool CurlMulti::renew() {
  CURLM* multi = curl_multi_init();
  if (multi) mMulti.reset(multi);
  return multi != nullptr;
}

CURLMcode CurlMulti::perform() {
  int running = 0;
  return curl_multi_perform(mMulti.get(), &running);
}

std::optional<CurlMulti::Ended> CurlMulti::nextEnded() {
  int waiting = 0;
  // Reading takes a message off the queue, so callers must use each result and ask again until
  // there is none.
  while (const CURLMsg* message = curl_multi_info_read(mMulti.get(), &waiting)) {
    if (message->msg == CURLMSG_DONE) return Ended{message->easy_handle, message->data.result};
  }
  return std::nullopt;
}
