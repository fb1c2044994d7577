#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>

namespace MirvoPlayerNS {

// What the core players have reported during the viewing.
struct ReportMembers {
  int mCdnIpSliceIndex = -1;
  std::string mCdnIp;
  int mCurIndex = -1;  // the slice that is being downloaded, like the next two
  int mCurIsCdn = 0;   // 1 when it comes from a peer
  std::string mCdnUrlInfo;
  std::map<int, std::string> mVpmInfos;  // by player
  std::string mCurDisplayInfo;
  std::string mAbrSwitchInfo;
  std::string mLastStreamTypeCode;
  int mAbrStreamType = -1;
  int mErrorCount = 0;
  int mConnCount = 0;
  int mIpSwitchCount = 0;
  int mIpSwitchSuccessCount = 0;
  int mBufferAdaptChangeCount = 0;
  int mBadNetNoSpeedLimit = 0;
  int mHttpErrorDetail = 0;
  int mTaskChangeCount = 0;
  int mTaskChangeType = 0;
  int mBufferBeforeTaskChange = 0;
  int mSpeedBeforeTaskChange = 0;
};

struct PlayerMonitorInfo {
  enum Counter {
    kPlayTime,
    kUnsync,
    kVideoDecoderDrops,
    kVideoRenderDrops,
    kAudioDecoderDrops,
    kAudioRenderDrops,
    kAudioDecoderInput,
    kAudioDecoderOutput,
    kVideoDecoderInput,
    kVideoDecoderOutput,
    kVideoStuck,
    kAudioStuck,
    kVideoWithoutAudio,
    kNeither,
    kAudioWithoutVideo,
    kBlackScreen,
    kGreenScreen,
    kBlurredScreen,
    kCount
  };
  std::array<int32_t, kCount> counters{};
};

// Of the players that the movie has left behind.
struct CarriedTotals {
  int64_t downloaded = 0;
  int64_t consumed = 0;
  int64_t playDuration = 0;
  int64_t fromCdn = 0;
  int64_t fromPeers = 0;
  int64_t fromStorage = 0;
  PlayerMonitorInfo monitor;
};

// Where a player's download stood.
struct InstanceInfo {
  int32_t actionId = 0;
  int32_t urlType = 0;    // read as the phase in which it failed
  int32_t stageKind = 0;  // 1 preparing, 2 loading
  int32_t stageValue = -1;
  std::string context;
};

}  // namespace MirvoPlayerNS
