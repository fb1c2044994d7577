#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "media/libnetcache/tools/mv_cache_config.h"
#include "media/libnetcache/url/mv_ip_adaptive.h"

// The ways to the host of a URL, and whose turn it is: the peer-assisted proxy, the addresses from
// HTTP-DNS, and at last the system's resolver. One thread.
class AddressRotation {
 public:
  // `config` outlives it.
  explicit AddressRotation(const MVCacheConfig& config);

  // Looks the URL's host up, which may take a while. False when it is the host of last time.
  bool takeHostOf(const std::string& url);
  // Gets the list in the order of the present turn.
  void refresh();
  // After a failure. True when the player should hear of it.
  bool advance();
  // It couldn't be reached, while another one could: the others come first from now on.
  void putBack(const std::string& address) { record(address, true); }
  // From the next `refresh` on, the best one has its turn again.
  void startOver() { mCurrentIpIndex = -1; }
  // The player isn't content with this address. The one to use in its place, if there is any.
  std::optional<std::string> replace(const std::string& address, double speed);

  const std::string& host() const { return mHost; }
  const std::string& httpDnsResult() const { return mHttpDnsResult; }
  // What the proxy is told.
  const std::string& joinedAddresses() const { return mJoinedAddresses; }
  bool useLocalDns() const { return mUseLocalDns; }
  // Empty without any.
  std::string first() const { return mIpList.empty() ? "" : mIpList.front(); }
  // For the download handle.
  std::vector<std::string> serverAddresses() const;

 private:
  void lookUp(const std::string& cdnUrl);
  void record(const std::string& address, bool failed = false, double speed = 0);

  const MVCacheConfig& mConfig;
  const int64_t mValiditySeconds;
  IMVIpAdaptive mIpAdaptive;
  std::string mHost;
  std::string mHttpDnsResult;
  std::string mJoinedAddresses;
  std::vector<std::string> mIpList;  // the one whose turn it is comes first
  int32_t mCurrentIpIndex = -1;      // of the last one that has failed
  bool mUseLocalDns = false;
};
