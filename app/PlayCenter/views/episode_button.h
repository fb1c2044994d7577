#pragma once

#include <QAbstractButton>
#include <QPixmap>

// An episode of a grid: its title on a picture for each state, with a badge in the corner. The
// pictures are stretched over the button. It emits clicked().
class EpisodeBtn : public QAbstractButton {
 public:
  EpisodeBtn(const QRect& frame, const QPixmap& img, QWidget* parent = nullptr);

  void setSelected(bool selected);
  bool selected() const { return mSelected; }
  // What it shows while it is not selected, until the pointer enters or leaves.
  void setImage(const QPixmap& image);

  // Changes show with the next painting.
  int32_t index = 0;
  bool singleStype = false;  // a click does not toggle `selected`
  bool midTextAlignment = true;
  QPixmap norImage;
  QPixmap highImage;
  QPixmap selectedImage;
  QPixmap cornerImage;
  QPixmap backImage;  // only kept
  QColor normalTextColor = Qt::black;
  QColor highTextColor{0x2F, 0xB3, 0xFF};
  QColor selectedTextColor = Qt::white;

 protected:
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  QColor titleColor() const;

  QPixmap mImage;
  bool mSelected = false;
};
