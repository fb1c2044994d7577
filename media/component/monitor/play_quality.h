#pragma once

#include <optional>

#include "media/component/hal/output_hal.h"
#include "media/component/monitor/monitor_settings.h"
#include "media/rezav/base/records.h"

enum MonitorEvent : int32_t {
  MONITOR_VIDEO_IMPAIRED = 1,
  MONITOR_BOTH_STOPPED = 2,
  MONITOR_VIDEO_STOPPED = 3,
  MONITOR_SNAPSHOT = 5,  // the answer of GetMonitorInfo
  MONITOR_AV_UNSYNC = 10,
  MONITOR_AUDIO_STOPPED = 40,
  MONITOR_AUDIO_IMPAIRED = 41,
};

// Who is to blame.
enum MonitorError : int32_t {
  MONITOR_ERROR_VIDEO_DECODE = 15555,
  MONITOR_ERROR_AUDIO_DECODE = 15556,
  MONITOR_ERROR_VIDEO_RENDER = 15557,
  MONITOR_ERROR_AUDIO_RENDER = 15558,
  MONITOR_ERROR_AV_UNSYNC = 15559,
};

struct DecoderCounts {
  int32_t output = 0;
  int32_t input = 0;
};

// The running totals of modules and outputs at one moment; nothing where one gave no answer.
struct PlayReadings {
  int32_t hardware = 0;  // the video decoder's DecodingKind, which reports carry as it is
  int32_t samplesPerFrame = 0;
  std::optional<DecoderCounts> videoDecoder{};
  std::optional<DecoderCounts> audioDecoder{};
  std::optional<HalParam> videoOutput{};
  std::optional<HalParam> audioOutput{};
  std::optional<int32_t> unsyncCount{};
};

// Judges a playback by one reading a second. Times are steady milliseconds. Not locked.
class PlayQuality {
 public:
  MonitorSettings& Settings() { return mSettings; }
  void SetAudioCodecInfo(const AudioCodecInfo& audio);
  void SetVideoCodecInfo(const VideoCodecInfo& video);

  void Start(int64_t now);
  void Pause(int64_t now);
  void Resume(int64_t now);

  // The report, when a bad period ends with this reading and one may be sent.
  std::optional<SMsg> Check(const PlayReadings& readings, int64_t now);
  void GetMonitorInfo(AMessage& info) const;

 private:
  static constexpr int64_t kNever = -1;

  // All but the first four and the last are the latest readings.
  struct Counters {
    Counters operator-(const Counters& earlier) const;

    int32_t videoDecodeDrop = 0;  // bad seconds, by who was to blame
    int32_t videoRenderDrop = 0;
    int32_t audioDecodeDrop = 0;
    int32_t audioRenderDrop = 0;
    DecoderCounts videoDecode{};
    DecoderCounts audioDecode{};
    int32_t videoRendered = 0;
    int64_t audioRendered = 0;  // samples
    int32_t unsyncEvents = 0;   // seconds out of step
  };
  // Per second.
  struct Rates {
    static Rates Of(const Counters& counted, int32_t seconds);

    float mAvgVDRate = 0;
    float mAvgVRRate = 0;
    float mAvgADRate = 0;
    float mAvgARRate = 0;
  };
  // Bad periods.
  struct Impairments {
    int32_t videoStuck = 0;
    int32_t audioStuck = 0;
    int32_t videoYesAudioNo = 0;
    int32_t videoNoAudioNo = 0;
    int32_t videoNoAudioYes = 0;
    int32_t avUnsync = 0;
    int32_t blackScreen = 0;  // no output detects these three
    int32_t greenScreen = 0;
    int32_t blurredScreen = 0;
  };
  struct Finding {
    MonitorEvent event;
    MonitorError error;
    int32_t dropFrames = 0;
    int32_t unsyncCount = 0;
  };

  void checkVideoDecoderFPS(const DecoderCounts& counts);
  void checkAudioDecoderFPS(const PlayReadings& readings);
  void checkAudioRenderFPS(const HalParam& output);
  void checkVideoRenderFPS(const HalParam& output);
  void checkAVSync(int32_t unsyncCount);
  void checkAverageRate();

  std::optional<Finding> analyzePlayInfo(int64_t now);
  std::optional<Finding> AnalyzeVideo(const Counters& period);
  std::optional<Finding> AnalyzeAudio(const Counters& period, bool bothStoppedCounted);
  std::optional<Finding> AnalyzeSync(const Counters& period);

  std::optional<SMsg> ReportEvent(const Finding& finding, int64_t now, bool forced = false);
  bool CanReport(int64_t now) const;
  void AddPlayback(AMessage& info) const;
  void AddTotals(AMessage& info) const;
  void AddRates(AMessage& info, const Rates& rates) const;

  MonitorSettings mSettings;
  bool mbHevc = false;
  int32_t mHardware = 0;
  int32_t mVideoFrameRate = 0;
  int32_t mAudioSrcSampleRate = 0;
  int32_t mAudioRenderRate = 0;  // samples that the output takes in a second
  int32_t mSamplesPerFrame = 0;
  int32_t mAudioFrameRate = 0;  // 0 until the decoder knows its frames

  int32_t mPlayTime = 0;  // readings so far
  Counters mCurrent;
  int32_t mVideoDecodeCount = 0;  // since the reading before
  int32_t mAudioDecodeCount = 0;
  int32_t mVideoRenderBase = 0;  // pictures that do not count
  int32_t mLastUnsyncCount = 0;
  float mAvgVideoRenderCost = 0;
  Rates mRates;

  int64_t mPeriodStart = 0;
  Counters mAtPeriodStart;
  Rates mPeriodRates;
  Impairments mImpairments;

  int32_t mReportIndex = 0;
  int64_t mFirstStartTime = kNever;
  int64_t mPauseTime = kNever;
  int64_t mResumeTime = kNever;
};
