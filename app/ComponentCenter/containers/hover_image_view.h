#pragma once

#include <QVariantAnimation>
#include <QWidget>

#include <functional>
#include <memory>

#include "app/ComponentCenter/containers/image_resize.h"
#include "app/kit/layer.h"
#include "sdk/kit/weak.h"

class GifAnimation;
class MVHoverImageView;

class MVHoverImageViewDelegate {
 public:
  virtual void mvHoverImageMouseDidEnter(MVHoverImageView* view) = 0;
  // Also comes when a view that the pointer is not over changes its size.
  virtual void mvHoverImageMouseDidExit(MVHoverImageView* view) = 0;

 protected:
  ~MVHoverImageViewDelegate() = default;
};

// The picture of a content item. It fills the view, grows under the pointer and can be clicked.
// It is always the one set last: each new picture ends the load and the animation before it.
class MVHoverImageView : public QWidget {
 public:
  // With any other value the picture keeps its size.
  enum class AnimationType : unsigned { Immediate = 0, Animated = 1 };

  explicit MVHoverImageView(QWidget* parent = nullptr);
  ~MVHoverImageView() override;

  void setImage(const QPixmap& image);
  // Of a GIF, the present frame.
  QPixmap image() const { return mImage; }
  // The placeholder stays when the load fails. A GIF is played.
  // With `pixels` no more than these are kept of a still picture.
  void sd_setImageWithURL(const QUrl& url, const QPixmap& placeholder = {},
                          const QSize& pixels = {});
  void obx_setResizedImageWithURL(const QUrl& url, const QPixmap& placeholder,
                                  const MVOBXImageResizeConfig& config);

  void setCornerRadius(qreal radius);
  // Whether the pointing hand shows over it.
  void setChangedCursor(bool changed);
  bool imageIsMagnified() const { return mImageIsMagnified; }

  AnimationType animationType = AnimationType::Animated;
  bool enableImageMagnify = true;
  qreal imageMagnification = 1.1;
  // Runs when the button is let go, wherever the pointer is by then.
  std::function<void()> clickBlock;
  kit::Weak<MVHoverImageViewDelegate> delegate;

 protected:
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

  // Of the picture that was asked for last. It may still come after a failure.
  virtual void loadEnded(bool /*succeeded*/) {}
  // Frees what the next painting makes again.
  void dropLook() { mLook = {}; }
  // A load goes on meanwhile.
  void showFrame(const QPixmap& frame);

 private:
  void changeLook();
  QPixmap drawLook() const;
  void mouseEntered();
  void mouseExited();
  void magnify(bool magnified);
  void setScale(qreal scale);

  QPixmap mImage;
  QPixmap mLook;  // the image as it is painted; null until then
  kit::Layer mLocalLayer;
  std::unique_ptr<QObject> mLoad;  // the answer comes only while it lives
  std::unique_ptr<GifAnimation> mGif;
  bool mImageIsMagnified = false;
  qreal mScale = 1;
  QVariantAnimation mZoom;
};
