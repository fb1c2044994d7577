#pragma once

#include <QVariantMap>

#include "app/ComponentCenter/controls/views.h"
#include "sdk/kit/weak.h"

class MVImageButton;
class MVTextField;
class QLabel;

class MXCoreWirelessPlayerViewDelegate {
 public:
  virtual void wirelessPlayerExtend(const QVariantMap&) {}
  virtual void wirelessStopPlay() {}
  // From 0 to 1.
  virtual void wirelessChangeVolume(double) {}
  virtual void wirelessRetryPlay() {}

 protected:
  ~MXCoreWirelessPlayerViewDelegate() = default;
};

// Covers the picture during a cast: it tells how that goes, and offers to stop or to try again.
class MXCoreWirelessPlayerView : public MVView {
 public:
  enum Mode : int64_t { kConnecting = 0, kCasting = 1, kFailed = 2 };

  // It is black.
  MXCoreWirelessPlayerView(const QString& device, int64_t playerType);
  // It is clear.
  explicit MXCoreWirelessPlayerView(const QString& device);

  void changeViewMode(Mode mode);
  Mode curViewMode() const { return mCurViewMode; }
  // The state line names the device from now on, whatever the mode.
  void setDeviceName(const QString& name);
  QString deviceName() const { return mDevice; }
  // What it says stands in the middle of the rest.
  void leaveRoom(int atRight);
  // A new cast begins: back to connecting.
  void setCurPlayerType(int64_t playerType);
  void setCurVideoQuality(int64_t) {}
  void setCurPageName(const QString& pageName, const QString& videoId);
  void changeVolume(double volume, bool sendToTV);
  void stopButtonClick();
  void retryButtonClick();

  kit::Weak<MXCoreWirelessPlayerViewDelegate> delegate;
  bool isFromLivePage = false;
  bool isNeedHideQualityButton = false;
  int64_t nowPlayerType = 0;

  QWidget* const containerView;
  MVTextField* const projStateTextField;
  QLabel* const alertImageView;
  MVImageButton* const stopButton;
  MVImageButton* const retryButton;

 protected:
  void mouseReleaseEvent(QMouseEvent*) override {}
  void resizeEvent(QResizeEvent*) override { fitStateLine(); }

 private:
  void createWidget(int64_t playerType);
  void placeButtons();
  void fitStateLine();
  void showState(const QString& text, const QColor& color);
  void showDevice();

  QString mDevice;
  Mode mCurViewMode = kConnecting;
};
