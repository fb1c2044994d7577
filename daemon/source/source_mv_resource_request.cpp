// From the task's URL to the play-info request.

#include <algorithm>
#include <atomic>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/runtime/singleton.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/process.h"
#include "common/xo/util/text.h"
#include "daemon/config/config.h"
#include "daemon/source/client_key.h"
#include "daemon/source/json_members.h"
#include "daemon/source/source_mv_resource.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using xo::common::Singleton;

std::atomic<uint64_t> random_{0};  // numbers the requests to the old playlist service

std::string vid_in(const std::string& url) {
  constexpr std::string_view kMark = "id_";
  // The query has no say: a title may hold the mark too.
  const std::string path = url.substr(0, url.find('?'));
  const size_t mark = path.find(kMark);
  if (mark == path.npos) return resource_id(url);
  const std::string rest = path.substr(mark + kMark.size());
  return rest.substr(0, rest.find(".html"));
}

void replace_hosts_once(const std::string& list) {
  static std::atomic<bool> replaced{false};
  if (list.empty() || replaced.exchange(true)) return;
  std::vector<std::string> hosts;
  xo::utils::split(list, hosts, "|");
  Singleton<config>::instance()->play_info_hosts(std::move(hosts));
}

ServiceAddress play_service_address() {
  const auto host = Singleton<config>::instance()->play_info_host();
  if (!host) return AddressOf(services::kPlayInfo);
  return {host->find("://") == host->npos ? "https://" + *host : *host, ""};
}

}  // namespace

int source_mv_resource::open_i(open_ctx_ptr context) {
  if (!may_open(context)) return -1;
  {
    const std::scoped_lock lock(mLock);
    mEvid = vid_in(context->resourceName);
    for (const query_item& item : query_items(context->resourceName)) {
      if (!take_common_key(item)) return -1;
      take_key(item);
    }
  }
  state(OPENING);  // first, as the worker may be quick
  if (page_getplaylist(context) < 0) {
    end_opening(FAILED);
    return -1;
  }
  context->wait();
  return context->result;
}

void source_mv_resource::take_key(const query_item& item) {
  const auto& [key, value] = item;
  if (key == "sc") mStreamCoding = value;
  if (key == "pwd") mPassword = value;
  if (key == "mvtk") mUserToken = value;
  if (key == "fid") mPlaylistId = value;
  if (key == "token") mToken = value;
  if (key == "lang") mWantedLanguage = xo::utils::urldecode(value, true);
  if (key == "getp") mUsePlayService = LeadingInt32(value) != 0;
  if (key == "new_domain") replace_hosts_once(value);
}

// Nothing when the task is gone, or has failed because the service has no address.
std::optional<std::string> source_mv_resource::request_url() {
  const auto owner = task();
  if (!owner) return std::nullopt;
  const ServiceAddress service =
      mUsePlayService ? play_service_address() : AddressOf(services::kOldPlaylist);
  if (!service) {
    fail_task(kServiceUnreachable, service.error);
    return std::nullopt;
  }
  return mUsePlayService ? play_service_url(service.base, *owner) : old_playlist_url(service.base);
}

std::string source_mv_resource::wanted_vid() const {
  const std::scoped_lock lock(mLock);
  return mSecondVid.empty() ? mEvid : mSecondVid;
}

std::string source_mv_resource::play_service_url(const std::string& base,
                                                 const download_context& owner) {
  const std::string id = wanted_vid();
  const client_key signature = choose_client_key(owner, id);
  // The task's URL may have named the host.
  const bool trusted = IsSafeForTokens(base);
  const auth_tokens tokens = trusted ? host().auth_info() : auth_tokens{};
  const std::string appVersion = host().addition_info(APP_VERSION);
  const std::string osVersion = host().addition_info(OS_VERSION);
  const std::string productId = host().addition_info(PID_VALUE);
  const std::string mac = xo::utils::get_peerid_or_mac(false);

  std::string url = base + "/ups/get.json?client_ip=" + query_value(signature.clientIp);
  const auto add = [&](const std::string& name, const std::string& value) {
    url += "&" + name + "=" + query_value(value);
  };
  const std::scoped_lock lock(mLock);
  add("ztid", signature.peerId);
  add("client_ts", signature.timeStamp);
  add("ckey", signature.key);
  add("vid", id);
  add("ccode", kClientCode);
  if (!mPlaylistId.empty()) add("playlist_id", mPlaylistId);
  if (!mPassword.empty() && trusted) add("password", buffer_md5(mPassword));
  add("mvtk", tokens.auth_mvtk);
  add("stoken", tokens.auth_stoken);
  add("ptoken", tokens.auth_ptoken);
  add("mac", mac);
  add("app_ver", appVersion);
  add("os_ver", osVersion);
  add("pid", productId);
  add("rid", xo::utils::to_string(xo::utils::get_random_int_between(1, 100)));

  mVideo.vid = id;
  mVideo.clientKey = signature.key;
  mVideo.peerId = signature.peerId;
  return mVideo.requestUrl = url;
}

std::string source_mv_resource::old_playlist_url(const std::string& base) const {
  const std::scoped_lock lock(mLock);
  std::string url = base + "/player/playlist/videos/" + query_value(mEvid);
  if (!mSecondVid.empty()) url += "," + xo::utils::urlencode(mSecondVid, false);
  url += "/zone/+08/version/5/source/video";
  if (!mPlaylistId.empty()) url += "/type/folder/fid/" + query_value(mPlaylistId);
  return url + "?n=3&password=" + query_value(mPassword) +
         "&streamcoding=" + (mStreamCoding.empty() ? "h264" : query_value(mStreamCoding)) +
         "&Pf=1&Sc=1&ctype=11&ev=1&mvtk=" + query_value(mUserToken) +
         "&ran=" + std::to_string(random_++);
}

bool source_mv_resource::need_second_getplaylist(const answer_ptr& answer, std::string& secondVid,
                                                 const std::string& language) {
  if (language.empty() || !secondVid.empty()) return false;
  const auto root = json::parse(answer);
  const cJSON* const data = json::member(root.get(), "data");
  if (!data || !data->child) return false;

  const cJSON* const item = mUsePlayService ? data : data->child;
  const std::string id = json::text(item, mUsePlayService ? "id" : "videoid");
  const std::string encodedId = mUsePlayService
                                    ? json::text(json::member(item, "video"), "encodeid")
                                    : json::text(item, "vidEncoded");
  const cJSON* const dvd = json::member(item, "dvd");
  if (!dvd) return false;

  const std::scoped_lock lock(mLock);
  mDvd = json::minified(dvd);
  for (const cJSON* version : json::elements(json::member(dvd, "audiolang"))) {
    const std::string other = json::text(version, "vid");
    if (json::text(version, "lang") != language) continue;
    if (other.empty() || other == id || other == encodedId) continue;
    secondVid = other;
    return true;
  }
  return false;
}

}  // namespace mxget
