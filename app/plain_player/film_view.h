#pragma once

#include <QImage>
#include <QWidget>
#include <map>
#include <mutex>

#include "media/component/hal/render_events.h"
#include "player/playercore/views/picture_converter.h"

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
  void updateSoon();

  PictureConverter mConverter;

  std::mutex mLock;  // guards the rest
  QSize mRoom;       // the widget's size in the screen's pixels
  QSize mShape;
  QImage mPicture;
  std::map<int32_t, QImage> mOverlays;  // by layer
};
