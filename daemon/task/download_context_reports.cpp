// The records that a task sends to the statistics collector. Each is built at once from a copy of
// the video's record, so that nothing of the task is needed while it is sent.

#include <cstdlib>
#include <ctime>
#include <initializer_list>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/host_identity.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

std::string query(std::initializer_list<std::pair<const char*, std::string>> items) {
  std::string text;
  for (const auto& [name, value] : items) {
    text.append(text.empty() ? "" : "&").append(name).append("=").append(value);
  }
  return text;
}

std::string encoded(const std::string& text) { return xo::utils::urlencode(text, false); }

std::string version(const task_host& host, VER_INFO which) {
  return "MAC" + host.addition_info(which);
}

// The record has a digit itself when it comes from the play-info service.
const char* member_digit(const mvpn_video_info_ext& video) {
  return video.vip == "1" || video.vip == "true" ? "1" : "0";
}

std::string at_least_four_digits(int code) {
  const std::string digits = std::to_string(std::llabs(code));
  return digits.size() < 4 ? std::string(4 - digits.size(), '0') + digits : digits;
}

}  // namespace

void download_context::report_ups_data(const std::string&, const std::string& logType) const {
  const mvpn_video_info_ext video = mSource->get_seg_info();
  mHost.report_mac_ups_to_corva(query({
      {"ztdid", video.peerId},
      {"psid", video.psid},
      {"ups_client_netip", video.clientAddress},
      {"ckey", video.clientKey},
      {"vid", mSource->evid()},
      {"title", encoded(video.title)},
      {"log_type", logType},
      {"ccode", kClientCode},
      {"uid", video.uid},
      {"vip", video.vip},
      {"fileid", video.firstFileId},
      {"ver", version(mHost, APP_VERSION)},
      {"os", version(mHost, OS_VERSION)},
  }));
}

void download_context::report_ups_error(const std::string& errorClass, int code,
                                        const std::string& url) const {
  const mvpn_video_info_ext video = mSource->get_seg_info();
  mHost.report_mac_down_error_to_corva(query({
      {"ztid", xo::utils::get_peerid_or_mac(true)},
      {"track_view_code", "M000000000000" + at_least_four_digits(code)},
      {"ccode", kClientCode},
      {"ups_url", encoded(BlankSecrets(video.requestUrl))},
      {"cdn_url", encoded(url)},
      {"error_type", errorClass},
      {"error_code", code == 0 ? "" : at_least_four_digits(code)},
      {"user_timestamp", std::to_string(std::time(nullptr))},
      {"ip", video.clientAddress},
      {"userid", video.uid},
      {"player_version", version(mHost, APP_VERSION)},
      {"vip", member_digit(video)},
      {"os", version(mHost, OS_VERSION)},
  }));
}

void download_context::report_ckey_err(const std::string& message, const std::string& vid) const {
  const mvpn_video_info_ext video = mSource->get_seg_info();
  mHost.report_mac_ups_to_corva(query({
      {"ztdid", xo::utils::get_peerid_or_mac(true)},
      {"ckey", ValueOf(service_keys::kFallbackClientKey)},
      {"title", encoded(video.title)},
      {"error_msg", message},
      {"uid", video.uid},
      {"vid", vid},
      {"log_type", "6"},
      {"ccode", kClientCode},
      {"vip", member_digit(video)},
      {"ver", version(mHost, APP_VERSION)},
      {"os", version(mHost, OS_VERSION)},
  }));
}

}  // namespace mxget
