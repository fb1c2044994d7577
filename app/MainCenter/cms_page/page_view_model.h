#pragma once

#include <QElapsedTimer>

#include "app/ComponentCenter/network/service_call.h"
#include "app/MainCenter/cms_modules/ui_cache.h"

// Loads a channel's page, from the cache first, and hands its modules out seven at a time. It keeps
// their views. Main thread only.
class CMSViewModel : public QObject {
  Q_OBJECT

 public:
  explicit CMSViewModel(QObject* parent = nullptr);

  // With `closeCache` the page on the screen stays until the answer has come.
  void loadData(const QString& channel, int pageNo, bool closeCache);
  // Shows seven more if told so, and asks the service for its next page when few are left.
  void loadNextPage(bool advance);
  // Whether loaded modules wait to be shown.
  bool haveNextPage() const { return mDataSource.size() > mShowDataSource.size(); }
  // Sends the request that failed once more, unless it has brought a page with nothing on it.
  void tryAgain();
  // The user for whom the page was last asked for; null for a guest.
  QString viewer() const { return mCmsParam.value("userId").toString(); }
  // Has the viewer's own shows follow the history. All else on the page stays as it is.
  void refreshOwnShows();
  bool lastRequestFailed() const { return mLastRequestFailed; }

  const ModuleViewModels& showDataSource() const { return mShowDataSource; }
  int numberOfModuleViews() const { return int(mShowDataSource.size()); }
  // Made on first use; null for a row that is none.
  CMSModuleView* moduleViewAtIndex(int index);
  void updateModuleViewsFrame();
  void changeViewWidth(qreal width);

  QString currentChannel = "精选";
  bool cacheEnable = true;
  // A cached page on the screen gives way to the answer only when it is older than these seconds
  // and the answer came within these milliseconds: later, the viewer is looking at it already.
  int cacheExpiredTime = 180;
  int requestValidTime = 500;

 signals:
  // Other modules are shown, or, unless it is a new page, more of them.
  void refreshUI(bool isNewPage);
  // Modules have come that are not shown yet.
  void nextPageArrived();
  // There is nothing to show.
  void cmsLoadError();
  // For each first page: its filter drawer, or null.
  void secondChannelData(const ModuleViewModel& drawer);

 private:
  bool showCachedPage();
  void awaitKeyring();
  void endWait();
  void requestFirstPage();
  void requestCMSData(const QVariantMap& param);
  void loadNextCMSPage();
  void handleServerResponse(const QVariantMap& answer, const QVariantMap& param);
  void handleFirstPage(const CMSDataModel& page);
  void handleFurtherPage(const CMSDataModel& page, const QVariantMap& param);
  void handleEmptyPage(const QVariantMap& param);
  void handleFailure(const QVariantMap& param);
  void requestOwnShows();
  void takeOwnShows(const ModuleViewModels& newer);
  void parseCMSData(const CMSDataModel& page, int pageNo);
  void store(const QVariantMap& answer, int pageNo) const;
  void updateShowdata();
  void clear();
  void removeAllModuleViews();
  void refreshPrismoConfigSetting();

  ModuleViewModels mDataSource;
  ModuleViewModels mShowDataSource;  // the first of mDataSource
  ModuleViewsByRow mModuleViews;
  int mLoadedPageNumber = 0;  // of seven modules each
  int mLastServicePage = 0;   // in mDataSource
  bool mHasNext = false;
  int mEmptyPages = 0;                     // in a row
  std::optional<int64_t> mShownCacheTime;  // while the answer to a cached page is awaited

  QVariantMap mCmsParam;  // of the latest request, the only one whose answer counts
  unsigned mLatestRequest = 0;
  unsigned mLatestOwnShows = 0;  // counts what replaces them
  QElapsedTimer mSinceLoad;
  bool mAwaitsKeyring = false;  // for who stays signed in; until then no page is asked for
  bool mIsPending = false;
  bool mLastRequestFailed = false;
  bool mPageIsEmpty = false;
};
