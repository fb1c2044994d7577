#pragma once

#include <functional>

#include "app/PlayCenter/views/backgrounds.h"

class MVImageButton;
class MVTextField;
class QLabel;

// Tells which video the next button leads to.
class NUVNextTipViewController : public MVView {
 public:
  explicit NUVNextTipViewController(QWidget* parent = nullptr);

  void loadWithImageURL(const QString& imageUrl, const QString& title, const QString& subtitleText);
  // Of a download, which has it on the disk.
  void showPicture(const QPixmap& picture);

  std::function<void()> clickBlock;
  QLabel* const imageView;  // one point wide until its picture has come
  MVTextField* const nextTitle;
  MVTextField* const subtitle;

 protected:
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent*) override {}
};

// One line about a switch of quality or language.
class PlayMessageView : public QWidget {
 public:
  explicit PlayMessageView(QWidget* parent = nullptr);

  // Takes the emphasis as it is at that moment.
  void setShowtext(const QString& text);
  QString showtext() const { return mShowtext; }

  QString emphasisText;
  QColor emphasisColor;

 private:
  QLabel* const mTextField;
  QString mShowtext;
};

// Says that a quality is for members, and offers the membership.
class PlayBuyVipNotiView : public PlayPanelView {
 public:
  explicit PlayBuyVipNotiView(QWidget* parent = nullptr);

  void setQualityText(const QString& title);
  void setVipClickBlock(std::function<void()> block) { mVipBlock = std::move(block); }
  void vipButtonClick();

  MVTextField* const firstTextField;
  MVImageButton* const vipButton;

 private:
  std::function<void()> mVipBlock;
};

// Covers the picture while a video loads.
class MediaStartViewController : public QWidget {
 public:
  explicit MediaStartViewController(QWidget* parent = nullptr);

 protected:
  void paintEvent(QPaintEvent* event) override;
};
