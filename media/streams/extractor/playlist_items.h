#pragma once

// A parsed playlist, as the extractor reads it.

#include <optional>
#include <string>

#include "media/m3u/m3u_playlist_parser.h"

using Playlist = M3UPlaylistParser;

struct Segment {
  std::string uri{};
  int32_t number = 0;  // its sequence number
  int64_t startMs = 0;
  int64_t durationUs = 0;
  int32_t size = 0;  // 0 when it is unknown
  int32_t period = 0;
  bool discontinuity = false;
  bool gap = false;  // the server has lost it

  // Bytes per whole second; 0 when they can't be told.
  int32_t Bitrate() const {
    return durationUs > 1000000 && size > 0 ? size / (durationUs / 1000000) : 0;
  }
};

enum SeekMode : int32_t { SEEK_HOLDING_SEGMENT, SEEK_NEXT_SEGMENT, SEEK_NEAREST_BORDER };

// The sequence numbers of its first and last segment.
int32_t FirstNumber(const Playlist& playlist);
int32_t LastNumber(const Playlist& playlist);
int32_t TargetDuration(const Playlist& playlist);
// Whether a segment from this index on is more than a plain file: encrypted, a part of one, or in
// need of an init section. The extractor plays none of these.
bool HoldsOtherThanFiles(const Playlist& playlist, size_t from = 0);
inline bool IsSeekable(const Playlist& playlist) {
  return playlist.isComplete() || playlist.isEvent();
}

std::optional<Segment> SegmentAt(const Playlist& playlist, int64_t index);
std::optional<Segment> SegmentNumbered(const Playlist& playlist, int32_t number);
// An index; that of the last segment for a time beyond the end.
int32_t findStartSegment(int64_t startUs, int32_t mode, const Playlist& playlist);
// From "3,1,2", which counts the segments from 1, to ranges of milliseconds such as "0-6000".
std::string CachedDurations(std::string_view cachedFiles, const Playlist& playlist);

bool IsLocalUrl(std::string_view url);
// Whether a playlist from the network may name it.
bool IsPlainNetworkUrl(std::string_view url);
