#pragma once

#include <QImage>

#include <memory>

#include "media/component/hal/render_events.h"

class PixelBuffer;
struct SwsContext;

// Whether its rows become columns.
constexpr bool isTurnedOver(const FrameDescriptor& picture) { return picture.rotation % 180 != 0; }

// An RGB32 image with the room that vector instructions need; null when memory is short.
QImage paddedImage(QSize size);

// Makes decoded pictures into images of the screen's format and size. For one thread at a time.
class PictureConverter {
 public:
  // Writes into `image` when that is of an earlier call and of the same size. It is upright.
  bool convert(const FrameDescriptor& picture, QSize size, QImage& image);

 private:
  struct FreeScaler {
    void operator()(SwsContext* scaler) const;
  };

  bool prepare(const FrameDescriptor& picture, QSize to);
  bool convertAsItLies(const FrameDescriptor& picture, QSize size, QImage& image);

  std::unique_ptr<SwsContext, FreeScaler> mScaler;  // none when the size and the bits stay
  std::shared_ptr<PixelBuffer> mScaled;
  std::unique_ptr<SwsContext, FreeScaler> mColourer;
  QImage mLying;
  QSize mFrom;
  QSize mTo;
  bool mDeep = false;
  bool mHdColours = false;
};
