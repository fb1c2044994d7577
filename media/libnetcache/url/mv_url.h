#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// What the loaders need to know of a URL. Any thread.

enum MVUrlType : int32_t {
  MV_URL_P2P = 1,        // of the peer-assisted proxy on this machine
  MV_URL_SCHEDULER = 2,  // of the host that sends a request on to a content server
  MV_URL_CDN = 3,
};

MVUrlType mv_get_url_type(std::string_view url);
// The cache sets it when it starts. While it is empty, no URL is the scheduler's.
void mv_set_scheduling_host(std::string host);

// A proxy URL without its marker "iscdn=p2p", which must not reach the network; others as they are.
std::string mv_strip_p2p_param(std::string_view url);

struct MVUrlParts {
  std::string protocol;
  std::string userInfo;
  std::string host;  // an IPv6 address without its brackets
  int32_t port = -1;
  std::string path;  // with the query
};
MVUrlParts mv_url_split(std::string_view url);

// Where the query parameter stands, or -1. Only the first "key=" of the query counts. `remove`
// takes it out of the URL, with one '&'.
int64_t mv_url_find_param(std::string& url, std::string_view key, std::string* value, bool remove);
// From behind the first `marker` to the next '&' or the end; empty without one.
std::string_view mv_url_value_after(std::string_view url, std::string_view marker);
