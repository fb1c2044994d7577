/*
 * Runs a real film and three failing inputs through the functions that open, read, seek and free a
 * context, and checks results, phase codes and who owns the context afterwards.
 */
#include "media/streams/input/media_input.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <gtest/gtest.h>

#include "media/rezav/utils/ffmpeg_glue.h"
#include "tests/support/media_file.h"

namespace {

TEST(MediaInput, ReadsAndSeeksAFilmAndKeepsWhatTheOpenerSet) {
  AVFormatContext* slot = ZudFormatContextAlloc();
  ZudFormatContextGetExtra(slot)->playerId = 7;
  ASSERT_EQ(ZudFormatOpenInput(&slot, support::mediaFile().c_str(), nullptr, nullptr, nullptr), 0);
  // Ownership passes here once opening has succeeded. A failed one has already cleared the slot.
  const FormatContextPtr input(slot);
  ASSERT_GE(ZudFormatFindStreamInfo(input.get()), 0);
  EXPECT_EQ(ZudFormatContextGetExtra(input.get())->playerId, 7);

  // Reads to the end and counts the packets of stream 0, which has to be the film's video.
  const auto countPictures = [&] {
    int pictures = 0;
    for (auto packet = NewPacket(); ZudReadFrame(input.get(), packet.get()) >= 0;
         packet = NewPacket())
      pictures += packet->stream_index == 0;
    return pictures;
  };
  EXPECT_EQ(countPictures(), 75);
  // Stream -1 means microseconds. The equal second count shows that reading resumes after the end
  // was met.
  ASSERT_GE(ZudSeekFrame(input.get(), -1, 0, AVSEEK_FLAG_BACKWARD), 0);
  EXPECT_EQ(countPictures(), 75);
}

TEST(MediaInput, LeavesNothingBehindWhenOpeningFails) {
  struct Interrupted : IInterruptQuery {
    bool IsInterrupted() override { return true; }
  } interrupted;
  // Each case stops in another phase: finding the protocol, connecting, and reading for the probe.
  const struct {
    std::string url;
    IInterruptQuery* reader;
    int error;
    int32_t phase;
  } cases[] = {{"nothing://film", nullptr, AVERROR_PROTOCOL_NOT_FOUND, 11011},
               {"missing.mp4", nullptr, AVERROR(ENOENT), 11013},
               {support::mediaFile(), &interrupted, AVERROR_EXIT, 11015}};
  for (const auto& c : cases) {
    AVFormatContext* slot = ZudFormatContextAlloc();
    slot->interrupt_callback = {ZudFormatInterruptCallback, c.reader};
    int32_t phase = 0;
    EXPECT_EQ(ZudFormatOpenInput(&slot, c.url.c_str(), nullptr, nullptr, &phase), c.error) << c.url;
    EXPECT_EQ(phase, c.phase);
    EXPECT_EQ(slot, nullptr);
  }
}

}  // namespace
