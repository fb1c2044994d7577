#pragma once

#include <QPointer>
#include <QWidget>

class TopCoverWindowController;

// Asks whether a campaign is to be shown to the signed-in viewer, and shows it. Main thread only.
class TopCoverManage {
 public:
  static TopCoverManage* shareInstance();

  // Nothing is shown once the window is gone.
  void RequestService(QWidget* baseWindow);
  bool isTopCoverShow() const;
  // As its close button does.
  void closeTopCover();

  TopCoverWindowController* tcWC() const;

 private:
  void takeStrategy(const QVariant& answer, QWidget* baseWindow);
  void offer(const QVariantMap& campaign, QWidget* baseWindow);

  QPointer<TopCoverWindowController> mTcWC;  // a child of its base window
};
