#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

// The network cache has a class of the same name.
namespace actions {

// What is known about one address of a host.
struct IpInfo {
  std::string ip{};
  int64_t changeTime = 0;  // microseconds of the wall clock; with 0 it never expires
  double speed = 0;
  int32_t useCount = 0;
  bool isCdn = false;
  int32_t retry = 0;  // its failures
  bool tag = false;
};

struct IpInfoUpdate {
  static constexpr int32_t kFailed = 1;

  std::string ip{};
  int64_t changeTime = 0;  // this and the speed: negative when not given
  double speed = 0;
  bool isCdn = false;
  int64_t resetInterval = 0;  // seconds; unchanged unless positive
  std::string host{};
  int32_t p2pMode = 0;
  int32_t error = 0;
  bool tag = false;
};

enum IpChoice : int32_t { IP_CHOSEN, IP_NONE_KNOWN, IP_ALL_RETRIED };

// The addresses of hosts, and the order in which to try them. Any thread may call.
class IMVIpAdaptive {
 public:
  using Addresses = std::vector<std::string>;

  virtual ~IMVIpAdaptive() = default;

  virtual void updateIpList(const IpInfoUpdate& update);
  // The best first, without those that failed too often. An unknown host is no failure: this one
  // leaves its outputs alone then,
  virtual IpChoice getIpList(Addresses* ips, const std::string& host, bool* flag);
  // and this one empties the lists. It adds the speeds of all the host's addresses, best first.
  virtual IpChoice getIpListContext(Addresses* ips, std::vector<double>* speeds,
                                    const std::string& host, bool* flag);
  virtual void clearIpList();
  virtual bool isUseP2pDirectly() const { return mbUseP2pDirectly; }
  // Whether the last choice saw more failures than the one before it.
  virtual bool checkIpListRetriesChanged() const;
  // Learns the host's addresses from the URL, or else from the application's resolver, which may
  // block. Returns the answer as it came. For a proxy URL `proxyIps` gets them joined by "_".
  virtual std::string getHttpdns(const std::string& url, const std::string& host,
                                 std::string* proxyIps, bool isP2pUrl);

 private:
  using Entries = std::vector<IpInfo>;

  static constexpr int64_t kDefaultResetInterval = 1800;

  // These are called with the lock held.
  IpChoice chooseIp(Entries& entries, Addresses* ips, bool* flag);
  IpChoice chooseOrForget(Entries& entries, Addresses* ips, bool* flag);
  void expire(Entries& entries) const;

  std::atomic<bool> mbUseP2pDirectly{true};

  mutable std::mutex mLock;  // guards the rest
  std::map<std::string, Entries> mHosts;
  int64_t mResetInterval = kDefaultResetInterval;
  int32_t mP2pMode = 0;
  int32_t mTotalRetries = 0;
  int32_t mPreviousTotalRetries = 0;
};

}  // namespace actions
