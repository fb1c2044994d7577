/*
 * Parses the text and walks its segments, taking their lengths off the wanted second until the
 * rest is negative.
 */
#include "media/libnetcache/preload/playlist_segment.h"

#include "media/libnetcache/tools/mv_clock.h"
#include "media/m3u/m3u_playlist_parser.h"

std::string SegmentAt(const std::string& playlist, const std::string& playlistUrl, int32_t second) {
  if (playlist.empty() || playlistUrl.empty()) return {};
  const M3UPlaylistParser parser(playlistUrl.c_str(), playlist.data(), playlist.size());
  if (parser.initCheck() != M3U_OK) return {};

  AString uri;
  int64_t remaining = second;
  for (size_t index = 0; index < parser.size(); ++index) {
    sp<AMessage> meta;
    parser.itemAt(index, &uri, &meta);
    int64_t durationUs = 0;
    if (meta) meta->findInt64("durationUs", &durationUs);
    // For second 10 and segments of 10.9 and 10 seconds, the rest goes 10, 0, -10, and the second
    // segment is chosen.
    remaining -= durationUs / kUsPerSecond;
    if (remaining < 0) break;
  }
  return uri.c_str();
}
