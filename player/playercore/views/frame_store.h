#pragma once

#include <QImage>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "media/component/hal/render_events.h"
#include "player/playercore/views/picture_converter.h"
#include "player/playercore/views/surface_kind.h"
#include "sdk/kit/serial_queue.h"

class PixelBuffer;

// A picture in the form that its surface draws from.
struct StoredPicture {
  QSizeF shape;  // as it is meant to be seen: its size with pixel aspect and rotation applied

  QImage image;  // for the plain surface

  // For OpenGL. The planes lie in one of the two after it or are the frame's own, or are null.
  FrameDescriptor frame;
  std::vector<uint8_t> imageData;
  std::shared_ptr<PixelBuffer> pixelbuffer;
};

// The largest rectangle of that shape in the middle of the room; all of it for an empty shape.
QRect aspectFit(QSizeF shape, QSize room);

// Where pictures and subtitles cross from the native threads to the main thread. Neither side waits
// for the other's work, but in clear(): the locks are held to swap pointers.
class FrameStore : public std::enable_shared_from_this<FrameStore> {
 public:
  explicit FrameStore(SurfaceKind kind) : mKind(kind) {}

  // On any thread.
  void renderFrame(const FrameDescriptor& frame);
  // Takes the pixels. An empty picture hides its own layer only.
  void setSubtitle(OverlayPicture& overlay);
  void openSubtitle(bool open);
  DisplaySize getViewInfo() const;
  // The last picture's, as StoredPicture has it; empty before the first.
  QSizeF shape() const;

  // On the main thread.
  SurfaceKind kind() const { return mKind; }
  void setKind(SurfaceKind kind) { mKind = kind; }
  void setRoom(QSize size, qreal pixelRatio);
  // From the room's bottom; subtitles stand above it.
  void setCoveredHeight(int height);
  // For a plain surface whose room has changed without a picture since: makes the last one anew, in
  // the background.
  void fitLastPicture();
  // Exchanges the picture for a newer one, if there is one, and uses the old one's memory again.
  void takePicture(std::unique_ptr<StoredPicture>& picture);
  uint64_t takenPictures() const { return mTakenPictures; }
  // All layers as one image of RGBA8888; null when there is nothing to show.
  QImage getSubtitle() const;
  void clear();

  // Runs on the main thread when there is something new, once for all that has come by then.
  std::function<void()> onChange;

 private:
  // A plain surface without a size gets one when the window shows; the picture is made then.
  bool awaitsRoom(const FrameDescriptor& frame);
  std::unique_ptr<StoredPicture> takeSpare();
  bool convert(const FrameDescriptor& frame, StoredPicture& picture);
  // With the lock held.
  QSize pixelsFor(QSizeF shape) const { return aspectFit(shape, mRoom).size() * mPixelRatio; }
  void postChange();

  std::atomic<SurfaceKind> mKind;
  std::atomic<bool> mChangePosted = false;
  uint64_t mTakenPictures = 0;

  kit::SerialQueue mFitting;
  std::mutex mConverterLock;  // two items' threads may overlap at a change-over
  PictureConverter mConverter;
  std::mutex mLayersLock;
  std::map<int32_t, QImage> mLayers;

  mutable std::mutex mLock;  // guards the rest
  QSize mRoom{0, 0};
  qreal mPixelRatio = 1;
  int mCoveredHeight = 0;
  FrameDescriptor mLast;  // what a plain surface shows, with its owner
  QSize mLastPixels;      // the size that it was made in
  std::unique_ptr<StoredPicture> mNewest;
  std::unique_ptr<StoredPicture> mSpare;
  QImage mSubtitle;
  bool mOpenSubtitle = true;
};
