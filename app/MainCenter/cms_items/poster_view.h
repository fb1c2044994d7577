#pragma once

#include <QUrl>

#include "app/ComponentCenter/containers/hover_image_view.h"
#include "app/MainCenter/cms_items/near_window_view.h"

// A picture of a page that may hold a thousand. It is fetched when the view comes near the visible
// part of its window, kept in just the view's size, and let go when the view is far away again.
class PosterView : public MVHoverImageView, private NearWindowView {
 public:
  explicit PosterView(QWidget* parent = nullptr);

  void setPicture(const QUrl& url, const QString& placeholderName);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void review(qreal distance) override;
  void dropPicture();

  QUrl mUrl;
  QString mPlaceholderName;
  QSize mRequestedPixels;  // invalid while only the placeholder is shown
  int mPaintedTop = 0;     // in the window
};
