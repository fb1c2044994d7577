#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "multiscreen/upnp/message_head.h"

namespace upnp {

// None when no absolute address results.
std::optional<std::string> UpnpResolveURL(const std::string& base, const std::string& relative);
bool IsHttpUrl(const std::string& url);

struct HttpRequest {
  std::string method = "GET";  // only this one follows redirects, and only a few
  std::string url;
  std::vector<std::string> headers = {};
  std::string body = {};
  std::chrono::milliseconds answerLimit{30'000};  // from the connection to the last byte
};

struct HttpAnswer {
  int error = 0;  // one of the stack's codes; the rest counts only when it is 0
  int status = 0;
  MessageHead head = {};
  std::string body = {};  // at most kLargestDocument
};

// One exchange with a device, never through a proxy, on the calling thread. Connects as the
// settings say and reports "connect error". kOutOfMemory: the request could not be built.
HttpAnswer HttpExchange(const HttpRequest& request, const std::stop_token& stop);

}  // namespace upnp
