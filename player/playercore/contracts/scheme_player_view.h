#pragma once

#include <QRectF>

#include <cstdint>

#include "sdk/kit/weak.h"

// The owner of a scheme player's view.
class MXCoreAVPlayerViewDelegate {
 public:
  virtual ~MXCoreAVPlayerViewDelegate() = default;
  // In the coordinates of the view's parent.
  virtual void videoFrameSwitchTo(const QRectF& frame, const QRectF& oldFrame) = 0;
};

// What the widget of a scheme player may offer. Main thread only.
class MXCoreSchemePlayerView {
 public:
  virtual ~MXCoreSchemePlayerView() = default;

  virtual void disableRender() {}
  virtual void enableRender() {}
  virtual void deinit() {}
  virtual uint64_t gravity() const { return 0; }
  virtual void setGravity(uint64_t) {}
  // Where the picture is.
  virtual QRectF eaglFrameRect() const { return {}; }
  virtual void setCurrentIsPlayingVideo(bool) {}
  // What covers the view from below. Subtitles stand above it.
  virtual void setCoveredHeight(int) {}

  virtual void setRotationMatrix(const float*, int64_t /*length*/) {}
  virtual void setSpheer(bool) {}
  virtual void setGyroscope(bool) {}
  virtual void setSpheerNormalized(bool) {}
  virtual void setYellowLine(bool) {}
  virtual void setNeedSightEnhance(bool) {}
  virtual void setNeedSightEnhanceStatus(bool) {}
  virtual void setVRMode(bool) {}
  virtual void setVRModelVertical(bool) {}

  kit::Weak<MXCoreAVPlayerViewDelegate> delegate;
};
