/*
 * Draws the playing position with a knob and a trial mark, and turns pointer input into seek
 * requests for the delegate. A drag moves the knob at once but restarts a one-shot timer with each
 * step, while a click on the backing view stops that timer and seeks directly. Both ways leave
 * their target in mSeekFraction, which seekTimeOut reads, so it must be set before that runs.
 */
#include "app/PlayCenter/control_bar/progress_view.h"

#include <QLabel>
#include <QMouseEvent>

#include "app/PlayCenter/views/play_look.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr QSize kKnobSize(10, 10);
constexpr QSize kMarkSize(6, 8);
// Half the 10-pixel knob. With the backing view moved in by 5 pixels, a knob whose left edge has
// the x of a point in the backing is centred on that point.
constexpr int kInset = kKnobSize.width() / 2;
constexpr int kSeekPauseMs = 500;

}  // namespace

MVProgressView::MVProgressView(QWidget* parent)
    : QWidget(parent),
      backingView(new MVProgressBackingView(this)),
      mSliderIcon(new QLabel(this)),
      mSignSliderIcon(new QLabel(this)) {
  backingView->delegate = this;
  setUpOneShot(mSeekTimer, kSeekPauseMs, [this] { seekTimeOut(); });
  initUI();
}

void MVProgressView::initUI() {
  setMouseTracking(true);
  mSliderIcon->setPixmap(kit::image("slider"));
  mSliderIcon->resize(kKnobSize);
  mSliderIcon->setAttribute(Qt::WA_TransparentForMouseEvents);
  mSignSliderIcon->setPixmap(kit::image("process_pause_sign"));
  mSignSliderIcon->resize(kMarkSize);
  // Without tracking, moves over the mark with no button held would not arrive, and the bar would
  // lose the pointer there.
  mSignSliderIcon->setMouseTracking(true);
  mSignSliderIcon->hide();
}

// Runs on each resize and each new position. The mark is kept as a fraction so that it can be
// placed afresh: 0.25 in a bar 400 pixels wide puts its left edge at 100.
void MVProgressView::placeSubviews() {
  backingView->setGeometry(rect().adjusted(kInset, 0, -kInset, 0));
  mSliderIcon->move(int(backingView->currentPlayPoint()), (height() - kKnobSize.height()) / 2);
  mSignSliderIcon->move(int(mTrialFraction * width()), (height() - kMarkSize.height()) / 2);
}

void MVProgressView::initData() {
  setCacheDoubleValue(0);
  setPlayDoubleValue(0);
}

void MVProgressView::resetProgress() {
  mSeekTimer.stop();
  initData();
  mSignSliderIcon->hide();
}

void MVProgressView::setPlayDoubleValue(double fraction) {
  backingView->setPlayDoubleValue(fraction);
  placeSubviews();
}

void MVProgressView::showTestSeeSign(double fraction, double trialSeconds) {
  mTrialFraction = std::clamp(fraction, 0.0, 1.0);
  placeSubviews();
  mSignSliderIcon->setToolTip(QString("您可以免费试看%1分钟,请到官网购买会员或观影券后继续观看")
                                  .arg(MVHD_asInt(trialSeconds / 60)));
  mSignSliderIcon->show();
}

void MVProgressView::progressBackingViewPlayPointDidChange(MVProgressBackingView*,
                                                           double fraction) {
  // Otherwise the waiting seek of an earlier drag would follow the click.
  mSeekTimer.stop();
  mSeekFraction = std::min(fraction, 1.0);
  setPlayDoubleValue(mSeekFraction);
  seekTimeOut();
}

void MVProgressView::mouseMoveEvent(QMouseEvent* event) {
  if (event->buttons().testFlag(Qt::LeftButton))
    startSeekTimeOut(progressValue(event->globalPosition()));
  event->ignore();  // The control bar shows the time under the pointer.
}

void MVProgressView::startSeekTimeOut(double fraction) {
  mSeekFraction = std::clamp(fraction, 0.0, 1.0);
  setPlayDoubleValue(mSeekFraction);
  qDebug("startSeekTimeOut: %g", mSeekFraction);
  // Starting a running timer begins its wait anew. Drag steps at 0, 300 and 600 ms thus lead to
  // one seek, at about 1100 ms.
  mSeekTimer.start();
}

void MVProgressView::seekAtOnce() {
  // With nothing pending, mSeekFraction holds an old target, and going on would seek there again.
  if (!isSeeking()) return;
  mSeekTimer.stop();
  seekTimeOut();
}

void MVProgressView::seekTimeOut() {
  if (delegate) delegate->progressSeekToDouble(mSeekFraction);
}
