/*
 * Feeds generated tones to an audio output and checks what comes of them, either in the WAV file
 * that takes the sound or in the state that the output reports. Chunk makes the buffers, Feed
 * offers them until they are taken, and Play sends muted chunks after a track to push its tone
 * through. Heard stops the output and finishes the file before reading it, so it has to come
 * before Silences, which reads the same file. Tests that need exact counts pause the output first,
 * so that nothing drains meanwhile.
 */
#include "media/component/hal/audio_out_hal.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <future>
#include <numbers>

#include "common/osal/whole_file.h"
#include "media/platform/sound_file.h"
#include "media/rezav/config/config.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

constexpr int kSamplesPerFrame = 1024;

// A tone around half of full scale, so that it differs from the silence that a busy machine may put
// between its chunks.
struct Track {
  int rate = 48000;
  int channels = 2;
  AVSampleFormat format = AV_SAMPLE_FMT_S16;  // or FLTP
  double pitch = 1000;
  int samples = kSamplesPerFrame;
};

// The index tells where the chunk lies in its track, so that the tone goes on without a jump:
// chunk 1 of 1024 samples starts at sample 1024. Values lie between 0.25 and 0.75, which is 8192
// to 24576 in 16 bits.
CGBuffer Chunk(const Track& track, int index) {
  const sp<AVFrame> frame = NewFrame();
  frame->sample_rate = track.rate;
  frame->format = track.format;
  frame->nb_samples = track.samples;
  av_channel_layout_default(&frame->ch_layout, track.channels);
  av_frame_get_buffer(frame.get(), 0);
  for (int i = 0; i < track.samples; ++i) {
    const double time = static_cast<double>(index * track.samples + i) / track.rate;
    const double value = 0.5 + 0.25 * sin(2 * std::numbers::pi * track.pitch * time);
    for (int channel = 0; channel < track.channels; ++channel) {
      // FLTP has a plane for each channel; S16 interleaves them in the first plane, where sample 3
      // of channel 1 in stereo is at index 7.
      if (track.format == AV_SAMPLE_FMT_FLTP)
        reinterpret_cast<float*>(frame->data[channel])[i] = value;
      else
        reinterpret_cast<int16_t*>(frame->data[0])[i * track.channels + channel] = value * 32768;
    }
  }
  CGBuffer buffer;
  buffer.SetBufferType(ETYPE_BUFFER_DATA);
  buffer.SetContent(frame);
  return buffer;
}

// The left channel without silence.
struct Sound {
  // Counts how often the tone rises through its middle in a tenth of a second: 100 rises make 1000
  // Hz, in steps of 10. At least rate / 10 samples must follow the given position.
  double Pitch(size_t from) const {
    const size_t length = rate / 10;
    const auto part = std::span(left).subspan(from, length);
    const auto [low, high] = std::ranges::minmax(part);
    // The tone lies wholly above zero, so the crossing is sought halfway between its extremes.
    const int middle = (low + high) / 2;
    int rises = 0;
    for (size_t i = 1; i < length; ++i) rises += part[i - 1] < middle && part[i] >= middle;
    return rises * 10.0;
  }

  uint32_t rate = 0;
  std::vector<int16_t> left;
};

class AudioOut : public testing::Test {
 protected:
  void Open() { ASSERT_EQ(hal->OpenDevice(&description), ME_OK); }

  void Feed(const Track& track, int chunks) {
    for (int i = 0; i < chunks; ++i) {
      CGBuffer chunk = Chunk(track, i);
      int32_t result = ME_MORE;
      while (result == ME_MORE) result = hal->OutputBuffer(chunk);
      ASSERT_EQ(result, ME_OK);
    }
  }

  // A quarter of a second of the track, all of which has been played on return: silence that
  // follows it has taken its place in all buffers.
  void Play(Track track) {
    // At 48000 Hz and 1024 samples these are 12000 / 1024 + 1 = 12 chunks, or 12288 samples.
    Feed(track, track.rate / 4 / track.samples + 1);
    hal->SetMuted(true);
    // One more than the ten chunks that the output holds, so the last chunk with a tone has left
    // the queue.
    Feed(track, 11);
    hal->SetMuted(false);
  }

  Sound Heard() {
    hal->Stop();
    EXPECT_TRUE(file->Finish());
    const std::string wav = *ReadWholeFile(folder / "sound.wav");
    Sound sound;
    // A plain WAV header has the sample rate at byte 24, and the samples begin at byte 44.
    memcpy(&sound.rate, &wav[24], sizeof(sound.rate));
    for (size_t at = 44; at < wav.size(); at += kStereoFrameBytes) {
      int16_t sample = 0;
      memcpy(&sample, &wav[at], sizeof(sample));
      // Even at half volume the tone stays near 4096 or above, far from this limit.
      if (sample > 1000) sound.left.push_back(sample);
    }
    return sound;
  }

  // Of at least so many frames, between the first sound and the last.
  int Silences(int frames) const {
    const std::string wav = *ReadWholeFile(folder / "sound.wav");
    int count = 0, run = 0;
    bool begun = false;
    for (size_t at = 44; at < wav.size(); at += kStereoFrameBytes) {
      if (wav[at] || wav[at + 1]) {
        // A run counts only when sound follows it, which leaves out the silence at both ends of
        // the file.
        count += begun && run >= frames;
        begun = true;
        run = 0;
      } else {
        ++run;
      }
    }
    return count;
  }

  // The order matters: each member is built from those above it, and on destruction the output
  // goes first and the folder last.
  const support::TempFolder folder;
  const sp<SoundFile> file = SoundFile::Create(folder / "sound.wav");
  const WithoutSoundCard withoutCard{file};
  const AudioCodecInfo description{};
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  const Owned<IAudioOutputHAL> hal = AudioOutHalOSAL_Create(config.get());
};

TEST_F(AudioOut, KeepsThePitchOfEachTrackWhateverItsRateAndFormat) {
  const Track tracks[] = {{48000, 2, AV_SAMPLE_FMT_S16, 1000},
                          {44100, 1, AV_SAMPLE_FMT_S16, 2000},
                          {48000, 6, AV_SAMPLE_FMT_FLTP, 1500, 1536},
                          {8000, 2, AV_SAMPLE_FMT_FLTP, 500, 160}};
  hal->SetVolume(1);
  Open();
  for (const Track& track : tracks) Play(track);
  const Sound sound = Heard();
  ASSERT_EQ(sound.rate, 48000u);
  ASSERT_GT(sound.left.size(), 48000u);
  // Each track gives about 12288 samples at 48000 Hz; the second, 11 chunks at 44100 Hz, gives
  // about 12260. Starting 3000 samples in keeps the 4800 that Pitch reads inside one track in
  // spite of such differences.
  for (size_t i = 0; i < std::size(tracks); ++i)
    EXPECT_NEAR(sound.Pitch(i * 12288 + 3000), tracks[i].pitch, 30) << "track " << i;
}

TEST_F(AudioOut, PlaysEverySampleAtTheVolumeSetBeforeItOpened) {
  hal->SetVolume(0.5);
  // Until the device is open the volume reads as -1, though the value set is kept for later.
  EXPECT_EQ(hal->GetVolume(), -1);
  Open();
  Play({});
  EXPECT_EQ(hal->GetVolume(), 0.5);
  const Sound sound = Heard();
  EXPECT_EQ(sound.left.size(), 12u * kSamplesPerFrame);
  // The peak of 0.75 is 24576 in 16 bits, and half of that is 12288.
  EXPECT_NEAR(std::ranges::max(sound.left), 0.75 * 32768 / 2, 2);
}

TEST_F(AudioOut, HoldsTenChunksAndFlushesFive) {
  Open();
  hal->Pause();
  Feed({}, 10);
  CGBuffer next = Chunk({}, 10);
  EXPECT_EQ(hal->OutputBuffer(next), ME_MORE);
  // A chunk of 1024 samples lasts 21.3 ms and counts as 21 here, so ten make 210 and the five left
  // by the flush make 105.
  EXPECT_EQ(hal->GetLatency(), 210);
  EXPECT_NEAR(hal->GetTimeToEnd(), 10 * 1000 * kSamplesPerFrame / 48000, 30);
  HalParam param;
  EXPECT_EQ(hal->GetHalParam(HAL_PARAM_AUDIO_RENDER, &param), ME_OK);
  EXPECT_EQ(param.renderedSamples, 5 * kSamplesPerFrame);
  hal->Flush();
  EXPECT_EQ(hal->GetLatency(), 105);
  EXPECT_EQ(hal->OutputBuffer(next), ME_OK);
}

// Or a change of speed would be heard ten frames later.
TEST_F(AudioOut, TakesLittleAheadOfFramesThatAreLong) {
  Open();
  hal->Pause();
  CGBuffer next = Chunk({.samples = 48000}, 1);
  // One frame of a whole second is enough for the next to be refused, whereas ten of 1024 samples
  // fit.
  Feed({.samples = 48000}, 1);
  EXPECT_EQ(hal->OutputBuffer(next), ME_MORE);
}

TEST_F(AudioOut, PlaysLateSoundSoonThoughItsFramesAreLong) {
  hal->SetVolume(1);
  Open();
  constexpr int kFrames = 5;
  for (int i = 0; i < kFrames; ++i) {
    CGBuffer halfASecond = Chunk({.samples = 24000}, i);
    // With the same time stamp on each chunk, the heard time awaited below starts anew every
    // round.
    halfASecond.pts = 0;
    ASSERT_EQ(hal->OutputBuffer(halfASecond), ME_OK);
    // Nearly: the silence behind it counts, too.
    ASSERT_TRUE(support::waitUntil([&] { return hal->GetHeardTime(1, 0) > 40000; }));
  }
  EXPECT_GT(Heard().left.size(), kFrames * 23000u);
  // A busy machine may be late with some.
  EXPECT_LT(Silences(9600), kFrames - 1);
}

TEST_F(AudioOut, TellsWhatIsHeardByAllThatLiesBeforeTheLastChunk) {
  constexpr int64_t kChunkTicks = kSamplesPerFrame * kTicksPerSecond / 48000;
  constexpr int64_t kLastPts = 900000;
  // With no chunk taken yet, the second argument is the answer.
  EXPECT_EQ(hal->GetHeardTime(1, kLastPts), kLastPts);
  Open();
  hal->Pause();
  Feed({}, 7);
  CGBuffer last = Chunk({}, 7);
  last.pts = kLastPts;
  ASSERT_EQ(hal->OutputBuffer(last), ME_OK);
  // Seven chunks wait before the last one. At speed 2 each of them covers twice as much of the
  // film, hence 14.
  EXPECT_EQ(hal->GetHeardTime(1, 0), kLastPts - 7 * kChunkTicks);
  EXPECT_EQ(hal->GetHeardTime(2, 0), kLastPts - 14 * kChunkTicks);

  hal->Flush();
  // The flush leaves five chunks but forgets the last time stamp, so the second argument takes its
  // place until a new chunk comes.
  EXPECT_EQ(hal->GetHeardTime(1, kLastPts), kLastPts - 5 * kChunkTicks);
  ASSERT_EQ(hal->OutputBuffer(last), ME_OK);
  EXPECT_EQ(hal->GetHeardTime(1, 0), kLastPts - 5 * kChunkTicks);
}

// Or the pictures would stop for a moment, and then jump.
TEST_F(AudioOut, CountsWhatWaitsByTheSpeedAtWhichItWasMade) {
  constexpr int64_t kChunkTicks = kSamplesPerFrame * kTicksPerSecond / 48000;
  Open();
  hal->Pause();
  int64_t pts = 900000;
  // The time stamps lie 0, 1, 2, 3, 4 and 6 chunks behind 900000. The five before the last cover 1
  // + 1 + 1 + 1 + 2 = 6, which leads back to 900000; counting them all at speed 2 would take off
  // 10.
  for (const int speed : {1, 1, 1, 1, 2, 2}) {
    CGBuffer chunk = Chunk({}, 0);
    chunk.pts = std::exchange(pts, pts + speed * kChunkTicks);
    ASSERT_EQ(hal->OutputBuffer(chunk), ME_OK);
  }
  EXPECT_EQ(hal->GetHeardTime(2, 0), 900000);
}

TEST_F(AudioOut, PassesABufferThroughTheComponentsOnceThoughItIsOfferedTwice) {
  struct Counter : CObject, IAudioProcessor {
    int32_t ProcessAudio(CGBuffer&) override { return ++buffers, ME_OK; }
    int buffers = 0;
  };
  auto* counter = new Counter;
  Query<IConfigManager>(config.get())->SetComponentManager(counter);
  Open();
  CGBuffer chunk = Chunk({}, 0);
  // Feed, too, offers the same object again after ME_MORE, and processing must not be applied to
  // it a second time.
  hal->OutputBuffer(chunk);
  hal->OutputBuffer(chunk);
  EXPECT_EQ(counter->buffers, 1);
}

TEST_F(AudioOut, RefusesWhatIsNoSoundAndPlaysOn) {
  EXPECT_EQ(hal->OpenDevice(nullptr), ME_FAILED);
  Open();
  CGBuffer nothing, empty = Chunk({.samples = 0}, 0), noRate = Chunk({}, 0);
  noRate.GetContent<AVFrame>()->sample_rate = 0;
  for (CGBuffer* buffer : {&nothing, &empty, &noRate})
    EXPECT_EQ(hal->OutputBuffer(*buffer), ME_FAILED);
  Feed({.rate = 1000000}, 1);
  Feed({}, 1);
  // A closed output would answer -1.
  EXPECT_GE(hal->GetVolume(), 0) << "it is still open";
}

TEST_F(AudioOut, IsReopenedWhileAnEarlierConsumerStillWrites) {
  std::atomic<bool> done = false;
  // Feed accepts only ME_MORE and ME_OK, so writes that fall between Stop and the next Open must
  // not fail either. The chunks go from 64 to 2048 samples, at two rates in turn.
  const auto earlier = std::async(std::launch::async, [&] {
    for (int i = 0; !done; ++i) Feed({.rate = i % 2 ? 44100 : 48000, .samples = 64 << i % 6}, 12);
  });
  for (int round = 0; round < 40; ++round) {
    Open();
    Feed({.channels = 1, .samples = 64}, 12);
    hal->Flush();
    hal->Stop();
  }
  // The future waits for its thread when it is destroyed, which would not end without this.
  done = true;
}

}  // namespace
