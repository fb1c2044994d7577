#pragma once

#include <QWidget>

// The bubble that tells how the loading of a page goes.
class CMSLoadTipView : public QWidget {
 public:
  enum State : unsigned { kLoading = 0, kUpdated = 1, kFailed = 2 };

  explicit CMSLoadTipView(QWidget* parent = nullptr);

  // Any other state changes nothing.
  void showLoadState(unsigned state);
  QString loadTip() const { return mLoadTip; }

 private:
  void paintEvent(QPaintEvent*) override;

  QString mLoadTip;
};
