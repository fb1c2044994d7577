#pragma once

#include <set>

#include "media/rezav/base/records.h"
#include "media/streams/hls/segment_reader.h"
#include "media/streams/input/input_driver.h"

namespace streams::hls {

// Demultiplexes the segments of one media playlist into streams of the outer context.
class PlaylistInput {
 public:
  // Packets before this time are dropped; so are those of `keyStream` up to its next key frame.
  struct SeekGoal {
    int64_t time = AV_NOPTS_VALUE;
    int keyStream = -1;
  };

  explicit PlaylistInput(HLSContext& context) : mContext(context) {}

  // At the playlist's current segment. The first time, it makes the outer streams.
  int Open();
  // What begins only behind a discontinuity: an advertisement may lack the film's sound.
  void AddLateStreams();
  // The next Peek begins anew at that segment.
  void MoveTo(int64_t seqNo, SeekGoal goal);
  // Reads the next packet unless one is waiting.
  int Peek();
  // Of the waiting packet, in microseconds; may be AV_NOPTS_VALUE.
  int64_t NextDts() const;
  void Take(AVPacket* packet);

  const std::vector<AVStream*>& streams() const { return mStreams; }
  // Its reader has discarded none, or not all, of the streams.
  bool IsWanted() const;

  Playlist playlist;
  bool active = true;

 private:
  // How far one stream's times are moved, in microseconds.
  struct Shift {
    int64_t passed = -1;  // the position of the last border
    int64_t id3 = 0;
    int64_t period = 0;
    int64_t base_pts_offset = 0;
  };

  int OpenDemuxer();
  int ChooseFormat(ByteStream& bytes, const std::string& name);
  int AddStreams(Streams inner);
  int ReadPacket();
  int TellCodec(const AVStream& inner, const AVStream& outer);
  void PassBorders(Shift& shift, const AVStream& stream, const AVStream& outer);
  void PlacePeriod(const Border& border, int64_t firstPts, const AVStream& outer);
  void ShiftTimes(const AVStream& stream, const AVStream& outer);
  bool ReachesGoal();

  HLSContext& mContext;
  const AVInputFormat* mFormat = nullptr;
  std::vector<AVStream*> mStreams;      // the outer ones
  std::set<const AVStream*> mChanging;  // outer ones whose decoder gets other settings
  std::deque<Border> mBorders;          // the latest ones
  FormatContextPtr mDemuxer;            // reads into mBorders
  const std::shared_ptr<AVPacket> mPacket = NewPacket();
  bool mHasPacket = false;
  SeekGoal mGoal;

  std::vector<Shift> mShifts;  // by inner stream
  int64_t base_pts_offset = 0;
  int64_t last_pts = AV_NOPTS_VALUE;  // where the latest packet so far ends
  int64_t mLastDiscontinuity = -1;    // the position of the one that base_pts_offset is for
  // On demand: what moves the latest period to its place in the playlist, and its position.
  int64_t mPeriodShift = 0;
  int64_t mLastPeriod = -1;
};

}  // namespace streams::hls
