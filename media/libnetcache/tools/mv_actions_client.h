#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// How a transfer from one address of a host went.
struct MVIpReport {
  std::string ip;
  std::string host;
  int32_t validitySeconds = 1800;  // how long the strategy shall remember it
  double speed = 0;                // bytes per second
  int64_t sessionId = 0;           // 0 when the transfer ends
  bool started = false;            // it begins, rather than ends
  bool failed = false;
};

// What a loader asks of the action controllers of its player, which live above the cache
// (CManagerActionsClient). Any thread. While it isn't attached, it answers with empty texts and
// leaves its outputs alone.
class IMVActionsClient {
 public:
  virtual ~IMVActionsClient() = default;

  virtual void Attach(int32_t instanceId) = 0;
  // Waits for a call that is under way.
  virtual void Detach() = 0;

  // Makes the player's strategy forget its addresses.
  virtual void NotifyIpStrategy() = 0;
  virtual void UpdateIpStrategy(const MVIpReport& report) = 0;
  // The HTTP-DNS answer for the URL. For a proxy URL, `proxyIps` gets the addresses to hand to it.
  virtual std::string GetIpStrategyList(const std::string& url, const std::string& host,
                                        std::string* proxyIps, bool isProxyUrl) = 0;
  // `count` addresses at most, the best first, and the time that `sliceSize` bytes may take.
  virtual int32_t GetIpList(const std::string& host, int32_t count, int32_t sliceSize,
                            std::vector<std::string>* ips, int32_t* timeout) = 0;
  // May raise `connections`, which the caller sets to 1.
  virtual void GetMultiDownloadInfo(const std::string& host, int32_t sliceSize,
                                    int32_t* connections) = 0;
  // What a transfer has brought since the last call, and how long that took.
  virtual void AddMultiDownloadBytes(int32_t bytes, int32_t milliseconds) = 0;
  // The value of the request header that tells the server about the network.
  virtual std::string GetNetInfo() = 0;
};

// The client of a cache that runs without a player: it knows nothing. A stand-in for tests and
// tools overrides what it wants to answer.
class MVEmptyActionsClient : public IMVActionsClient {
 public:
  void Attach(int32_t) override {}
  void Detach() override {}
  void NotifyIpStrategy() override {}
  void UpdateIpStrategy(const MVIpReport&) override {}
  std::string GetIpStrategyList(const std::string&, const std::string&, std::string*,
                                bool) override {
    return {};
  }
  int32_t GetIpList(const std::string&, int32_t, int32_t, std::vector<std::string>*,
                    int32_t*) override {
    return 0;
  }
  void GetMultiDownloadInfo(const std::string&, int32_t, int32_t*) override {}
  void AddMultiDownloadBytes(int32_t, int32_t) override {}
  std::string GetNetInfo() override { return {}; }
};

using MVActionsClientMaker = std::unique_ptr<IMVActionsClient> (*)();

// For the loaders made from now on. Null brings back the empty client.
void mv_set_actions_client_maker(MVActionsClientMaker maker);
// Never null; not yet attached.
std::unique_ptr<IMVActionsClient> mv_make_actions_client();
