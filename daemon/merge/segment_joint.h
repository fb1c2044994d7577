#pragma once

namespace mxget {

// When the tracks of a segment begin by its own time, or where those of the film so far have ended.
// Seconds; a track that a segment lacks has the other one's time.
struct track_times {
  double pictures = 0;
  double sound = 0;
};

// Where the next segment's time 0 lies in the film. Its tracks stay together, and neither begins
// before its earlier part has ended: the one that ended early pauses.
inline double join_segment(const track_times& ends, const track_times& starts) {
  constexpr double kRounding = 0.002;  // many files count in milliseconds
  const double by_pictures = ends.pictures - starts.pictures;
  const double by_sound = ends.sound - starts.sound;
  return by_sound > by_pictures + kRounding ? by_sound : by_pictures;
}

}  // namespace mxget
