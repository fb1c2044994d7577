#pragma once

#include <QPointer>
#include <QWidget>

#include "player/playercore/contracts/player_codes.h"

class MXCoreSchemePlayerView;

// Hosts the view of the current scheme player, and keeps it as large as itself.
class MXCorePlayerView : public QWidget {
 public:
  explicit MXCorePlayerView(QWidget* parent = nullptr);

  QWidget* schemePlayerView() const { return mSchemePlayerView; }
  // Owns the view from now on, and deletes the one before it. Null leaves it empty.
  void setSchemePlayerView(QWidget* view);
  void resizeSchemePlayerViewWithRect(const QRect& rect);
  QRectF playerViewRect() const;

  uint64_t gravity() const { return mVideoGravity; }
  void setGravity(uint64_t gravity);
  // Only kept: the hosted view always fills the container.
  float scale() const { return mScale; }
  void setScale(float scale);

  // For the view of each item to come, too.
  void setCoveredHeight(int height);

  void disableRender();
  void enableRender();

 protected:
  void resizeEvent(QResizeEvent*) override { resizeSchemePlayerViewWithRect(rect()); }

 private:
  MXCoreSchemePlayerView* hosted() const;

  QPointer<QWidget> mSchemePlayerView;
  uint64_t mVideoGravity = kGravityAspectFit;
  float mScale = 1;
  int mCoveredHeight = 0;
};
