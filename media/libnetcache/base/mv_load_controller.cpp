/*
 * Decides from a failed transfer's URL and error whether later transfers should go around the P2P
 * proxy.
 */
#include "media/libnetcache/base/mv_load_controller.h"

#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
// The transfer engine's result, negated.
constexpr int32_t kCouldNotResolveHost = -6;
}  // namespace

bool IMVLoadController::isProxyGone(std::string_view url, int32_t error) {
  return (error == MVERR_CONNECT || error == kCouldNotResolveHost) &&
         mv_get_url_type(url) == MV_URL_P2P;
}

void IMVLoadController::setP2pSwitchToCdn(std::string_view url, int32_t error) {
  if (mContext->config.getInt32("enable_p2p_switch_to_cdn", 1) == 0) return;
  // Other errors leave the flag as it is; `clearP2pSwitchToCdn` takes it back.
  if (isProxyGone(url, error)) mP2pSwitchToCdn = true;
}
