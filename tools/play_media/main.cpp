// play_media [OPTION]... INPUT: plays a film through the player in real time, without a window or a
// sound card, and prints the player's events, and last how many pictures it has shown. Times are
// seconds of the film.
//   --frames FILE    a line "MILLISECONDS MD5" for each picture; none is dropped for lateness
//   --sound FILE     what is heard, as WAV
//   --texts FILE     a line "START_MS END_MS TEXT" for each subtitle
//   --from S         begins there
//   --at S ACTION    once, when the film is at S or beyond: seek:T or pause:SECONDS
//   --speed X        from 0.5 to 2
//   --subtitle FILE  up to twice
//   --hardware       takes the hardware decoder
//   --adaptive       HLS through the extractor that chooses the bitrate
//   --live           the playlist is a live one
//   --pictures N     ends after N pictures
//   --seconds S      ends when that much of the film was played
// With debug.didozeviz.log.output=2 in the environment, the log goes to standard error.

#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "common/osal/memory_arenas.h"
#include "common/osal/zud_log.h"
#include "tools/play_media/play.h"

namespace {
// The log and failed assertions write to standard output, which is to hold the reports alone.
FILE* TakeStandardOutput() {
  FILE* const reports = fdopen(dup(STDOUT_FILENO), "w");
  ZudLogSetOutput(0);
  const bool diverted = ZudGetProperty("debug.didozeviz.log.output")
                            ? dup2(STDERR_FILENO, STDOUT_FILENO) >= 0
                            : freopen("/dev/null", "w", stdout) != nullptr;
  if (!reports || !diverted) throw std::runtime_error("can't write the reports");
  return reports;
}
}  // namespace

int main(int argc, char** argv) try {
  UseOneMemoryArena();
  const Options options = ParseOptions({argv + 1, argv + argc});
  // The usual 4, by which the video consumer paces itself; with 1 the decoder drops no picture, and
  // with 2 the consumer.
  if (!options.framesFile.empty()) setenv("debug.didozeviz.drop.component", "7", 1);
  Play(options, TakeStandardOutput());
  return 0;
} catch (const std::runtime_error& error) {
  fprintf(stderr, "play_media: %s\n", error.what());
  return 1;
}
