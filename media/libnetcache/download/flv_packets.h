#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "media/libnetcache/download/dl_api.h"

// Where the request's "RTMPE-START" line says the caller's data ends; all -1 without one.
DL_ChunkHeader RtmpStartOf(const DL_Strings& headers);

// Turns the media messages of one RTMP connection into packets of a DL_ChunkHeader and one FLV tag,
// so that the packets of a chain of connections add up to one FLV file.
//
// A header names the last frame so far: `stream` is its tag type, and `chunkIndex` counts the
// frames of that type and time stamp before it. So it means the same on every connection, unlike a
// running number. What is no frame is repeated by the server each time, and names nothing.
class FlvPackets {
 public:
  enum TagType : uint8_t { kAudio = 8, kVideo = 9, kScript = 18, kAggregate = 22 };
  using Sink = std::function<void(std::string_view packet)>;

  FlvPackets(const DL_ChunkHeader& start, Sink sink);

  // The time in ms that the server should be asked to play from.
  int32_t playFrom() const;
  // A recording is sent again from a key frame before the start, however far that is.
  void setRecorded(bool recorded) { mRecorded = recorded; }
  // Messages of other types are ignored.
  void add(uint8_t type, uint32_t timestamp, std::string_view body);

 private:
  void addAggregate(uint32_t timestamp, std::string_view tags);
  void addTag(uint8_t type, uint32_t timestamp, std::string_view body);
  DL_ChunkHeader nameFrame(uint8_t type, uint32_t timestamp);
  bool wasDelivered(const DL_ChunkHeader& frame);
  void send(uint8_t type, uint32_t timestamp, std::string_view body);

  const Sink mSink;
  DL_ChunkHeader mPosition;
  bool mNeedsFileHeader;
  bool mCatchingUp;  // the frame that mPosition names has not come again yet
  bool mRecorded = false;
  std::map<uint8_t, DL_ChunkHeader> mLastFrames;  // by type
  std::string mPacket;
};
