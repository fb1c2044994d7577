#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace MirvoPlayerNS {

// From the configuration store. A key without a value leaves its member alone.
struct RemoteSettings {
  // Seconds of each attempt.
  std::vector<int> mKServerTimeouts;
  std::vector<int> mCdnConnectTimeouts;
  std::vector<int> mCdnReadTimeouts;
  std::vector<int> mAdConnectTimeouts;
  std::vector<int> mAdReadTimeouts;

  int mHalBufferMaxSize = -1;
  std::string mMaxBufferDurations;  // seconds by quality
  int mMaxBufferDuration = 360;     // of the quality that was chosen last
  int mForcePlayBufferTime = 10;
  int mMemFreeRate = 40;
  int mMinBufferTimeHigh = 10;
  int mSpeedRatioToAdjustHigh = 100;
  int mMaxStealTime = -1;
  int mLoadingOptimizeMode = -1;
  int mSeekBufferTime = 3000;  // ms, like the next two
  int mBufferChangeIpDuration = -1;
  int mBufferChangeIpDurationThreshold = -1;
  double mBufferSpeedToBitrateRatio = 2.0;
  int64_t mSwitchBufferTime = 15000;  // ms
  int64_t mPauseBufferTime = 20000;   // ms
  int mFeedBufferTime = 3;

  int mEnableSwitchIpFlag = 1;
  int mSwitchCdnToP2pDuration = 30000;
  int mEnableSwitchIpBufferLow = 1;
  int mRemoteNetcacheHls = 1;
  int mEnableNetcacheHls = 1;  // the one before, unless the source asks for no cache
  int mEnableKeepAlive = 1;
  int mMidAdSpeedLimit = 1048576;  // bytes per second

  // The client turns it on, for every film: native_listener.cpp answers where the service names no
  // value.
  int mEnableAccurateSeek = 0;
  int mEnableAccurateSeekDuration = 300;  // seconds of film up to which it holds
  int mSeekCompleteCheckInterval = 300;   // ms
  int mEnableSeekCache = 1;
  int mSeekMode = 1;
  int mEnableCalcSeekBuffer = 1;
  int mLocalStreamSeekBuffer = 0;

  int mDisableDecoderDropFrame = 0;
  int mDecoderDropFrameInterval = -1;
  int mHlsBufferTime = 0;
  int mHlsForceUpdateTime = 0;
  int mEnableStartIndexControl = 1;
  int mHlsMaxReloadTimes = 50;
  int mLiveSourceSelectType = 0;

  int mSourceAdaptiveMode = 1;
  int mRenderVersion = 2;
  int mEnableUploadM3U8ParamNormal = 1;
  int mSubtitleEnableHttpDns = 1;
  bool mEnableIOSReleaseLock = true;
};

// From the parameters of the data sources; they hold until another source names them.
struct SourceSettings {
  int mWifi = 0;
  int mArchaicDevice = -1;
  int mAdPositionUpdateInterval = 100'000;        // µs
  std::array<int, 8> mPlayingBufferTimes = {12};  // by hdToBufferIndex
  bool mAdaptiveCorvixSampled = false;
  int mCachedCount = 5;
  std::string mCachedDataBytes;
  bool mEnableReportBufferState = true;
  bool mEnableGetSeiInfo = false;
  int mGetSeiIntervalMs = -1;
  bool mAudioMute = false;
  int mFmp4InHls = 0;
  int mUpsNetCost = -1;
};

// From either, for one viewing.
struct ViewingSettings {
  bool mConfigsLoaded = false;
  int mIsLocalSource = 0;
  int mSourceCodecType = 0;               // 1 H.264, 2 H.265
  int mSpeedSampleInterval = 10'000'000;  // µs
  int mPcdnHeartbeatInterval = 1000;      // ms
  int mPositionUpdateInterval = 500'000;  // µs
  int mStreamTypeCodeEnabled = 0;
  int mBufferTimeBeforePlay = 12;
  int mBufferTimePlaying = 12;
  int mLiveDelayMaxValue = -1;
  int mEnableCachedDurationUpdate = 0;
  int mUpsStartGear = -1;
  int mDolbyDapOnOff = -1;
  int mDolbyEndpoint = -1;
  int mDolbyDialogEnhancer = -1;
  int mVideoType = 0;  // VideoType
  int mVisionIndex = 0;
};

enum VideoType : int { kVideoInteractive = 1, kVideoMultiView = 2 };

struct SessionSettings : RemoteSettings, SourceSettings, ViewingSettings {
  void resetViewing() { static_cast<ViewingSettings&>(*this) = {}; }
};

// What the speed control of the movie was set to; buffers in seconds.
struct SpeedControl {
  bool mSpeedControlEnabled = false;
  int mbEnableAASC = 0;  // its mode
  std::string mSpeedControlSession;
  int mInitTargetBuffer = 0;
  int mMaxTargetBuffer = 0;
  int mCurTargetBuffer = 0;
  int mCurTaskNum = 1;
  std::string mTaskCfgSession;
};

}  // namespace MirvoPlayerNS
