#pragma once

#include <QWidget>

// A bar for the used share of the disk that the downloads go to.
class HardDiskSpaceView : public QWidget {
 public:
  using QWidget::QWidget;

  // Measures again, and returns what is free as a text.
  QString updateSysSpace();

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  double mUsedShare = 0;
};
