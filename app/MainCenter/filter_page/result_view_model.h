#pragma once

#include <QPointer>

#include "app/ComponentCenter/network/service_call.h"
#include "app/MainCenter/cms_view_models/module_view_model.h"

class CMSModuleView;

// Asks for a filter's results page by page, and gathers them into batches of "count" items whatever
// the pages bring. Each batch is a module. Main thread only.
class CMSFilterResultViewModel : public QObject {
 public:
  using Completion =
      std::function<void(const ModuleViewModels& batches, int64_t total, bool reachedEnd)>;

  using QObject::QObject;

  // With parameters a new filter starts; without, the next batch is fetched, after a failure the
  // same again. Only the latest call's completion runs, and none after resetResults.
  void requestResults(const std::optional<QVariantMap>& params, Completion completion);
  void resetResults();

  const ModuleViewModels& moduleViewModels() const { return mModuleViewModels; }
  // Whether the service could not be reached or refused, so that the list may be incomplete.
  bool lastRequestFailed() const { return mLastRequestFailed; }
  // Made on first use; null for a row that is none.
  CMSModuleView* moduleViewAtIndex(int index);
  void updateModuleViewsWithWidth(qreal width);

 private:
  bool hasAllResults() const { return mTotalCount > 0 && mCurrentDataCount >= mTotalCount; }
  void takeAnswer(const QVariantMap& answer, const Completion& completion);
  void takeFailure(const ServiceError& error, const Completion& completion);
  void finish(const Completion& completion);
  // True when no further page is needed for the batch.
  bool collectPageItems(const QVariantMap& answer);
  QVariantMap assembleBatch(const QVariantMap& answer);
  void flushCachedItems();
  void appendBatch(const QVariantMap& answer);

  ModuleViewModels mModuleViewModels;
  QMap<int, QPointer<CMSModuleView>> mModuleViews;
  QVariantMap mRequestingParams;
  QVariantList mItemMapCache;   // received, and in no batch yet
  QVariantMap mResultTemplate;  // the last answer with items
  unsigned mLatestRequest = 0;
  int64_t mLoadPage = 0;
  int64_t mCurrentDataCount = 0;
  int64_t mTotalCount = 0;
  int64_t mRequestCount = 0;
  int mEmptyPages = 0;  // in a row
  bool mNoMoreResult = false;
  bool mLastRequestFailed = false;
};
