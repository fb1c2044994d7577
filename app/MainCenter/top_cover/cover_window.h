#pragma once

#include <QPointer>
#include <QWidget>

// The rounded, dark veil behind a campaign.
class TopCoverView : public QWidget {
 public:
  static constexpr int kInset = 4;

  using QWidget::QWidget;

 private:
  void paintEvent(QPaintEvent*) override;
};

// A window without a frame that lies over another one and follows it. It shows one card in its
// middle; where windows can't be translucent, nothing but that card.
class TopCoverWindow : public QWidget {
 public:
  // The base window may be null, and does not own this one.
  explicit TopCoverWindow(QWidget* baseWindow);

  // A child of this window. Call it again when the card needs another size.
  void showCard(QWidget* card);

 private:
  bool eventFilter(QObject* baseWindow, QEvent* event) override;
  void follow();

  const QPointer<QWidget> mBaseWindow;
  TopCoverView* const mBacking;
  QWidget* mCard = nullptr;
};
