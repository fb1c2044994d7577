/*
 * Carries pictures and subtitles from the delivering threads to the main thread. A frame is copied
 * or converted without mLock into a spare picture, swapped in as the newest and announced by a
 * posted change; the main thread then takes it and hands its old picture back as the next spare.
 * For a plain surface the last frame stays here with its owner, so that it can be converted again
 * when the room changes.
 */
#include "player/playercore/views/frame_store.h"

#include <QPainter>

#include "media/component/hal/picture_planes.h"
#include "media/platform/pixel_buffer.h"
#include "sdk/kit/serial_queue.h"

namespace {

QSizeF shapeOf(const FrameDescriptor& frame) {
  constexpr double kMostDistorted = 16;  // beyond that the file is wrong
  // Zero and NaN fail this too, and the pixels then count as square. 720x576 at 0.8 gives a shape
  // of 576x576.
  const bool credible =
      frame.pixelAspect > 1 / kMostDistorted && frame.pixelAspect < kMostDistorted;
  const QSizeF shape(frame.width * (credible ? frame.pixelAspect : 1), frame.height);
  return isTurnedOver(frame) ? shape.transposed() : shape;
}

// The last row of a plane need not have its padding.
size_t planeBytes(const FrameDescriptor& frame, int plane) {
  const size_t width = plane == 0 ? frame.width : (frame.width + 1) / 2;
  const size_t rows = plane == 0 ? frame.height : (frame.height + 1) / 2;
  // 361 rows of 641 bytes at a stride of 680 take 680 * 360 + 641 = 245441 bytes; a full last row
  // could reach past the end of the source.
  return frame.strides[plane] * (rows - 1) + width;
}

void keepPlanes(const FrameDescriptor& frame, StoredPicture& picture) {
  picture.frame = frame;
  if (frame.deep) {
    if (!ToEightBits(&picture.frame)) picture.frame = {};
    return;
  }
  if (frame.kind == FRAME_KIND_PIXEL_BUFFER) {
    // The copied plane pointers still lead into this buffer, so the picture has to hold it.
    picture.pixelbuffer = static_cast<PixelBuffer*>(frame.data)->Retain();
    return;
  }
  // Sized once for all three planes before a pointer is taken, since growing later could move the
  // memory.
  picture.imageData.resize(planeBytes(frame, 0) + planeBytes(frame, 1) + planeBytes(frame, 2));
  uint8_t* next = picture.imageData.data();
  for (int plane = 0; plane < 3; ++plane) {
    picture.frame.planes[plane] = next;
    next = std::copy_n(frame.planes[plane], planeBytes(frame, plane), next);
  }
}

QImage imageOwning(OverlayPicture& overlay) {
  if (overlay.width < 1 || overlay.height < 1) return {};
  // Starting with size_t keeps the product from overflowing int.
  if (overlay.pixels.size() < size_t{4} * overlay.width * overlay.height) return {};
  using Pixels = std::vector<uint8_t>;
  // The image uses these bytes in place; Qt runs the cleanup, which deletes the vector, when the
  // last image sharing them is gone.
  auto* const pixels = new Pixels(std::move(overlay.pixels));
  return QImage(
      pixels->data(), overlay.width, overlay.height, QImage::Format_RGBA8888,
      [](void* owned) { delete static_cast<Pixels*>(owned); }, pixels);
}

QImage merged(const std::map<int32_t, QImage>& layers) {
  QImage all;
  for (const auto& [number, layer] : layers) {
    if (all.isNull()) {
      // This shares the layer's pixels. Painting on it below detaches it first, so the stored
      // layer stays as it came.
      all = layer;
    } else if (!layer.isNull()) {
      // The map is in order of number, so higher layers lie on top, stretched to the size of the
      // first.
      QPainter(&all).drawImage(all.rect(), layer);
    }
  }
  return all;
}

}  // namespace

QRect aspectFit(QSizeF shape, QSize room) {
  if (shape.isEmpty()) return {{}, room};
  // A shape of 641x361 in a room of 641x481 keeps its size and starts at y = (481 - 361) / 2 = 60.
  const QSize size = shape.scaled(room, Qt::KeepAspectRatio).toSize();
  return {{(room.width() - size.width()) / 2, (room.height() - size.height()) / 2}, size};
}

void FrameStore::renderFrame(const FrameDescriptor& frame) {
  if (!frame.planes[0] || frame.width < 1 || frame.height < 1) return;
  if (awaitsRoom(frame)) return;
  std::unique_ptr<StoredPicture> picture = takeSpare();
  picture->shape = shapeOf(frame);
  if (mKind == SurfaceKind::kOpenGL) {
    keepPlanes(frame, *picture);
  } else if (!convert(frame, *picture)) {
    return;
  }
  {
    const std::scoped_lock lock(mLock);
    // Now `picture` is the previous newest one, or null if that was taken. An untaken one becomes
    // the spare, and the spare it displaces is freed after the lock is released.
    mNewest.swap(picture);
    if (picture) mSpare.swap(picture);
    mLast = frame;
    mLastPixels = mNewest->image.size();
    // The surface scales its own copy, so the source need not be kept; without an owner
    // fitLastPicture() does nothing.
    if (mKind == SurfaceKind::kOpenGL) mLast.owner = nullptr;
  }
  postChange();
}

bool FrameStore::awaitsRoom(const FrameDescriptor& frame) {
  const std::scoped_lock lock(mLock);
  // Without an owner nothing would keep the planes until there is room, so such a frame is
  // converted at once.
  if (mKind == SurfaceKind::kOpenGL || !frame.owner || !mRoom.isEmpty()) return false;
  mLast = frame;
  mLastPixels = {};
  return true;
}

std::unique_ptr<StoredPicture> FrameStore::takeSpare() {
  std::unique_lock lock(mLock);
  std::unique_ptr<StoredPicture> picture = std::move(mSpare);
  lock.unlock();
  if (!picture) return std::make_unique<StoredPicture>();
  picture->pixelbuffer.reset();
  return picture;
}

bool FrameStore::convert(const FrameDescriptor& frame, StoredPicture& picture) {
  std::unique_lock lock(mLock);
  QSize size = pixelsFor(picture.shape);
  lock.unlock();
  // A view without a size gets one later, when this may be the only picture of a paused film.
  if (size.isEmpty()) size = picture.shape.toSize();
  const std::scoped_lock converting(mConverterLock);
  return mConverter.convert(frame, size, picture.image);
}

void FrameStore::setSubtitle(OverlayPicture& overlay) {
  {
    // This lock comes before mLock. The painting is finished before mLock is taken, so
    // getSubtitle() waits for no more than the swap.
    const std::scoped_lock merging(mLayersLock);
    mLayers[overlay.layer] = imageOwning(overlay);
    QImage all = merged(mLayers);
    const std::scoped_lock lock(mLock);
    mSubtitle.swap(all);
  }
  postChange();
}

void FrameStore::openSubtitle(bool open) {
  {
    const std::scoped_lock lock(mLock);
    mOpenSubtitle = open;
  }
  postChange();
}

DisplaySize FrameStore::getViewInfo() const {
  const std::scoped_lock lock(mLock);
  const QRect place = aspectFit(shapeOf(mLast), mRoom);
  // With a room of 641x481, a picture at y 60 to 420 and 100 covered, this is 421 - 381 = 40 rows,
  // a share of 40 / 361.
  const int covered = place.bottom() + 1 - (mRoom.height() - mCoveredHeight);
  return {mRoom.width(), mRoom.height(),
          place.isEmpty() ? 0 : std::max(covered, 0) / double(place.height())};
}

QSizeF FrameStore::shape() const {
  const std::scoped_lock lock(mLock);
  return shapeOf(mLast);
}

void FrameStore::setCoveredHeight(int height) {
  const std::scoped_lock lock(mLock);
  mCoveredHeight = height;
}

void FrameStore::fitLastPicture() {
  std::unique_lock lock(mLock);
  if (!mLast.owner || mLastPixels == pixelsFor(shapeOf(mLast))) return;
  lock.unlock();
  mFitting.async([self = shared_from_this()] {
    std::unique_lock locked(self->mLock);
    const FrameDescriptor last = self->mLast;
    locked.unlock();
    // clear() may have run since this was queued.
    if (!last.owner) return;
    auto picture = std::make_unique<StoredPicture>();
    picture->shape = shapeOf(last);
    if (!self->convert(last, *picture)) return;
    locked.lock();
    if (self->mLast.owner != last.owner) return;  // the film plays on
    self->mLastPixels = picture->image.size();
    self->mNewest = std::move(picture);
    locked.unlock();
    self->postChange();
  });
}

void FrameStore::setRoom(QSize size, qreal pixelRatio) {
  const std::scoped_lock lock(mLock);
  mRoom = size;
  mPixelRatio = pixelRatio;
}

void FrameStore::takePicture(std::unique_ptr<StoredPicture>& picture) {
  const std::scoped_lock lock(mLock);
  if (!mNewest) return;
  if (picture) mSpare = std::move(picture);
  picture = std::move(mNewest);
  ++mTakenPictures;
}

QImage FrameStore::getSubtitle() const {
  const std::scoped_lock lock(mLock);
  // Layers are still merged while subtitles are closed, so opening them shows the current ones at
  // once.
  return mOpenSubtitle ? mSubtitle : QImage();
}

void FrameStore::clear() {
  const std::scoped_lock lock(mLayersLock, mLock);
  mLayers.clear();
  mSubtitle = {};
  mLast = {};
  mNewest.reset();
  mSpare.reset();
}

void FrameStore::postChange() {
  // While a call is pending, further changes rely on it.
  if (mChangePosted.exchange(true)) return;
  kit::postToMain([weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self) return;
    // Reset before the callback, so that a change arriving during it posts another call.
    self->mChangePosted = false;
    if (self->onChange) self->onChange();
  });
}
