#pragma once

#include "media/rezav/base/records.h"

// Carries the marks of a playlist's slices from packets over to the frames decoded from them.
class SliceMarker {
 public:
  void Mark(const AVPacket& packet, CGBuffer& frame);
  // A slice that begins with this packet then begins with the next frame.
  void NoteNoFrame(const AVPacket& packet);

 private:
  bool mbBeginPending = false;
  int32_t mLastIndex = -1;  // of the slice that began last
};
