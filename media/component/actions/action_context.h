#pragma once

// What the action controllers know about one player. Times and durations are milliseconds. Each
// part has a lock of its own, under which nobody calls out.

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "media/component/actions/play_info.h"
#include "media/rezav/config/app_reporter.h"

enum SwitchIpSourceType : int32_t {
  SWITCH_IP_SOURCE_UNKNOWN = 0,
  SWITCH_IP_SOURCE_FILM = 1,
  SWITCH_IP_SOURCE_FEED = 2,
  SWITCH_IP_SOURCE_LIVE1 = 10,
  SWITCH_IP_SOURCE_LIVE2 = 11,
};

struct SwitchIpPart {
  static constexpr int32_t kDefaultLowBuffer = 20000;

  std::mutex lock;
  int32_t packetBufferNeedChangeIPDurations = kDefaultLowBuffer;  // no switch with more buffered
  double speedToBitrateRatio = 2.0;                               // nor with a faster download
  int32_t changeIPDurationThreshold = 10000;                      // between two checks
  int32_t mSwitchIPDurationCdnToP2p = 30000;                      // a healthy buffer
  int32_t mEnableSwitchIp = 1;
  int32_t mEnableSwitchIpBufferLow = 1;
  int32_t mSourceType = SWITCH_IP_SOURCE_UNKNOWN;

  int32_t bufferWater = 0;  // of the last report
  bool switched = false;
  std::optional<int64_t> healthySince;
  bool waitingForFirstFrame = true;
  int64_t lastCheckTime = 0;
};

// Any other kind is the loading at the start or after a seek.
constexpr int32_t kLoadingKindStall = 0;

struct LoadingRecord {
  int32_t kind = kLoadingKindStall;
  int64_t startTime = 0;
  int64_t endTime = 0;
};

struct LoadingPart {
  static constexpr int32_t kDefaultDecrease = 1000;
  static constexpr int32_t kDefaultInterval = 300000;

  std::mutex lock;

  // Stage 1 asks for less and less while one loading lasts.
  int32_t s1WaitTimeoutInit = 20000;
  int32_t s1WaitTimeoutInc = 10000;
  int32_t s1BufferTimeInit = 8000;
  int32_t s1BufferTimeDec = 2000;
  int32_t s1BufferTimeMin = 3000;
  int64_t mS1BufferTimeChange = 20000;  // the loading's duration at the next step
  int32_t curBuffer = 8000;

  // Stage 2 raises the target after each stall and lowers it for the time played without one.
  int32_t s2Enable = 0;
  int32_t s2BufferTimeMax = 12000;
  int32_t s2BufferTimeMin = 5000;
  int32_t s2BufferTimeInc = 2000;
  std::vector<int32_t> mS2BufferTimeDec{kDefaultDecrease};  // the lists are never empty
  std::vector<int32_t> mS2DecTimeInterval{kDefaultInterval};
  int32_t s2EnableFirst = 0;
  int32_t s2FirstBufferTimeMin = 5000;
  std::vector<int32_t> mS2FirstBufferTimeDec{kDefaultDecrease};
  std::vector<int32_t> s2FirstDecTimeInterval{kDefaultInterval};
  int32_t bufferHigh = 10000;

  // Stage 3, the fuse, asks for next to nothing once a loading has lasted very long.
  int32_t s3EnableFuse = 0;
  int32_t s3FuseWaitTimeOut = 80000;
  int32_t s3FuseBufferTime = 500;

  std::optional<LoadingRecord> current;
  std::vector<LoadingRecord> history;  // in the order in which they ended
};

struct NetInfoPart {
  std::mutex lock;
  int32_t enableCtlSpeed = 0;
  int32_t ctlSpeedCount = 3;         // so many stalls end the speed limit,
  int32_t ctlSpeedDuration = 60000;  // and so does one that lasts so long

  bool limiting = true;
  int32_t mLastLoadCount = 0;  // these three: when limiting was last stopped
  int32_t mLastLoadDurCount = 0;
  int64_t stopTime = 0;

  PlayInfo info;  // the last report, without its limiter
};

enum DownloadMode : int32_t {
  ONE_TASK_ONE_CONN_MODE = 3,
  MULTI_TASK_ONE_CONN_MODE = 4,
  ONE_TASK_MULTI_CONN_MODE = 5,
};

struct MultiDownloadPart {
  std::mutex lock;
  int32_t forceMultiTask = 0;
  int32_t forceMultiConnection = 0;
  int32_t lowThreshold = 20000;
  int32_t normalThreshold = 30000;
  int32_t highThreshold = 80000;
  int32_t bitrateRatio = 1;
  int32_t detectSeconds = 10;
  int32_t taskNumber = 1;
  int32_t connectionCount = 1;
  int32_t connectionThresholdKB = 10000;
  int32_t stableSeconds = 60;
  AppReporter reporter;

  // The window under way. There is none before Attach and after Detach.
  std::optional<std::vector<int32_t>> mBufferSampler;
  int64_t bytes = 0;
  int64_t downloadTime = 0;

  DownloadMode mode = ONE_TASK_ONE_CONN_MODE;
  bool reportPending = false;        // the window after a switch tells how it went
  int32_t referenceBufferWater = 0;  // these two: at the last forced switch
  int32_t referenceSpeed = 0;
};

struct IpTablePart {
  std::atomic<bool> replaced{true};  // what the strategy said with its last list
};

enum ActionContextState : int32_t { CONTEXT_ATTACHED = 1, CONTEXT_DETACHED = 2 };

struct ActionContext {
  explicit ActionContext(int32_t playerId) : id(playerId) {}

  const int32_t id;
  std::atomic<int32_t> state{CONTEXT_ATTACHED};
  std::atomic<int64_t> mFirstFrameTime{0};  // 0 until there was one
  std::unique_ptr<SwitchIpPart> switchIp = std::make_unique<SwitchIpPart>();
  std::unique_ptr<LoadingPart> loading = std::make_unique<LoadingPart>();
  std::unique_ptr<NetInfoPart> netInfo = std::make_unique<NetInfoPart>();
  std::unique_ptr<MultiDownloadPart> multiDownload = std::make_unique<MultiDownloadPart>();
  std::unique_ptr<IpTablePart> ipTable = std::make_unique<IpTablePart>();
};
