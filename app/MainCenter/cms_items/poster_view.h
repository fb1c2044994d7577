#pragma once

#include <QUrl>

#include <optional>

#include "app/ComponentCenter/containers/hover_image_view.h"
#include "app/MainCenter/cms_items/near_window_view.h"

// A picture of a page that may hold a thousand. It is fetched when the view comes near the visible
// part of its window, the nearest first, and kept in just the view's size. It is let go when the
// view is far away again, and one that has not come yet as soon as the view is not near.
class PosterView : public MVHoverImageView, private NearWindowView {
 public:
  explicit PosterView(QWidget* parent = nullptr);
  ~PosterView() override;

  void setPicture(const QUrl& url, const QString& placeholderName);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  // One of the few loads that run at a time.
  class Turn {
   public:
    static bool isFree();
    Turn();
    ~Turn();
    Turn(const Turn&) = delete;
  };

  void review(qreal distance) override;
  void loadEnded(bool succeeded) override;
  void dropPicture();
  void showRecentPicture();

  QUrl mUrl;
  QString mPlaceholderName;
  QSize mRequestedPixels;  // invalid until the picture is asked for
  bool mHasPicture = false;
  bool mIsBlank = true;       // shows the placeholder, and was not painted yet
  std::optional<Turn> mTurn;  // while the picture is on its way
  int mPaintedTop = 0;        // in the window
};
