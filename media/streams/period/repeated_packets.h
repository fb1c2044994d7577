#pragma once

#include <array>
#include <atomic>
#include <cstdint>

struct AVPacket;
struct AVStream;

// Keeps from being shown twice what a segment brings again: one whose download was given up comes
// anew from its beginning, though part of it was read.
class RepeatedPackets {
 public:
  // A segment of this length comes again. Any thread; the demuxing one makes the other calls.
  void Expect(int64_t lengthUs);
  // After a seek.
  void Reset();
  // False for a packet to be left out. Later pictures build on those that were shown, so these
  // pass, marked to be decoded only.
  bool Passes(AVPacket& packet, const AVStream& stream);

 private:
  static constexpr int kStreams = 32;

  struct Read {
    int64_t dts = INT64_MIN;
    int64_t pts = INT64_MIN;  // the latest
    int64_t repeatedUntil = INT64_MIN;
    int32_t repeats = 0;  // those of mExpected that it has met
  };

  std::atomic<int32_t> mExpected{0};
  std::atomic<int64_t> mLengthUs{0};
  std::array<Read, kStreams> mRead{};  // by the stream's index
};
