/*
 * Sends made-up tones through the component and checks the length, pitch and format of what comes
 * back, and how very short sound and invalid speeds are treated. Trigger sets the speed, Configure
 * announces the format, and Play sends two seconds of frames and gathers the left channel. Play
 * sends no closing empty frame, so sound still held by the filters is missing from its result.
 */
#include "media/component/speed/audio_speed_component.h"

#include <gtest/gtest.h>

#include "tests/made_up_media/made_up_media.h"

namespace {

class AudioSpeed : public testing::Test {
 protected:
  void Configure(const Tone& tone) {
    const ComponentConfigInfo info{
        .audio = {.channels = tone.channels, .sampleRate = tone.rate, .sampleFormat = tone.format}};
    ASSERT_EQ(component->Configure(&info), ME_OK);
  }

  // The left channel of what two seconds of the tone become. Frames have these lengths in turn.
  std::vector<int16_t> Play(const Tone& tone, const std::vector<int>& lengths = {1024}) {
    std::vector<int16_t> left;
    for (int done = 0, turn = 0; done < 2 * tone.rate; ++turn) {
      const int length = lengths[turn % lengths.size()];
      CGBuffer buffer = ToneBuffer(tone, done, length);
      done += length;
      // ME_FAILED does not end the test, because the filters may still be gathering sound and have
      // nothing to give for this frame.
      if (component->Process(buffer) != ME_OK) continue;
      const AVFrame& frame = *buffer.GetContent<AVFrame>();
      EXPECT_EQ(std::tuple(frame.sample_rate, frame.ch_layout.nb_channels, frame.format),
                std::tuple(44100, 2, AV_SAMPLE_FMT_S16));
      for (int i = 0; i < frame.nb_samples; ++i)
        left.push_back(reinterpret_cast<const int16_t*>(frame.data[0])[2 * i]);
    }
    return left;
  }

  const Owned<IComponent> component = CreateObject<CAudioSpeedComponent>(nullptr);
};

TEST_F(AudioSpeed, ChangesTheLengthAndKeepsThePitch) {
  const struct {
    double speed;
    Tone tone;
    std::vector<int> lengths;
  } cases[] = {{2.0, {.rate = 44100}, {1024}},
               {0.5, {.rate = 48000, .format = AV_SAMPLE_FMT_FLTP}, {1024}},
               {0.5, {.rate = 44100}, {128, 128, 128, 2048}},
               {1.0, {.rate = 8000, .channels = 1}, {160}},
               {1.5, {.rate = 48000, .channels = 6, .format = AV_SAMPLE_FMT_FLTP}, {1536}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.speed << " at " << c.tone.rate);
    ASSERT_EQ(component->Trigger(1, &c.speed), ME_OK);
    Configure(c.tone);
    const std::vector<int16_t> sound = Play(c.tone, c.lengths);
    // Output time multiplied by the speed gives back the two seconds played. At 2.0 about 44100
    // samples are expected, and 0.12 lets 2646 of them be missing.
    EXPECT_NEAR(sound.size() / 44100.0 * c.speed, 2.0, 0.12);
    EXPECT_NEAR(PitchOf(sound, 44100), c.tone.pitch, 10);
  }
}

TEST_F(AudioSpeed, KeepsASoundOfAMoment) {
  for (const double speed : {1.0, 2.0}) {
    ASSERT_EQ(component->Trigger(1, &speed), ME_OK);
    const Tone tone{.rate = 48000};
    Configure(tone);
    // At 48000 Hz, 480 samples last 10 ms, which is shorter than the window of atempo. The second
    // buffer has no samples and so marks the end.
    CGBuffer click = ToneBuffer(tone, 0, 480), rest = ToneBuffer(tone, 0, 0);
    component->Process(click);
    ASSERT_EQ(component->Process(rest), ME_OK);
    const AVFrame& frame = *rest.GetContent<AVFrame>();
    const std::span samples(reinterpret_cast<const int16_t*>(frame.data[0]), frame.nb_samples * 2);
    // At 44100 Hz 10 ms are 441 samples for each of two channels, so about 882 values at speed 1
    // and 441 at speed 2. More than 800 and 400 of them must not be silence.
    EXPECT_GT(std::ssize(samples) - std::ranges::count(samples, 0), 800 / speed);
  }
}

TEST_F(AudioSpeed, FollowsATrackOfAnotherFormat) {
  const Tone first{.rate = 44100, .channels = 1},
      second{.rate = 48000, .channels = 6, .pitch = 700};
  Configure(first);
  Play(first);
  // Configure is not called again, so the component has to notice the new format while the frames
  // arrive.
  EXPECT_NEAR(PitchOf(Play(second), 44100), 700, 10);
}

TEST_F(AudioSpeed, LeavesSoundAloneWhileNoValidSpeedIsAskedFor) {
  const Tone tone{.rate = 44100};
  Configure(tone);
  for (const double speed : {0.49, 2.01, std::nan("")})
    EXPECT_EQ(component->Trigger(1, &speed), ME_FAILED);
  CGBuffer buffer = ToneBuffer(tone, 0, 1024);
  EXPECT_EQ(component->Process(buffer), ME_FAILED);
  EXPECT_EQ(buffer.GetContent<AVFrame>()->nb_samples, 1024);
}

}  // namespace
