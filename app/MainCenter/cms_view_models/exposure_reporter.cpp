/*
 * Reports what is visible once scrolling has rested. The end of a scroll starts a single-shot
 * timer, whose timeout calls the delegate's report action with this object, so that the delegate
 * can add what it reported to the shared set. A new scroll stops the timer before that.
 */
#include "app/MainCenter/cms_view_models/exposure_reporter.h"

MVPageExposureReporter* MVPageExposureReporter::sharedInstance() {
  static auto* reporter = new MVPageExposureReporter;
  return reporter;
}

MVPageExposureReporter::MVPageExposureReporter() {
  mDelay.setSingleShot(true);
  mDelay.callOnTimeout(this, &MVPageExposureReporter::doReport);
}

void MVPageExposureReporter::setScrollExposureDelegate(
    kit::Weak<MVScrollExposureDelegate> delegate) {
  mScrollExposureDelegate = delegate;
  if (delegate && delegate->mv_relatedScrollView())
    delegate->mv_relatedScrollView()->delegate = this;
}

void MVPageExposureReporter::scrollViewDidEndScroll(MVScrollView*) {
  // Asked before the wait, not again when it ends.
  if (mScrollExposureDelegate && mScrollExposureDelegate->mv_shouldReport())
    mDelay.start(exposureTime);
}

void MVPageExposureReporter::doReport() {
  if (mScrollExposureDelegate) mScrollExposureDelegate->mv_reportAction(this);
}

void MVPageExposureReporter::addNewReportObjectWithSpms(const QStringList& spms) {
  for (const QString& spm : spms) mReportedObjs.insert(spm);
}

void MVPageExposureReporter::addNewReportObjectWithItemViewModels(const ItemViewModels& items) {
  for (const ItemViewModel& item : items) {
    if (!item->spmString.isNull()) mReportedObjs.insert(item->spmString);
  }
}
