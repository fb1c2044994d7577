#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace streams {

// The slices of a "#PLSEXTM3U" text on their common timeline. Times are in microseconds.
struct SliceList {
  struct Slice {
    std::string url;
    int64_t start = 0;
    int64_t duration = 0;

    // Learned from playing it.
    int videoCodec = 0;    // an AVCodecID
    int64_t rtmpeDts = 0;  // of the last packet that was handed out
    bool seeked = false;
  };
  struct Place {
    size_t index;
    int64_t offset;
  };

  // 0, -1 for a text that is no such list, or AVERROR_EOF for one without slices.
  int parse_url_list(std::string_view text);
  Place PlaceOf(int64_t time) const;
  // For a slice that has turned out longer or shorter: the later ones move.
  void CorrectDuration(size_t index, int64_t duration);
  bool HoldsRtmpe() const;

  std::vector<Slice> slices;
  int64_t totalDuration = 0;
  int64_t startTimeMs = -1234;  // the text sets it while it is negative
};

}  // namespace streams
