/*
 * Helps loaders before and during a transfer with header text, traffic reports, the addresses of a
 * host and word to the peer-assisted engine. The HTTP-DNS text can go through `mv_split_list` into
 * a list, and that through `mv_join_addresses` into the proxy's form. The traffic report and the
 * load commands remember something from one call to the next; the rest are plain functions.
 */
#include "media/libnetcache/base/mv_transfer_setup.h"

#include <algorithm>

#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/libnetcache/tools/mv_clock.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/url/mv_url.h"

std::string mv_user_agent_line(std::string line, const MVPlayerStatistics& players,
                               int32_t playerId) {
  const auto add = [&line](const char* text) { line.append(line.empty() ? "" : ";").append(text); };
  if (const char* tag = players.tag(playerId)) add(tag);
  if (playerId == MV_PLAYER_PRELOAD) add("Preload:feeds");
  return line;
}

void MVTrafficReport::add(IMVActionsClient* client, int64_t bytes, int64_t nowUs, bool ends) {
  // Counted before the test, so that the bytes of an early call, or of one without a client, stay
  // in the sum for a later report. At 400 ms nothing goes out unless `ends` is set; at 600 ms the
  // sum does, and `begin` opens a new span.
  mBytes += bytes;
  const int64_t elapsedUs = nowUs - mSinceUs;
  if (!client || (elapsedUs < kUsPerSecond / 2 && !ends)) return;
  client->AddMultiDownloadBytes(Saturated(mBytes), Saturated(elapsedUs / kUsPerMs));
  begin(nowUs);
}

void mv_add_proto_info(IMVActionsClient& client, DL_Strings& headers) {
  if (const std::string text = client.GetNetInfo(); !text.empty())
    headers.push_back("Ruv-X-Proto-Info: " + text);
}

std::string mv_httpdns_text(const std::string& host) {
  char text[1024] = {};
  mvcache_httpdns_resolve(host.c_str(), text, sizeof(text));
  text[sizeof(text) - 1] = '\0';
  return text;
}

std::vector<std::string> mv_split_list(std::string_view text, char separator, size_t most) {
  std::vector<std::string> pieces;
  while (!text.empty() && pieces.size() < most) {
    // Without a separator `find` gives npos, and the whole rest is the piece. "a;;b" yields "a"
    // and "b": the empty middle is skipped and doesn't count towards `most`.
    const size_t length = std::min(text.find(separator), text.size());
    if (length > 0) pieces.emplace_back(text.substr(0, length));
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return pieces;
}

std::string mv_join_addresses(const std::vector<std::string>& addresses) {
  std::string text;
  for (const std::string& address : addresses) text.append(text.empty() ? "" : "_").append(address);
  return text;
}

void MVPeerLoadCommands::announce(const std::string& url) {
  const bool toProxy = mv_get_url_type(url) == MV_URL_P2P;
  const bool fromProxy = mv_get_url_type(mLastUrl) == MV_URL_P2P;
  // The first URL has none before it, so it sends no command even when it leads to the proxy.
  if (toProxy && !fromProxy && !mLastUrl.empty()) mvcache_pcdn_command("start-load", "vod");
  if (fromProxy && !toProxy)
    mvcache_pcdn_command("stop-cur-load", mv_strip_p2p_param(mLastUrl).c_str());
  mLastUrl = url;
}
