#pragma once

#include <memory>
#include <string>

#include "media/streams/interfaces/buffer_query.h"

class IDataSourceListener;
class ZudGeneralConfig;

// Decides how fast a player's download may go. Any thread may call. Speeds and bitrates are bytes
// per second.
class CAdaptiveSpeed {
 public:
  // Null when there is none to be had. All three outlive it; the configuration may be null.
  static std::unique_ptr<CAdaptiveSpeed> create(IDataSourceListener* port, ZudGeneralConfig* config,
                                                IBufferQuery* buffer);
  virtual ~CAdaptiveSpeed() = default;

  virtual int32_t SetConfig(const AMessage& tunables) = 0;
  virtual int32_t UpdateConfig(const AMessage& changes) = 0;
  // Answers the int32 item "adaptive speed limit", else "current target buffer".
  virtual int32_t GetInfo(AMessage* query) = 0;
  // Seconds.
  virtual int32_t GetTargetBuffer() = 0;
  virtual int32_t SetTargetBuffer(int32_t seconds) = 0;
  // 0 when it has stored a new speed. `gapBytes` is positive while the buffer is below its target.
  virtual int32_t GetExpectSpeed(int32_t bitrate, int32_t bufferedSeconds, int32_t gapBytes,
                                 int32_t* speed, double playSpeed) = 0;
  // May add a speed limit for the server to a segment's URL; -1 when that is not its mode. The
  // second form also gets "file size 0" to 9, "last bit rate" and "last factual speed".
  virtual int32_t ConfigSpeedWithUriParam(std::string* url, int32_t bitrate) = 0;
  virtual int32_t ConfigSpeedWithUriParam(std::string* url, int32_t bitrate, int32_t chunkSize,
                                          int32_t seconds, const AMessage& segments) = 0;

  virtual void Pause() = 0;
  virtual void Resume() = 0;
  virtual void Reset() = 0;
  virtual void Clear() = 0;
};
