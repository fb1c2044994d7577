/*
 * Checks that MeasureLength sees what was added to a file after it was opened. For each container
 * a film is written through a pipe, cut near its middle and opened, then completed while that
 * input is still open.
 */
#include "media/streams/input/film_length.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <gtest/gtest.h>

#include <fstream>

#include "common/osal/whole_file.h"
#include "media/streams/input/media_input.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

FormatContextPtr Open(const std::filesystem::path& film) {
  AVFormatContext* slot = nullptr;
  ZudFormatOpenInput(&slot, film.c_str(), nullptr, nullptr, nullptr);
  // Takes ownership before the streams are examined, so a failure there frees the input.
  FormatContextPtr input(slot);
  return input && ZudFormatFindStreamInfo(input.get()) >= 0 ? std::move(input) : nullptr;
}

// Pictures of random noise: nothing in them looks like a mark of the container.
TEST(FilmLength, IsThatOfWhatARecordingHoldsByNow) {
  constexpr int kSeconds = 12;
  const support::TempFolder folder;
  // At 6 Mbit/s twelve seconds come to about 9 MB, well beyond the 2 MiB tail that is tried first.
  const std::string film =
      support::mediaFile({.seconds = kSeconds, .more = "-vf noise=alls=40:allf=t -b:v 6M -g 50"})
          .string();
  for (const std::string format :
       {"matroska", "flv", "mpegts", "mp4 -movflags empty_moov+frag_keyframe"}) {
    // A pipe can't be gone back in, to write the length at the end.
    support::runShell("ffmpeg -v error -nostdin -i " + film + " -c copy -f " + format + " - > film",
                      folder.path());
    const std::string whole = ReadWholeFile(folder / "film").value();
    const size_t half = whole.size() / 2 + 11;
    ASSERT_TRUE(WriteWholeFile(folder / "film", whole.substr(0, half)));
    const FormatContextPtr input = Open(folder / "film");
    ASSERT_TRUE(input) << format;
    // Half of the bytes is only roughly half of the time, hence the wider margin here than for the
    // measured whole.
    EXPECT_NEAR(input->duration / 1e6, kSeconds / 2, 1.5) << format;
    std::ofstream(folder / "film", std::ios::binary | std::ios::app) << whole.substr(half);
    EXPECT_NEAR(streams::MeasureLength(*input) / 1e6, kSeconds, 0.2) << format;
  }
}

}  // namespace
