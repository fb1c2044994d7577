#pragma once

#include <QLabel>
#include <QPointer>

#include <functional>
#include <optional>

#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/controls/text_views.h"

class NUVBlurredView;

// A picture that can lie behind frosted glass.
class NUVImageMaskView : public QWidget {
 public:
  using QWidget::QWidget;

  void setImage(const QPixmap& image);
  void setHasBlur(bool hasBlur);
  bool hasBlur() const { return mHasBlur; }
  // Null until setHasBlur is first called.
  NUVBlurredView* blurredView() const { return mBlurredView; }

  ContentGravity contentGravity = ContentGravity::ResizeAspectFill;  // read with the first image
  bool invertedImage = false;  // read with each image: from then on they stand on their heads
  // These three are read when the glass is made. 0 and an invalid colour leave it its own.
  qreal blurRadius = 0;
  qreal saturationFactor = 0;
  QColor coverColor;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;

 private:
  struct ContentLayer {
    ContentGravity gravity;
    QPixmap image = {};
    bool inverted = false;
  };

  void addBlurredView();

  std::optional<ContentLayer> mContentLayer;
  NUVBlurredView* mBlurredView = nullptr;
  bool mHasBlur = false;
};

// A picture with the pointing hand over it. Its click fires when the mouse button goes down.
class NSImageViewWithClick : public QLabel {
 public:
  using Action = std::function<void(NSImageViewWithClick* sender)>;

  using QLabel::QLabel;

  // The action runs only while the target lives.
  void addTaget(QObject* target, Action selector);

  QPointer<QObject> aController;
  Action aSelector;

 protected:
  void enterEvent(QEnterEvent*) override { setCursor(Qt::PointingHandCursor); }
  void leaveEvent(QEvent*) override { setCursor(Qt::ArrowCursor); }
  void mousePressEvent(QMouseEvent* event) override;
};

// A label with a picture stretched over it and its text.
class ImageTextFiled : public MVTextField {
 public:
  using MVTextField::MVTextField;

  void setBackImage(const QPixmap& image);
  QPixmap backImage() const { return mBackImage; }

 protected:
  void drawWithFrame(QPainter& painter, const QRect& frame) override;

 private:
  QPixmap mBackImage;
};
