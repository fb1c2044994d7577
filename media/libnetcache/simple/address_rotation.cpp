/*
 * Keeps a ranked list of ways to reach one host and decides which comes first. `takeHostOf` fills
 * `mIpList` from the lookup and records the ways with `mIpAdaptive`; after that `refresh` replaces
 * the list by that object's ranking, turned so that the entry behind `mCurrentIpIndex` is in
 * front. `startOver` and `replace` don't touch the list, so `first` shows their effect only after
 * a `refresh`.
 */
#include "media/libnetcache/simple/address_rotation.h"

#include <algorithm>

#include "media/libnetcache/base/mv_transfer_setup.h"
#include "media/libnetcache/simple/simple_log.h"
#include "media/libnetcache/url/mv_url.h"
#include "media/libnetcache/url/url_rewrites.h"

namespace {
constexpr size_t kMostAddresses = 5;
constexpr std::string_view kAddressesInUrl = "corvacdn_ip=";
}  // namespace

AddressRotation::AddressRotation(const MVCacheConfig& config)
    : mConfig(config), mValiditySeconds(config.getInt64("ip_validity_duration", 360)) {}

bool AddressRotation::takeHostOf(const std::string& url) {
  const std::string cdnUrl = toCdnUrl(url);
  std::string host = mv_url_split(cdnUrl).host;
  // With the same host nothing is looked up, and list and turn stay as they are, even if the rest
  // of the URL differs.
  if (host == mHost) return false;
  // `lookUp` asks for `mHost`, so it has to be set first.
  mHost = std::move(host);
  lookUp(cdnUrl);

  const MVUrlType type = mv_get_url_type(url);
  if (const std::string spare = mConfig.getString("KS_Default_Ip");
      type == MV_URL_SCHEDULER && !spare.empty()) {
    kSimpleLog.log(LOG_INFO, "Config K Service fault tolerance ip[%s]", spare.c_str());
    // Comes on top of the limit in `lookUp`, so the list can hold six.
    mIpList.push_back(spare);
  }
  mJoinedAddresses = mv_join_addresses(mIpList);
  if (type == MV_URL_P2P) record(kP2pAddress);
  for (const std::string& address : mIpList) record(address);
  record(kLocalDnsAddress);
  mUseLocalDns = true;
  startOver();
  return true;
}

void AddressRotation::lookUp(const std::string& cdnUrl) {
  // Addresses that the URL brings along spare the HTTP-DNS query. They are separated by ',', those
  // of HTTP-DNS by ';'.
  const bool inUrl = cdnUrl.find(kAddressesInUrl) != cdnUrl.npos;
  mHttpDnsResult =
      inUrl ? std::string(mv_url_value_after(cdnUrl, kAddressesInUrl)) : mv_httpdns_text(mHost);
  kSimpleLog.log(LOG_INFO, "HttpDns Result: host[%s], iplist[%s]", mHost.c_str(),
                 mHttpDnsResult.c_str());
  kSimpleLog.log(LOG_INFO,
                 "switch_ip_log_tag, CMVSimpleController::getHttpDnsResult, httpdns result: %s\n",
                 mHttpDnsResult.c_str());
  mIpList = mv_split_list(mHttpDnsResult, inUrl ? ',' : ';', kMostAddresses);
}

void AddressRotation::refresh() {
  mIpList.clear();
  bool hasUnused = true;
  mIpAdaptive.getIpListContext(&mIpList, mHost, &hasUnused);
  // With index 0, [a, b, c] becomes [b, c, a]; with -1 the order stays. The modulo keeps the index
  // in range when the ranking has become shorter.
  if (!mIpList.empty())
    std::ranges::rotate(mIpList, mIpList.begin() + (mCurrentIpIndex + 1) % std::ssize(mIpList));

  mUseLocalDns = mIpList.empty() || mIpList.front() == kLocalDnsAddress;
  if (mUseLocalDns) {
    kSimpleLog.log(LOG_INFO,
                   "switch_ip_log_tag, CMVSimpleController::getHttpDnsResult, use localdns\n");
  }
  for (size_t i = 0; i < mIpList.size(); ++i) {
    kSimpleLog.log(LOG_INFO,
                   "switch_ip_log_tag, CMVSimpleController::getHttpDnsResult, getIpListContext "
                   "mIpList[%zu] = %s\n",
                   i, mIpList[i].c_str());
  }
}

bool AddressRotation::advance() {
  const bool roundEnded = ++mCurrentIpIndex >= std::ssize(mIpList);
  if (roundEnded) startOver();
  refresh();
  return mIpList.size() >= (roundEnded ? 1 : 2);
}

std::optional<std::string> AddressRotation::replace(const std::string& address, double speed) {
  // The proxy is recorded with its speed, but not as failed.
  record(address, address != kP2pAddress, speed);
  std::vector<std::string> ranked;
  bool hasUnused = true;
  mIpAdaptive.getIpListContext(&ranked, mHost, &hasUnused);
  if (ranked.empty() || ranked.front() == address || !hasUnused) return std::nullopt;
  startOver();
  return ranked.front();
}

std::vector<std::string> AddressRotation::serverAddresses() const {
  std::vector<std::string> addresses = mIpList;
  // An entry for local DNS stays in.
  std::erase(addresses, kP2pAddress);
  return addresses;
}

void AddressRotation::record(const std::string& address, bool failed, double speed) {
  mIpAdaptive.updateIpListContext({.ip = address,
                                   .host = mHost,
                                   .changeTimeUs = mv_steady_us(),
                                   .isCdn = address != kP2pAddress,
                                   .validitySeconds = mValiditySeconds,
                                   .speed = speed,
                                   .failed = failed});
}
