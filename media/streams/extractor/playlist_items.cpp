#include "media/streams/extractor/playlist_items.h"

#include <ranges>
#include <set>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/m3u/playlist_url.h"
#include "media/streams/extractor/hls_log.h"

namespace {
// Leaves room for the numbers of the segments that follow.
constexpr int32_t kHighestMediaSequence = INT32_MAX - (1 << 22);

int32_t ListValue(const Playlist& playlist, const char* name) {
  int32_t value = 0;
  if (playlist.meta()) playlist.meta()->findInt32(name, &value);
  return value;
}
}  // namespace

int32_t FirstNumber(const Playlist& playlist) {
  return std::clamp(ListValue(playlist, "media-sequence"), 0, kHighestMediaSequence);
}

int32_t LastNumber(const Playlist& playlist) { return FirstNumber(playlist) + playlist.size() - 1; }

int32_t TargetDuration(const Playlist& playlist) { return ListValue(playlist, "target-duration"); }

bool HoldsOtherThanFiles(const Playlist& playlist, size_t from) {
  if (playlist.hasInitSection()) return true;
  sp<AMessage> meta;
  for (; playlist.itemAt(from, nullptr, &meta); ++from) {
    AString method("NONE");
    int64_t length = 0;
    if (meta) meta->findString("cipher-method", &method);
    if (method != "NONE" || (meta && meta->findInt64("range-length", &length))) return true;
  }
  return false;
}

std::optional<Segment> SegmentAt(const Playlist& playlist, int64_t index) {
  AString uri;
  sp<AMessage> meta;
  if (index < 0 || !playlist.itemAt(index, &uri, &meta) || !meta) return std::nullopt;
  Segment segment{.uri = uri.c_str(),
                  .number = static_cast<int32_t>(FirstNumber(playlist) + index)};
  int64_t offsetUs = 0;
  int32_t discontinuity = 0, gap = 0;
  meta->findInt64("durationOffsetUs", &offsetUs);
  meta->findInt64("durationUs", &segment.durationUs);
  meta->findInt32("filesize", &segment.size);
  meta->findInt32("periodIndex", &segment.period);
  meta->findInt32("discontinuity", &discontinuity);
  meta->findInt32("gap", &gap);
  segment.startMs = (offsetUs + 1) / 1000;  // a list that was fed in pieces counts from -1
  segment.discontinuity = discontinuity != 0;
  segment.gap = gap != 0;
  return segment;
}

std::optional<Segment> SegmentNumbered(const Playlist& playlist, int32_t number) {
  return SegmentAt(playlist, int64_t{number} - FirstNumber(playlist));
}

int32_t findStartSegment(int64_t startUs, int32_t mode, const Playlist& playlist) {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "findStartSegment: startUs:%ld, flag:%d", startUs, mode);
  int32_t index = 0;
  for (int64_t time = 0; index + 1 < std::ssize(playlist); ++index) {
    const int64_t duration = SegmentAt(playlist, index).value_or(Segment()).durationUs;
    const int64_t into = startUs - time;
    if (mode == SEEK_NEXT_SEGMENT     ? into <= 0
        : mode == SEEK_NEAREST_BORDER ? into <= 0 || into < duration / 2
                                      : into < duration)
      break;
    time += duration;
  }
  return index;
}

std::string CachedDurations(std::string_view cachedFiles, const Playlist& playlist) {
  std::set<int64_t> cached;
  for (const auto piece : std::views::split(cachedFiles, ','))
    cached.insert(LeadingInteger(std::string_view(piece.begin(), piece.end())));
  std::string ranges;
  bool open = false;
  int64_t time = 0;
  for (int32_t i = 0; !cached.empty() && i < std::min(*cached.rbegin(), std::ssize(playlist));
       ++i) {
    if (cached.contains(i + 1) != open) {
      ranges += std::to_string(time) + (open ? ',' : '-');
      open = !open;
    }
    time += SegmentAt(playlist, i).value_or(Segment()).durationUs / 1000;
  }
  return open ? ranges + std::to_string(time) : ranges;
}

bool IsLocalUrl(std::string_view url) {
  return url.starts_with('/') || hasLocalContentSentinel(url);
}

bool IsPlainNetworkUrl(std::string_view url) {
  return (url.starts_with("http://") || url.starts_with("https://")) && !IsLocalUrl(url) &&
         url.find("mvstream://") == url.npos && url.find("#ADAPTIVE") == url.npos;
}
