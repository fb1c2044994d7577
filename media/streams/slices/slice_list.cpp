/*
 * Parses the playlist text into slices laid end to end on one timeline and finds the slice for a
 * given time. The listed durations are a first estimate: Learn replaces them with what a slice
 * turned out to have and moves the later slices. Throughout, each start equals the sum of the
 * durations before it.
 */
#include "media/streams/slices/slice_list.h"

extern "C" {
#include <libavutil/error.h>
#include <libavutil/log.h>
}

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "common/osal/number_text.h"
#include "media/m3u/playlist_text.h"

namespace streams {
namespace {
constexpr size_t kLongestUrl = 4094;
// Bounds each duration, so that no sum of them overflows.
constexpr int64_t kLongestSlice = 1'000'000'000'000;
constexpr int64_t kLargestOverlap = 1'000'000;

// "#EXTINF:12.5," gives 12,500,000. A value that doesn't begin with a digit, such as -1, gives
// nullopt, which makes the whole list invalid.
std::optional<int64_t> MicrosOf(std::string_view line) {
  const std::string_view number = Trimmed(m3u::tagValue(line));
  if (number.empty() || number.front() < '0' || number.front() > '9') return std::nullopt;
  const double seconds = LeadingReal(number.substr(0, number.find_first_not_of("0123456789.")));
  return std::llround(std::min<double>(seconds * 1e6, kLongestSlice));
}

int Invalid() {
  av_log(nullptr, AV_LOG_ERROR, "error: playlist is invalid");
  return -1;
}
}  // namespace

int SliceList::parse_url_list(std::string_view text) {
  av_log(nullptr, AV_LOG_DEBUG, "parse_url_list, start_time = %ld", startTimeMs);
  slices.clear();
  if (!text.starts_with("#PLSEXTM3U") || text.find('\n') == text.npos) return Invalid();
  constexpr std::string_view kStartMark = "START_TIME";
  // The mark counts only behind the first #EXTINF line, and only while no start time was given;
  // without such a line the search begins at npos and finds nothing.
  if (const size_t at = text.find(kStartMark, text.find("\n#EXTINF:"));
      startTimeMs < 0 && at != text.npos)
    startTimeMs = LeadingInt32(text.substr(at + kStartMark.size()));

  std::optional<int64_t> pending = 0, declared = 0;
  int64_t sum = 0;
  for (size_t end = text.find('\n'); end != text.npos;) {
    text.remove_prefix(end + 1);
    end = text.find('\n');
    const std::string_view line = Trimmed(text.substr(0, end));
    if (line.starts_with("#EXTINF:")) pending = MicrosOf(line);
    if (line.starts_with("#EXT-X-TARGETDURATION:")) declared = MicrosOf(line);
    if (!pending || !declared) return Invalid();
    if (line.empty() || line.starts_with('#')) continue;
    // pending outlives its line: an address without its own #EXTINF takes the duration before it.
    slices.push_back({std::string(line.substr(0, kLongestUrl)), sum, *pending});
    sum += *pending;
  }
  // Some writers declare it in milliseconds.
  totalDuration =
      static_cast<double>(*declared) * 10 >= static_cast<double>(sum) * 11 ? sum : *declared;
  if (!slices.empty()) return 0;
  av_log(nullptr, AV_LOG_ERROR, "No mirvo playlist available");
  return AVERROR_EOF;
}

// Needs at least one slice. With slices of 10 s and 20 s, 12 s gives index 1 and 2 s; a time
// before the start gives the first slice at 0, one past the end the last slice at its full
// duration.
SliceList::Place SliceList::PlaceOf(int64_t time) const {
  size_t index = 0;
  while (index + 1 < slices.size() && time >= slices[index + 1].start) ++index;
  const Slice& slice = slices[index];
  const int64_t offset = std::max(time, slice.start) - slice.start;
  if (offset > slice.duration)
    av_log(nullptr, AV_LOG_DEBUG, "ts %ld > duration %ld", offset, slice.duration);
  av_log(nullptr, AV_LOG_DEBUG, "item %zu is chosen, base %ld, duration %ld\n", index, slice.start,
         slice.duration);
  return {index, std::min(offset, slice.duration)};
}

void SliceList::Learn(size_t index, int64_t firstStamp, int64_t duration) {
  slices[index].firstStamp = firstStamp;
  CorrectDuration(index, duration);
  if (index > 0) Join(index - 1);
  if (index + 1 < slices.size()) Join(index);
}

// A disc's film is one recording, cut where a file was full: the time stamps of the next file go
// on, and its sound may begin before the last pictures of this one.
void SliceList::Join(size_t index) {
  const Slice& slice = slices[index];
  const Slice& next = slices[index + 1];
  if (slice.firstStamp < 0 || next.firstStamp <= slice.firstStamp) return;
  const int64_t distance = next.firstStamp - slice.firstStamp;
  // First stamps of 0.6 s and 600.4 s make 599.8 s; against a listed 600 s that differs by less
  // than a second and is taken. A difference of a second or more leaves the duration alone.
  if (std::abs(distance - slice.duration) < kLargestOverlap) CorrectDuration(index, distance);
}

void SliceList::CorrectDuration(size_t index, int64_t duration) {
  // An unknown duration is AV_NOPTS_VALUE, which is negative, and so changes nothing.
  if (duration <= 0 || duration > kLongestSlice) return;
  const int64_t growth = duration - slices[index].duration;
  if (growth == 0) return;
  slices[index].duration = duration;
  // With several slices the parsed total stays, even though their starts move.
  if (slices.size() == 1) totalDuration = duration;
  while (++index < slices.size()) slices[index].start += growth;
}

bool SliceList::HoldsRtmpe() const {
  return std::ranges::any_of(slices, [](const Slice& slice) {
    return slice.url.starts_with("rtmpe:") || slice.url.find("/getRtmpPath/") != slice.url.npos;
  });
}

}  // namespace streams
