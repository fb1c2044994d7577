#pragma once

// What HLS playlists say. Times are in microseconds.

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace streams::hls {

constexpr int32_t kNoDataSource = -99;

// The data source that was registered for a segment. It is deleted with this.
struct SegmentSource {
  ~SegmentSource();

  int32_t ds_id = kNoDataSource;
  std::string url;
};

struct Key {
  enum Method { kNone, kAes128, kSampleAes };

  Method method = kNone;
  std::string url{};
  std::array<uint8_t, 16> iv{};
};

struct Segment {
  std::string url{};
  int64_t duration = 0;
  int64_t offset = 0;
  int64_t size = -1;  // -1: to the end
  Key key{};
  std::shared_ptr<Segment> initSection{};
  int32_t slice_id = 0;
  bool discontinuity = false;
  bool gap = false;                         // the server has lost it
  std::shared_ptr<SegmentSource> source{};  // once it was opened through the network cache
};

struct MediaPlaylist {
  int64_t endSeqNo() const { return startSeqNo + std::ssize(segments); }

  std::vector<Segment> segments;
  int64_t startSeqNo = 0;
  int64_t targetDuration = 0;
  bool finished = false;
  bool isEvent = false;
  int32_t cur_quality = -1;
};

struct Variant {
  std::string url{};
  int64_t bandwidth = 0;
  std::string audioGroup{};
  std::string videoGroup{};
};

struct Rendition {
  bool isAudio = false;  // else a picture
  std::string url{};     // empty: it is part of the variant's own segments
  std::string group{};
  std::string language{};
  std::string name{};
  int disposition = 0;
};

// A master playlist has variants; any other has segments.
struct ParsedPlaylist {
  MediaPlaylist media;
  std::vector<Variant> variants;
  std::vector<Rendition> renditions;
};

// The media playlists that a master playlist names, each once.
std::vector<std::string> AlternativesOf(const ParsedPlaylist& master);

// URLs come out absolute, but unchecked. 0 or AVERROR_INVALIDDATA.
int parse_playlist(std::string_view text, std::string baseUrl, ParsedPlaylist* parsed);
// The URL behind a "DS://" one; any other, and one that is unknown, as it is.
std::string ActualUrl(const std::string& url);

constexpr int64_t kShortestReloadInterval = 500000;
// How long a live playlist is good for. `reloadPeriod` may be 0.
int64_t default_reload_interval(const MediaPlaylist& playlist, int64_t totalDuration,
                                int64_t reloadPeriod);

}  // namespace streams::hls
