#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/xo/runtime/module.h"

namespace mxget {

/// The settings that only the command line changes, before the other modules start.
struct program_options {
  int continueDownloads = 1;  // a task takes over the segment files that it finds
  int logLevel = 0x6E;        // Log_Priority bits
  int logSinks = 0x81;        // Log_Manager::Destination bits
  std::string logFile = "mxget_pbl";
  int debug = 0;  // opens the UDP and HTTP command channels
  int idle = 0;   // the daemon stays when it has no tasks
  int bufferSize = 0x40000;
  uint16_t commandPort = 27376;  // the first that the channels try
  int consoleWindow = 0;
  std::string inputFile;

  // Accepted and stored, without effect.
  int background = 0;
  int noClobber = 0;
  int accelerator = 1;
  std::string bindAddress = "0.0.0.0";
  int tries = 20;
  int networkTimeout = 0;
  int resolverTimeout = 0;
  int connectTimeout = 0;
  int readTimeout = 900;
  int retryWait = 2;
  int redirectLimit = 20;
  int rateLimit = 0;
  std::string userAgent = "dp";
};

/// The daemon's settings. Whoever needs one reads it here, from the one instance of the process.
/// Any thread may use the two limits and the hosts.
class config : public xo::common::Module, public program_options {
 public:
  static constexpr bool kOutlivesExit = true;  // nobody waits for the play-info workers

  config() { reset(); }
  /// Back to the defaults.
  void reset();

  using Module::init;
  virtual int init(std::vector<std::string>& options);
  int start() override;
  int stop(int flags) override;
  int fini() override;

  /// The play-info host to ask next, with or without a scheme. None when the list is empty, as it
  /// is while the service's address isn't set.
  std::optional<std::string> play_info_host() const;
  /// Moves the first host to the end. False when there is none.
  bool rotate_play_info_hosts();
  void play_info_hosts(std::vector<std::string> hosts);

  std::atomic<int> maxConcurrentTasks;
  std::atomic<int> maxConcurrentSegments;  // of each task

 private:
  mutable std::mutex mHostsLock;
  std::vector<std::string> mPlayInfoHosts;
};

}  // namespace mxget
