#pragma once

#include <QImage>
#include <QWidget>

// Frosted glass: shows what its parent and its lower siblings paint behind it, more saturated,
// blurred and under a colour.
class NUVBlurredView : public QWidget {
 public:
  explicit NUVBlurredView(QWidget* parent = nullptr);

  void setBlurRadius(qreal radius);
  qreal blurRadius() const { return mBlurRadius; }
  // 0 is grey, 1 changes nothing.
  void setSaturationFactor(qreal factor);
  qreal saturationFactor() const { return mSaturationFactor; }
  // An invalid colour leaves the one before.
  void setCoverColor(const QColor& color);
  QColor coverColor() const { return mCoverColor; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QImage backdrop() const;
  void filtersChanged();

  qreal mBlurRadius = 20;
  qreal mSaturationFactor = 2;
  QColor mCoverColor{255, 255, 255, 204};
  // The last backdrop and what the filters made of it.
  QImage mBackdrop;
  QImage mFiltered;
};
