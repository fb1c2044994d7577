/*
 * Keeps a history of successes and failures for each host's addresses and ranks them by it.
 * Loaders report through `updateIpListContext`, and the next query for that host drops outdated
 * history, sorts the stored list and offers what hasn't failed too often. One lock covers lists
 * and settings, and queries need it as much as reports, since they reorder and reset entries.
 */
#include "media/libnetcache/url/mv_ip_adaptive.h"

#include <algorithm>
#include <iterator>
#include <tuple>

#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr int32_t kMaxRetry = 3;

// Fewer failures win, then fewer uses, which spreads the load, then the higher speed; for that, a
// and b change sides in the last place. An address without failures but with five uses comes
// before an unused one that failed once.
bool IsBetter(const IpContextEntry& a, const IpContextEntry& b) {
  return std::tie(a.RetryTime, a.UseCount, b.Speed) < std::tie(b.RetryTime, b.UseCount, a.Speed);
}

// Appends the addresses to `ips`, and returns them as a text for the log.
std::string Offer(const std::vector<IpContextEntry>& entries, std::vector<std::string>* ips) {
  std::string text;
  for (const IpContextEntry& entry : entries) {
    ips->push_back(entry.ip);
    text += entry.ip + '(' + std::to_string(entry.RetryTime) + ");";
  }
  return text;
}
}  // namespace

void IMVIpAdaptive::updateIpListContext(const MVIpRecord& record) {
  CacheLog(LOG_INFO, "[IMVIpAdaptive] update iplist, error: %d.", record.failed);
  // A record without address or host changes nothing, not even the settings it carries for all
  // hosts.
  if (record.ip.empty() || record.host.empty()) return;

  const std::scoped_lock lock(mLock);
  mValiditySeconds = record.validitySeconds;
  mUseP2pDirectly = record.useP2pDirectly;
  Entries& entries = mIpContext[record.host];
  const auto entry = std::ranges::find(entries, record.ip, &IpContextEntry::ip);
  if (entry == entries.end()) {
    entries.push_back(
        {record.ip, record.changeTimeUs, record.speed, 0, record.isCdn, record.failed ? 1 : 0});
  } else if (record.failed) {
    // A failure leaves time and speed alone, so it doesn't prolong the life of the history.
    ++entry->RetryTime;
  } else {
    // A success doesn't take back earlier failures. Those go when the history expires or the whole
    // context is cleared.
    ++entry->UseCount;
    entry->IsCDN = record.isCdn;
    entry->ChangeTime = record.changeTimeUs;
    entry->Speed = record.speed;
  }
}

IMVIpAdaptive::Choice IMVIpAdaptive::getIpListContext(std::vector<std::string>* ips,
                                                      const std::string& host, bool* hasUnused,
                                                      int64_t nowUs) {
  std::vector<double> speeds;
  return getIpListContextWithSpeed(ips, &speeds, host, hasUnused, nowUs);
}

IMVIpAdaptive::Choice IMVIpAdaptive::getIpListContextWithSpeed(std::vector<std::string>* ips,
                                                               std::vector<double>* speeds,
                                                               const std::string& host,
                                                               bool* hasUnused, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  const auto known = mIpContext.find(host);
  if (known == mIpContext.end()) return kOk;
  const Choice choice = choose(known->second, ips, hasUnused, nowUs);
  // When `choose` has sorted the list, addresses left out for their failures stand last, so the
  // speeds appended here follow the order of `ips` from the front.
  if (choice == kOk)
    std::ranges::transform(known->second, std::back_inserter(*speeds), &IpContextEntry::Speed);
  return choice;
}

void IMVIpAdaptive::clearIpListContext() {
  const std::scoped_lock lock(mLock);
  mIpContext.clear();
}

IMVIpAdaptive::Choice IMVIpAdaptive::choose(Entries& entries, std::vector<std::string>* ips,
                                            bool* hasUnused, int64_t nowUs) {
  // Cleared before the early returns, so that `ips` is empty with kNoAddress and kAllRetried.
  ips->clear();
  if (entries.empty()) {
    CacheLog(LOG_INFO, "[IMVIpAdaptive]ipContext is empty");
    return kNoAddress;
  }
  // Must precede the choice: an address whose failures have expired can be offered again at once.
  forgetOldHistory(entries, nowUs);
  *hasUnused = false;

  Entries offered;
  const auto proxy = std::ranges::find(entries, kP2pAddress, &IpContextEntry::ip);
  if (mUseP2pDirectly && proxy != entries.end()) {
    // Starts at the proxy and wraps around: A, B, proxy, C becomes proxy, C, A, B. Failures play
    // no part on this path, and the stored order stays.
    std::ranges::rotate_copy(entries, proxy, std::back_inserter(offered));
    const std::string text = Offer(offered, ips);
    CacheLog(LOG_INFO, "[IMVIpAdaptive] useP2pDirectly, the ip result: %s", text.c_str());
    *hasUnused = true;
    return kOk;
  }

  // Sorts the stored list itself. Being stable, it keeps equals in the order of earlier calls.
  std::ranges::stable_sort(entries, IsBetter);
  // Two failures still allow an address; the third shuts it out until its history is forgotten.
  std::ranges::copy_if(entries, std::back_inserter(offered),
                       [](const IpContextEntry& entry) { return entry.RetryTime < kMaxRetry; });
  if (offered.empty()) {
    CacheLog(LOG_INFO, "[IMVIpAdaptive] ipContext is empty, all retried.");
    return kAllRetried;
  }
  const std::string text = Offer(offered, ips);
  CacheLog(LOG_INFO, "[IMVIpAdaptive] choose ip result: %s", text.c_str());
  *hasUnused = std::ranges::count(entries, 0, &IpContextEntry::UseCount) > 0;
  return kOk;
}

// Resets entries in place and removes none, so the host keeps its addresses.
void IMVIpAdaptive::forgetOldHistory(Entries& entries, int64_t nowUs) const {
  for (IpContextEntry& entry : entries) {
    // The division drops fractions: with 1800 s of validity, an age of 1799.9 s counts as 1799 and
    // is kept, while 1800 s is forgotten. Time 0 means no history and is passed over.
    if (entry.ChangeTime > 0 && (nowUs - entry.ChangeTime) / kUsPerSecond >= mValiditySeconds)
      entry = {.ip = entry.ip, .IsCDN = entry.IsCDN};
  }
}
