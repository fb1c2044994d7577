#include "media/component/actions/ip_adaptive.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <tuple>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/rezav/utils/component_utils.h"

namespace actions {
namespace {

constexpr int32_t kMaxRetry = 3;
constexpr size_t kMaxAnswerLength = 1023;
constexpr int kMaxAddresses = 5;
constexpr const char* kProxyIp = "127.0.0.1";
constexpr const char* kSystemResolver = "localDnsIp";

struct DnsAnswer {
  std::string text;
  char separator;
};

DnsAnswer Resolve(std::string_view url, const std::string& host) {
  constexpr std::string_view kMarker = "corvacdn_ip=";
  if (const size_t at = url.find(kMarker); at != url.npos) {
    const std::string_view rest = url.substr(at + kMarker.size());
    const std::string_view value = rest.substr(0, std::min(rest.find('&'), kMaxAnswerLength));
    if (!value.empty()) return {std::string(value), ','};
  }
  std::array<char, kMaxAnswerLength + 1> buffer{};
  mvcache_httpdns_resolve(host.c_str(), buffer.data(), kMaxAnswerLength);
  return {buffer.data(), ';'};
}

IMVIpAdaptive::Addresses AddressesOf(const DnsAnswer& answer) {
  IMVIpAdaptive::Addresses ips;
  for (const auto piece :
       std::views::split(answer.text, answer.separator) | std::views::take(kMaxAddresses)) {
    const std::string ip(piece.begin(), piece.end());
    if (!ip.empty() && std::ranges::count(ips, ip) == 0) ips.push_back(ip);
  }
  return ips;
}

std::string JoinedForProxy(const IMVIpAdaptive::Addresses& ips) {
  std::string text;
  for (const std::string& ip : ips) text += (text.empty() ? "" : "_") + ip;
  return text;
}

// Hands their addresses out, and returns them as the log shows them.
std::string Offer(const std::vector<IpInfo>& chosen, IMVIpAdaptive::Addresses* ips) {
  std::string text;
  ips->clear();
  for (const IpInfo& entry : chosen) {
    ips->push_back(entry.ip);
    text += entry.ip + '(' + std::to_string(entry.retry) + ");";
  }
  return LogText(text);
}

}  // namespace

void IMVIpAdaptive::updateIpList(const IpInfoUpdate& update) {
  ZudLogPrint(LOG_INFO, kNoTag, "[IMVIpAdaptive] update iplist, ip: %s, error: %d.",
              LogText(update.ip).c_str(), update.error);
  if (update.ip.empty()) return;
  const bool failed = update.error == IpInfoUpdate::kFailed;

  const std::scoped_lock lock(mLock);
  if (update.resetInterval > 0) mResetInterval = update.resetInterval;
  mP2pMode = update.p2pMode;
  Entries& entries = mHosts[update.host];
  const auto known = std::ranges::find(entries, update.ip, &IpInfo::ip);
  const bool isNew = known == entries.end();
  IpInfo& entry = isNew ? entries.emplace_back(IpInfo{.ip = update.ip}) : *known;
  if (failed) ++entry.retry;
  if (failed && !isNew) return;
  entry.changeTime = std::max<int64_t>(update.changeTime, 0);
  entry.speed = update.speed > 0 ? update.speed : 0;
  entry.isCdn = update.isCdn;
  entry.tag = update.tag;
}

IpChoice IMVIpAdaptive::getIpList(Addresses* ips, const std::string& host, bool* flag) {
  const std::scoped_lock lock(mLock);
  const auto found = mHosts.find(host);
  if (found == mHosts.end()) return IP_CHOSEN;
  return chooseOrForget(found->second, ips, flag);
}

IpChoice IMVIpAdaptive::getIpListContext(Addresses* ips, std::vector<double>* speeds,
                                         const std::string& host, bool* flag) {
  const std::scoped_lock lock(mLock);
  const auto found = mHosts.find(host);
  if (found == mHosts.end()) {
    ips->clear();
    speeds->clear();
    return IP_CHOSEN;
  }
  Entries& entries = found->second;
  if (entries.empty()) {
    ZudLogPrint(LOG_INFO, kNoTag, "dddd debug, getIpListContex, ipAdaptive empty.");
    return IP_NONE_KNOWN;
  }
  const IpChoice result = chooseOrForget(entries, ips, flag);
  if (result != IP_CHOSEN) return result;
  for (const IpInfo& entry : entries) speeds->push_back(entry.speed);
  return IP_CHOSEN;
}

IpChoice IMVIpAdaptive::chooseOrForget(Entries& entries, Addresses* ips, bool* flag) {
  const IpChoice result = chooseIp(entries, ips, flag);
  if (result == IP_CHOSEN) return result;
  ips->clear();
  mTotalRetries = 0;
  mPreviousTotalRetries = 0;
  return result;
}

void IMVIpAdaptive::expire(Entries& entries) const {
  const int64_t now = GetTimeUs();
  for (IpInfo& entry : entries) {
    if (entry.changeTime > 0 && (now - entry.changeTime) / 1'000'000 >= mResetInterval)
      entry = IpInfo{.ip = entry.ip};
  }
}

IpChoice IMVIpAdaptive::chooseIp(Entries& entries, Addresses* ips, bool* flag) {
  if (entries.empty()) {
    ZudLogPrint(LOG_INFO, kNoTag, "[IMVIpAdaptive]ipContext is empty");
    return IP_NONE_KNOWN;
  }
  expire(entries);
  Entries chosen;

  const auto proxy = std::ranges::find(entries, kProxyIp, &IpInfo::ip);
  if (mP2pMode != 0 && proxy != entries.end()) {
    std::ranges::rotate_copy(entries, proxy, std::back_inserter(chosen));
    mbUseP2pDirectly = *flag = true;
    const std::string text = Offer(chosen, ips);
    ZudLogPrint(LOG_INFO, kNoTag, "[IMVIpAdaptive] useP2pDirectly, the ip result: %s",
                text.c_str());
    return IP_CHOSEN;
  }

  // Among equals the order stays, so that the system's resolver remains the last resort.
  std::ranges::stable_sort(entries, {}, [](const IpInfo& entry) {
    return std::tuple(entry.retry, entry.useCount, -entry.speed);
  });
  mPreviousTotalRetries = std::exchange(mTotalRetries, 0);
  for (const IpInfo& entry : entries) {
    mTotalRetries += entry.retry;
    if (entry.retry < kMaxRetry) chosen.push_back(entry);
  }
  mbUseP2pDirectly = *flag =
      !chosen.empty() && std::ranges::count(entries, 0, &IpInfo::useCount) > 0;
  if (chosen.empty()) {
    ZudLogPrint(LOG_INFO, kNoTag, "[IMVIpAdaptive] ipContext is empty, all retried.");
    return IP_ALL_RETRIED;
  }
  const std::string text = Offer(chosen, ips);
  ZudLogPrint(LOG_INFO, kNoTag, "[IMVIpAdaptive] choose ip result: %s", text.c_str());
  return IP_CHOSEN;
}

void IMVIpAdaptive::clearIpList() {
  const std::scoped_lock lock(mLock);
  mHosts.clear();
}

bool IMVIpAdaptive::checkIpListRetriesChanged() const {
  const std::scoped_lock lock(mLock);
  if (mPreviousTotalRetries >= mTotalRetries) return false;
  ZudLogPrint(LOG_INFO, kNoTag, "checkIpListRetriesChanged!");
  return true;
}

std::string IMVIpAdaptive::getHttpdns(const std::string& url, const std::string& host,
                                      std::string* proxyIps, bool isP2pUrl) {
  ZudLogPrint(LOG_INFO, kNoTag, "dddd debug, getHttpdns hostName = %s, isP2PUrl = %s\n",
              LogText(host).c_str(), isP2pUrl ? "true" : "false");
  if (host.empty()) return {};
  const DnsAnswer answer = Resolve(url, host);
  ZudLogPrint(LOG_INFO, kNoTag, "dddd debug, getHttpdns, host: %s, httpdns result: %s\n",
              LogText(host).c_str(), LogText(answer.text).c_str());

  const auto add = [&](const std::string& ip, bool isCdn) {
    updateIpList({.ip = ip, .isCdn = isCdn, .resetInterval = kDefaultResetInterval, .host = host});
  };
  const Addresses ips = AddressesOf(answer);
  if (isP2pUrl) add(kProxyIp, false);
  if (isP2pUrl && !ips.empty()) *proxyIps = JoinedForProxy(ips);
  for (const std::string& ip : ips) add(ip, true);
  add(kSystemResolver, !isP2pUrl);
  return answer.text;
}

}  // namespace actions
