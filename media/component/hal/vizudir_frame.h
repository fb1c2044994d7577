#pragma once

#include <mutex>

#include "common/foundation/a_message.h"
#include "media/component/hal/memory_buffer.h"

struct AVFrame;
struct SwsContext;

// Converts frames into one picture of a fixed size and format. Formats are FFmpeg's.
class vizudirFrame {
 public:
  vizudirFrame() = default;
  virtual ~vizudirFrame();
  vizudirFrame(const vizudirFrame&) = delete;
  vizudirFrame& operator=(const vizudirFrame&) = delete;

  virtual bool IsValid() const { return true; }
  // Lays the picture, without padding, over `buffer`, which must outlive it, or over memory of its
  // own when that is null.
  virtual bool OnDestinationInitialize(int width, int height, int format, IMemoryBuffer* buffer);
  virtual bool OnSourceFrame(const AVFrame& source, AVFrame* destination);
  // Null until it is initialised.
  sp<AVFrame> GetDestination() const;

 private:
  bool CheckSwsContext(int format, int width, int height, const AVFrame& destination);

  mutable std::mutex mLock;  // guards all
  sp<AVFrame> mDestination;
  SwsContext* mScaler = nullptr;
  CMemoryBuffer mOwnBuffer;
};
