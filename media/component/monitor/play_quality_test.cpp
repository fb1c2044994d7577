/*
 * Feeds made-up running totals to PlayQuality, one reading per simulated second, and checks the
 * reports and the snapshot that come out. A Pace says what a second adds; Watch keeps the clock
 * and the totals across calls of Play, so a test is a sequence of good and bad stretches. No real
 * time has to pass.
 */
#include "media/component/monitor/play_quality.h"

#include <gtest/gtest.h>

#include <vector>

#include "media/rezav/config/buffer_tuning.h"

namespace {

// What gets done in a second.
struct Pace {
  int32_t decoded = 25;
  int32_t shown = 25;
  // 43 frames of 1024 samples are 44032, close to the 44100 samples that the output takes in a
  // second.
  int32_t soundFrames = 43;
  int32_t samples = 44100;
  int32_t unsync = 0;
};
constexpr Pace kFrozenPicture{.shown = 0};

int32_t Item(const AMessage& message, const std::string& name) {
  // Stays -1 when the item is missing, which then fails against the values expected here.
  int32_t value = -1;
  message.findInt32("player_monitor_msg_" + name, &value);
  return value;
}

class Watch {
 public:
  explicit Watch(ZudRational frameRate = {25, 1}, const PlayerMonitorConfig& given = {}) {
    quality.Settings().Apply(given);
    quality.SetAudioCodecInfo({.sampleRate = 44100});
    quality.SetVideoCodecInfo({.frameRate = frameRate});
    quality.Start(now);
  }

  // The reports of that time.
  std::vector<AMessage> Play(int seconds, const Pace& pace = {}) {
    std::vector<AMessage> reports;
    for (int second = 0; second < seconds; ++second) {
      mReadings.videoDecoder->output += pace.decoded;
      mReadings.videoOutput->renderedFrames += pace.shown;
      mReadings.audioDecoder->output += pace.soundFrames;
      mReadings.audioOutput->renderedSamples += pace.samples;
      *mReadings.unsyncCount += pace.unsync;
      // The clock moves before the check, so the fifth reading after a start falls at 5000 ms and
      // closes the first period.
      if (const auto report = quality.Check(mReadings, now += 1000))
        reports.push_back(report->param);
    }
    return reports;
  }
  AMessage Info() const {
    AMessage info;
    quality.GetMonitorInfo(info);
    return info;
  }

  PlayQuality quality;
  int64_t now = 0;

 private:
  PlayReadings mReadings{false, 1024, DecoderCounts{}, DecoderCounts{}, HalParam{}, HalParam{}, 0};
};

TEST(PlayQuality, ReportsABadPeriodOnceWithWhatWentWrongAndWhoIsToBlame) {
  const struct {
    Pace pace;
    int32_t event, error, drops;
    const char* total;
  } cases[] = {
      {{.shown = 8}, 1, 15557, 85, "total_video_stuck"},
      {{.decoded = 8, .shown = 8}, 1, 15555, 85, "total_video_stuck"},
      {kFrozenPicture, 3, 15557, 125, "total_videon_audioy"},
      {{0, 0, 0, 0}, 2, 15555, 125, "total_videon_audion"},
      {{.samples = 0}, 40, 15558, 220500, "total_videoy_audion"},
      {{.soundFrames = 20, .samples = 20000}, 41, 15556, 120500, "total_audio_stuck"},
      {{.unsync = 5}, 10, 15559, 0, "current_unsync_count"},
      {{.shown = 8, .samples = 0, .unsync = 5}, 1, 15557, 85, "total_videoy_audion"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Watch watch;
    EXPECT_TRUE(watch.Play(10).empty());
    // Five seconds make one period: 8 pictures shown a second are 40 of 125, hence the 85 drops of
    // the first case.
    const std::vector<AMessage> reports = watch.Play(5, c.pace);
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_EQ(Item(reports[0], "event_type"), c.event);
    EXPECT_EQ(Item(reports[0], "error_code"), c.error);
    EXPECT_EQ(Item(reports[0], "current_drop_frames"), c.drops);
    EXPECT_EQ(Item(watch.Info(), c.total), 1);
    EXPECT_TRUE(watch.Play(10).empty());
  }
}

TEST(PlayQuality, KeepsQuietAfterAStartOrResumeAndBeyondItsLimit) {
  Watch watch({25, 1}, {.maxReportCount = 4});
  // This period ends too soon after the start to be sent, but it uses up index 1.
  EXPECT_TRUE(watch.Play(5, kFrozenPicture).empty());
  EXPECT_EQ(watch.Play(5, kFrozenPicture).size(), 1u);

  watch.quality.Pause(watch.now);
  watch.quality.Resume(watch.now += 60000);
  EXPECT_TRUE(watch.Play(5, kFrozenPicture).empty());
  // Ten more bad periods: the first sends index 4, and from index 5 on the limit of 4 holds the
  // rest back.
  const std::vector<AMessage> reports = watch.Play(50, kFrozenPicture);
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(Item(reports[0], "report_index"), 4);
}

TEST(PlayQuality, ExpectsNoMorePicturesThanTheFilmHas) {
  const struct {
    ZudRational rate;
    int32_t shown;
    size_t reports;
  } cases[] = {{{24, 1}, 10, 1}, {{12, 1}, 10, 0}, {{12, 1}, 9, 1}, {{25, 0}, 0, 0}};
  for (const auto& c : cases) {
    Watch watch(c.rate);
    // Two periods end in these ten seconds and the first falls in the quiet time after the start,
    // so one report is the most there can be.
    EXPECT_EQ(watch.Play(10, {.decoded = c.shown, .shown = c.shown}).size(), c.reports)
        << &c - cases;
  }
}

TEST(PlayQuality, LeavesPicturesBeforeTheFirstSecondOutOfTheAverage) {
  Watch watch;
  watch.Play(1, {.shown = 40});
  watch.Play(3);
  float rate = 0;
  watch.Info().findFloat("player_monitor_msg_avg_video_render_rate", &rate);
  // Counting the first second would give 28.75, from 115 pictures in 4 seconds.
  EXPECT_EQ(rate, 25);
}

}  // namespace
