#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "media/libnetcache/tools/mv_clock.h"

// Stand in a list of addresses for the peer-assisted proxy and for the system's resolver.
constexpr char kP2pAddress[] = "127.0.0.1";
constexpr char kLocalDnsAddress[] = "localDnsIp";

// One address of a host, and how it has served since its history began.
struct IpContextEntry {
  std::string ip;
  int64_t ChangeTime = 0;  // mv_steady_us of the last success; 0 without history
  double Speed = 0;
  int32_t UseCount = 0;
  bool IsCDN = false;
  int32_t RetryTime = 0;  // failures
};

// What a loader has learned about an address.
struct MVIpRecord {
  std::string ip;
  std::string host;
  int64_t changeTimeUs = 0;  // mv_steady_us
  bool isCdn = false;
  int64_t validitySeconds = 1800;  // for all addresses from now on
  double speed = 0;
  bool useP2pDirectly = false;  // for all hosts from now on: begin with the proxy
  bool failed = false;
};

// The addresses of each host, in the order in which a loader should try them. Any thread.
class IMVIpAdaptive {
 public:
  enum Choice : int32_t { kOk, kNoAddress, kAllRetried };

  void updateIpListContext(const MVIpRecord& record);

  // Those that haven't failed too often, the best first. `hasUnused`: one has never served. For an
  // unknown host the answer is kOk, and the outputs stay as they are.
  Choice getIpListContext(std::vector<std::string>* ips, const std::string& host, bool* hasUnused,
                          int64_t nowUs = mv_steady_us());
  // Also appends the speeds of all of the host's addresses, those left out too.
  Choice getIpListContextWithSpeed(std::vector<std::string>* ips, std::vector<double>* speeds,
                                   const std::string& host, bool* hasUnused,
                                   int64_t nowUs = mv_steady_us());

  void clearIpListContext();

 private:
  using Entries = std::vector<IpContextEntry>;

  // These need mLock.
  Choice choose(Entries& entries, std::vector<std::string>* ips, bool* hasUnused, int64_t nowUs);
  void forgetOldHistory(Entries& entries, int64_t nowUs) const;

  std::mutex mLock;  // guards all others
  std::map<std::string, Entries> mIpContext;
  int64_t mValiditySeconds = 1800;
  bool mUseP2pDirectly = false;
};
