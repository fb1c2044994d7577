#pragma once

#include <QImage>
#include <QObject>

#include <memory>

class FrameStore;
class QWidget;
struct StoredPicture;

// The picture and the subtitles that are on screen, and the surface that draws them: a child of the
// view, redrawn only when one of them or its size changes. Main thread only.
class DisplayLayer : public QObject {
 public:
  DisplayLayer(std::shared_ptr<FrameStore> store, QWidget* view);
  ~DisplayLayer() override;

  // Takes what is new in the store.
  void refresh();
  bool canDraw() const { return mPicture != nullptr; }
  void startPlay();
  void setFrame(const QRect& frame);

  // Only when it can draw.
  const StoredPicture& getData() const { return *mPicture; }
  // Null for none.
  const QImage& getSubtitle() const { return mSubtitle; }

 private:
  class OpenGLSurface;
  class PlainSurface;

  void fallBackToPlainSurface();

  const std::shared_ptr<FrameStore> mStore;
  std::unique_ptr<StoredPicture> mPicture;
  QImage mSubtitle;
  std::unique_ptr<QWidget> mSurface;
};
