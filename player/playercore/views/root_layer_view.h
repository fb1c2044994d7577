#pragma once

#include <QTimer>
#include <QWidget>

#include <memory>

#include "player/playercore/contracts/scheme_player_view.h"

class DisplayLayer;
class FrameStore;

// The view of the software scheme player: the latest picture on black, in its own shape. The mouse
// passes through it.
class RootLayerView : public QWidget, public MXCoreSchemePlayerView {
 public:
  explicit RootLayerView(const QRect& frame = {0, 0, 0, 0});
  ~RootLayerView() override;

  // Takes the pictures, subtitles and size queries of the native threads.
  const std::shared_ptr<FrameStore>& frameStore() const { return mStore; }

  // The layer starts with the first picture.
  int32_t startPlay(int32_t /*width*/, int32_t /*height*/, bool /*hwuse*/) { return 0; }
  // Black until the next picture.
  void stopPlay();
  QRectF eaglFrameRect() const override { return geometry(); }
  void setCoveredHeight(int height) override;

 protected:
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;

 private:
  void showNews();
  void updateDisplayerLayerPosition();

  const std::shared_ptr<FrameStore> mStore;
  std::unique_ptr<DisplayLayer> displayLayer;
  bool started = false;
  QTimer mResizeEnd;
};
