#pragma once

#include <deque>

#include "media/streams/hls/hls_context.h"

namespace streams::hls {

// Where a segment with a timeline of its own begins in the stream of a playlist's bytes.
struct Border {
  int64_t position;
  bool discontinuity;                   // of a playlist that is played while it grows
  std::optional<int64_t> id3Timestamp;  // 90 kHz; bare sound has no other time
  // Of a playlist that keeps its beginning, where time stamps may have begun anew: the segment's
  // place, in microseconds from where it was joined. While it grows, only of the first one read.
  std::optional<int64_t> start{};
};

// The segments of a playlist, from its current one on, as one stream. It reloads a live playlist,
// skips segments that can't be had, and ends before one with another init section or behind a
// discontinuity, where streams and codecs may be others: a demuxer only learns its first.
class SegmentReader : public URLContext {
 public:
  SegmentReader(HLSContext& context, Playlist& playlist, std::deque<Border>& borders);

  int Read(std::span<uint8_t> buffer) override { return read_data(buffer); }

 private:
  int read_data(std::span<uint8_t> buffer);
  int OpenNext();
  bool FindsNewAddress();
  // 0 once the playlist holds the current number.
  int AwaitSegment(int64_t* reloads);
  int WaitForReload(int64_t interval) const;
  int OpenSegment(Segment& segment);
  int LoadInitSection(Segment& section, std::string* bytes);
  int ReadFromSegment(std::span<uint8_t> buffer);
  // Reads on until `bytes` has that size or the segment ends.
  int Fill(std::string& bytes, size_t size);
  int TakeId3Tags(std::string& head, std::optional<int64_t>* timestamp);

  HLSContext& mContext;
  Playlist& mPlaylist;
  std::deque<Border>& mBorders;

  std::unique_ptr<URLContext> mInput;  // the open segment
  int64_t mLeft = -1;                  // of its byte range
  std::string mAhead;                  // comes before the rest of it
  std::string mInitName;               // of the init section that was handed out
  std::string mInit;                   // its bytes
  int64_t mPosition = 0;
};

}  // namespace streams::hls
