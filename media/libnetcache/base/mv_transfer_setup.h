#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "media/libnetcache/base/mv_player_statistics.h"
#include "media/libnetcache/download/dl_api.h"
#include "media/libnetcache/tools/mv_actions_client.h"

// What all loaders do alike around a transfer.

// Closing stops the transfer and waits for it.
struct MVHandleCloser {
  void operator()(DLCurl* handle) const { DL_CloseHandle(handle); }
};
using MVDownloadHandle = std::unique_ptr<DLCurl, MVHandleCloser>;

inline int32_t mv_set_handle_parameter(DLCurl* handle, DL_Parameter index, int32_t value) {
  return DL_SetParameter(handle, index, &value, sizeof(value));
}

// The header `line`, with the player's tag and the mark of a feed preload.
std::string mv_user_agent_line(std::string line, const MVPlayerStatistics& players,
                               int32_t playerId);
// Tells the server about the network, when the client knows something.
void mv_add_proto_info(IMVActionsClient& client, DL_Strings& headers);

// Tells the client twice a second how much a transfer brings. For the transfer's thread.
class MVTrafficReport {
 public:
  void begin(int64_t nowUs) {
    mBytes = 0;
    mSinceUs = nowUs;
  }
  // `client` may be null.
  void add(IMVActionsClient* client, int64_t bytes, int64_t nowUs, bool ends = false);

 private:
  int64_t mBytes = 0;  // that the client doesn't know of yet
  int64_t mSinceUs = 0;
};

// The application's HTTP-DNS answer: addresses separated by ';'. It may take a while.
std::string mv_httpdns_text(const std::string& host);
// The first pieces that aren't empty.
std::vector<std::string> mv_split_list(std::string_view text, char separator,
                                       size_t most = SIZE_MAX);
// As the proxy takes them.
std::string mv_join_addresses(const std::vector<std::string>& addresses);

// Tells the peer-assisted engine when a loader turns to it or away from it. One thread.
class MVPeerLoadCommands {
 public:
  // Before each transfer, with the proxy's marker still in the URL.
  void announce(const std::string& url);

 private:
  std::string mLastUrl;
};
