/*
 * Shows the state of a page's load above the page area: a ring turns while it runs, and a tip
 * slides in from the top and leaves about a second after the end. startLoading begins this,
 * endLoading or errorLoading finishes it, and remove clears it without a slide. One animation
 * moves the tip both ways, and its end value decides whether the tip stays or is hidden
 * afterwards.
 */
#include "app/MainCenter/cms_page/load_indicator.h"

#include <QEvent>

#include "app/ComponentCenter/controls/status_views.h"
#include "app/MainCenter/cms_modules/load_tip_view.h"

namespace {

constexpr int kSlideMs = 500;
constexpr int kShownMs = 1000;
constexpr int kHiddenTop = -40;

}  // namespace

LoadIndicator::LoadIndicator(QWidget* area)
    : QObject(area),
      cmsLoadTipView(new CMSLoadTipView(area)),
      loadingView(new LoadingView(area)),
      mArea(area) {
  loadingView->setAttribute(Qt::WA_TransparentForMouseEvents);
  mSlide.setDuration(kSlideMs);
  mSlide.setEasingCurve(QEasingCurve::InOutQuad);
  // Setting the start or end value of a stopped animation can emit valueChanged too, and without
  // the check the tip would jump.
  connect(&mSlide, &QVariantAnimation::valueChanged, this, [this](const QVariant& top) {
    if (mSlide.state() == QAbstractAnimation::Running)
      cmsLoadTipView->move(cmsLoadTipView->x(), top.toInt());
  });
  // Qt emits finished only when an animation runs to its end, not on stop(), so a tip that is
  // turned round midway is not hidden.
  connect(&mSlide, &QVariantAnimation::finished, this,
          [this] { cmsLoadTipView->setHidden(mSlide.endValue() == kHiddenTop); });
  mExitDelay.setSingleShot(true);
  mExitDelay.callOnTimeout(this, [this] { slideTipTo(kHiddenTop); });
  area->installEventFilter(this);
  remove();
}

void LoadIndicator::startLoading() {
  cmsLoadTipView->showLoadState(CMSLoadTipView::kLoading);
  showLoadingTip();
  loadingView->startAnimating();
  loadingView->raise();
  loadingView->show();
}

void LoadIndicator::endLoading() {
  cmsLoadTipView->showLoadState(CMSLoadTipView::kUpdated);
  showLoadingTip();
  loadingViewDisapperAnimation();
}

void LoadIndicator::errorLoading() {
  cmsLoadTipView->showLoadState(CMSLoadTipView::kFailed);
  loadingViewDisapperAnimation();
}

void LoadIndicator::remove() {
  mSlide.stop();
  mExitDelay.stop();
  cmsLoadTipView->hide();
  loadingView->stopAnimating();
  loadingView->hide();
}

void LoadIndicator::showLoadingTip() {
  mExitDelay.stop();
  // A hidden tip starts just above the edge; place() then sets its x and keeps this y.
  if (cmsLoadTipView->isHidden()) cmsLoadTipView->move(0, -cmsLoadTipView->height());
  place();
  cmsLoadTipView->raise();
  cmsLoadTipView->show();
  // A slide that is on its way to 0 already goes on undisturbed. One that is leaving is turned
  // round.
  if (mSlide.state() != QAbstractAnimation::Running || mSlide.endValue() != 0) slideTipTo(0);
}

void LoadIndicator::loadingViewDisapperAnimation() {
  loadingView->stopAnimating();
  loadingView->hide();
  if (!cmsLoadTipView->isHidden()) mExitDelay.start(kShownMs);
}

// Starts from where the tip is now, so a change of direction midway shows no jump.
void LoadIndicator::slideTipTo(int top) {
  mSlide.stop();
  mSlide.setStartValue(cmsLoadTipView->y());
  mSlide.setEndValue(top);
  mSlide.start();
}

bool LoadIndicator::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Resize) place();
  return false;
}

void LoadIndicator::place() {
  cmsLoadTipView->move((mArea->width() - cmsLoadTipView->width()) / 2, cmsLoadTipView->y());
  loadingView->move((mArea->width() - loadingView->width()) / 2,
                    (mArea->height() - loadingView->height()) / 2);
}
