#pragma once

// What FFmpeg keeps for the whole process. Any thread may call.

#include <cstdint>

#include "media/rezav/base/records.h"

// Sets FFmpeg up, once, and sends its errors to the report sink.
void ZudFFMpegSetUp();
// The same, for a player. The callback takes the place of the one before; it runs on the thread
// that reads the input and must hand its message on.
int32_t ZudFFMpegGlobalInit(AppMsgProc* callback, void* context);
// Leaves the network layer open: other players still use it.
int32_t ZudFFMpegGlobalDeinit();
// For a player that goes: once this returns, the callback is not running with this context and
// never will.
void ZudFFMpegWithdrawCallback(void* context);

// How our demuxers and protocols tell the player something: as MSG_FFMPEG_NOTICE.
void ZudFFMpegPostMessage(int32_t id, int32_t value);

// Whoever reads an input that may block.
class IInterruptQuery {
 public:
  virtual bool IsInterrupted() = 0;

 protected:
  virtual ~IInterruptQuery() = default;
};

// For AVIOInterruptCB, with an IInterruptQuery* or null as its opaque. A thread that has to end
// gives up too.
int ZudFormatInterruptCallback(void* opaque);
