#pragma once

#include <cstdint>
#include <map>
#include <span>

namespace streams {

// A transport stream may give a track another codec and leave it its number, as at an advertisement
// of another format. FFmpeg keeps to the first codec of a number: here each further one gets a
// number of its own.
class TransportTracks {
 public:
  static constexpr int64_t kPacketSize = 188;

  // Changes bytes that lie at this position of the stream.
  void Renumber(std::span<uint8_t> bytes, int64_t position);

 private:
  using Numbers = std::map<int, int>;  // by track

  void ReadTable(std::span<uint8_t> packet, int64_t position);
  void SetNumbers(int64_t position, Numbers numbers);
  // Those that hold at this position, as far as it is known.
  const Numbers& NumbersAt(int64_t position) const;
  int NumberFor(int track, uint8_t type);

  std::map<int, uint8_t> mFirstTypes;               // by track
  std::map<std::pair<int, uint8_t>, int> mFurther;  // the number of a track with another type
  std::map<int64_t, Numbers> mChanges{{0, {}}};     // by position: a seek may go back before one
};

}  // namespace streams
