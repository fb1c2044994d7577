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
    int64_t firstStamp = -1;  // negative until then
    int videoCodec = 0;       // an AVCodecID
    int64_t rtmpeDts = 0;     // of the last packet that was handed out
    bool seeked = false;
  };
  struct Place {
    size_t index;
    int64_t offset;
  };

  // 0, -1 for a text that is no such list, or AVERROR_EOF for one without slices.
  int parse_url_list(std::string_view text);
  Place PlaceOf(int64_t time) const;
  // What the slice has turned out to be. When it is longer or shorter, the later ones move.
  void Learn(size_t index, int64_t firstStamp, int64_t duration);
  bool HoldsRtmpe() const;

  std::vector<Slice> slices;
  int64_t totalDuration = 0;
  int64_t startTimeMs = -1234;  // the text sets it while it is negative

 private:
  void CorrectDuration(size_t index, int64_t duration);
  void Join(size_t index);
};

}  // namespace streams
