#include "app/PlayCenter/popovers/animate_image_view.h"

#include <QPainter>

#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/views/play_look.h"

using namespace play_look;

namespace {

constexpr int kLastFrame = 50;
constexpr int kFadeInFrames = 10;
constexpr int kFramesMs = 3000;
constexpr int kSweepMs = 1500;
constexpr int kLineWidth = 2;
constexpr QSizeF kBadgeSize(190, 84);
constexpr int kBadgeFontSize = 52;

}  // namespace

PlayerAnimateImageView::PlayerAnimateImageView(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  mFrames.setKeyValues({{0, 0}, {1, kLastFrame}});
  mFrames.setDuration(kFramesMs);
  mSweep.setKeyValues({{0, 0.0}, {1, 1.0}});
  mSweep.setDuration(kSweepMs);
  for (auto* animation : {&mFrames, &mSweep})
    connect(animation, &QVariantAnimation::valueChanged, this, [this] { update(); });
  connect(&mFrames, &QVariantAnimation::finished, this, [this] { mSweep.start(); });
  connect(&mSweep, &QVariantAnimation::finished, this, [this] {
    if (mCompletionBlock) mCompletionBlock();
  });
}

void PlayerAnimateImageView::startAnimateWithCompletionHandler(std::function<void()> completion) {
  mCompletionBlock = std::move(completion);
  mFrames.start();
}

void PlayerAnimateImageView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.translate(mSweep.currentValue().toDouble() * width(), 0);
  painter.fillRect(rect(), withAlpha(Qt::black, 0.3));
  if (mSweep.state() == QAbstractAnimation::Running)
    painter.fillRect(0, 0, kLineWidth, height(), kHighlightBlue);
  drawFrame(painter, mFrames.currentValue().toInt());
}

void PlayerAnimateImageView::drawFrame(QPainter& painter, int frame) const {
  QRectF badge({}, kBadgeSize);
  badge.moveCenter(rect().center());
  const qreal glint = badge.left() + badge.width() * (2.0 * frame / kLastFrame - 0.5);
  QLinearGradient gold(glint - badge.width() / 4, 0, glint + badge.width() / 4, 0);
  gold.setStops({{0, kMembershipGold}, {0.5, Qt::white}, {1, kMembershipGold}});

  painter.setRenderHint(QPainter::Antialiasing);
  painter.setOpacity(std::min(1.0, double(frame) / kFadeInFrames));
  painter.setPen(QPen(gold, 4));
  painter.setFont(mv_yaheiBoldFontWithSize(kBadgeFontSize));
  painter.drawRoundedRect(badge, 14, 14);
  painter.drawText(badge, Qt::AlignCenter, "HDR");
}
