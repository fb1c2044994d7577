#pragma once

#include <QImage>
#include <QWidget>
#include <map>
#include <memory>
#include <mutex>

#include "media/component/hal/render_events.h"

struct SwsContext;

// The latest picture on black, in its own shape, with the subtitles over it.
class FilmView : public QWidget {
 public:
  explicit FilmView(QWidget* parent = nullptr);

  // Any thread may call these three, but one at a time shows pictures.
  void setShape(QSize shape);
  void showPicture(const FrameDescriptor& picture);
  void showOverlay(const OverlayPicture& overlay);

 protected:
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;

 private:
  QImage convert(const FrameDescriptor& picture, QSize size);
  void updateSoon();

  std::unique_ptr<SwsContext, void (*)(SwsContext*)> mScaler;

  std::mutex mLock;  // guards the rest
  QSize mRoom;       // the widget's size in the screen's pixels
  QSize mShape;
  QImage mPicture;
  std::map<int32_t, QImage> mOverlays;  // by layer
};
