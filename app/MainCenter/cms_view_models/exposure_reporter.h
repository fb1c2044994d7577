#pragma once

#include <QSet>
#include <QTimer>

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/MainCenter/cms_view_models/item_view_model.h"

class MVPageExposureReporter;

class MVScrollExposureDelegate {
 public:
  virtual MVScrollView* mv_relatedScrollView() = 0;
  virtual bool mv_shouldReport() = 0;
  virtual void mv_reportAction(MVPageExposureReporter* reporter) = 0;

 protected:
  ~MVScrollExposureDelegate() = default;
};

// Has the page report what is visible when scrolling has rested, and remembers what was reported
// since the page was loaded. Main thread only.
class MVPageExposureReporter : public QObject, public MVScrollViewDelegate {
 public:
  static constexpr std::chrono::milliseconds exposureTime{500};

  static MVPageExposureReporter* sharedInstance();

  // Becomes the delegate of its scroll view.
  void setScrollExposureDelegate(kit::Weak<MVScrollExposureDelegate> delegate);
  void doReport();

  void reset() { mReportedObjs.clear(); }
  QSet<QString> reportedItems() const { return mReportedObjs; }
  void addNewReportObjectWithSpms(const QStringList& spms);
  void addNewReportObjectWithItemViewModels(const ItemViewModels& items);
  bool containItemSpm(const QString& spm) const {
    return !spm.isNull() && mReportedObjs.contains(spm);
  }
  bool containItemViewModel(const CMSItemViewModel& item) const {
    return containItemSpm(item.spmString);
  }

  void scrollViewDidStartScroll(MVScrollView*) override { mDelay.stop(); }
  void scrollViewDidEndScroll(MVScrollView*) override;

 private:
  MVPageExposureReporter();

  kit::Weak<MVScrollExposureDelegate> mScrollExposureDelegate;
  QSet<QString> mReportedObjs;
  QTimer mDelay;
};
