#pragma once

#include <QVariantAnimation>
#include <QWidget>

#include <functional>

// The badge that greets an HDR quality: it shines over the dimmed picture, and then slides away to
// the right behind a thin line.
class PlayerAnimateImageView : public QWidget {
 public:
  explicit PlayerAnimateImageView(QWidget* parent = nullptr);

  void startAnimateWithCompletionHandler(std::function<void()> completion);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void drawFrame(QPainter& painter, int frame) const;

  QVariantAnimation mFrames;
  QVariantAnimation mSweep;
  std::function<void()> mCompletionBlock;
};
