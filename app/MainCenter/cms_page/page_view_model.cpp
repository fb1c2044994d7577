/*
 * Loads a channel's page and keeps the list of its modules. loadData shows what the cache holds
 * and asks the service; the answer goes through handleServerResponse to the handler for a first or
 * a further page, where parseCMSData fills mDataSource. On display is mShowDataSource, a leading
 * part of it that updateShowdata lengthens by seven. Answers hop to the main thread and count only
 * while their request number is the latest. The viewer's own shows have a request and a number of
 * their own, so refreshing them leaves the paging alone.
 */
#include "app/MainCenter/cms_page/page_view_model.h"

#include <QDateTime>

#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/cms_data/request.h"
#include "app/MainCenter/cms_view_models/page_cache.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kDisplayPage = 7;
constexpr int kFewModules = 4;
constexpr int kLastCachedPage = 2;
// So many service pages in a row without a supported module end the paging, even if the service
// promises more.
constexpr int kMostEmptyPages = 3;
constexpr std::chrono::seconds kPatienceWithKeyring{1};

int pageNoOf(const QVariantMap& param) { return param.value("pageNo").toInt(); }

std::optional<CMSDataModel> pageOf(const QVariantMap& answer) {
  return CMSModel::initWithDictionary(answer)->data;
}

// Nothing for a guest.
QString viewerId() {
  const THDataManager& settings = *THDataManager::sharedManager();
  const bool isSignedIn = settings.exportWithObjectForKey(settings_keys::user_ptoken).isValid();
  return isSignedIn ? textOf(settings.exportWithObjectForKey(settings_keys::user_id)) : QString();
}

QVariantMap creatErrorDic(const ServiceError& error, const QVariantMap& param) {
  QVariantMap report{{"apitype", "homepage"},
                     {"subtype", param.value("channel")},
                     {"api", "mirvoMacTessel"},
                     {"apikey", toString(param)},
                     {"rbody", error ? error->description() : "nobody"}};
  if (error) report.insert("errcode", QString::number(error->code));
  return report;
}

void report(const ServiceError& error, const QVariantMap& param) {
  MVJsonClient::sharedInstance()->reportWebApiErrorLog(creatErrorDic(error, param), nullptr,
                                                       nullptr);
}

}  // namespace

CMSViewModel::CMSViewModel(QObject* parent) : QObject(parent) {
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](auto&) { refreshPrismoConfigSetting(); });
  awaitKeyring();
}

// It may stay locked for long. Without an automatic login nothing in it matters, and nobody should
// be asked for its password.
void CMSViewModel::awaitKeyring() {
  const THDataManager& settings = *THDataManager::sharedManager();
  if (!booleanOf(settings.exportWithObjectForKey(settings_keys::user_autoLogin))) return;
  mAwaitsKeyring = true;
  // Whichever comes first, the timer or the tokens, ends the wait; endWait does nothing the second
  // time.
  QTimer::singleShot(kPatienceWithKeyring, this, &CMSViewModel::endWait);
  settings.whenTokensAreKnown(this, [this] {
    if (mAwaitsKeyring) return endWait();
    // The tokens came after the timer, so the page may have been asked for as a guest's. Then only
    // the own shows are fetched again.
    if (viewerId() != viewer()) refreshOwnShows();
  });
}

void CMSViewModel::endWait() {
  // mIsPending tells that loadData was called during the wait and left its request to this method.
  if (std::exchange(mAwaitsKeyring, false) && mIsPending) requestFirstPage();
}

void CMSViewModel::loadData(const QString& channel, int pageNo, bool closeCache) {
  const bool isOther = std::exchange(currentChannel, channel) != channel;
  mShownCacheTime.reset();
  mIsPending = true;  // so that showing the cached page asks for nothing
  if (closeCache || !cacheEnable || !showCachedPage()) {
    // With no cached page to show, another channel's modules are cleared away at once, while those
    // of the same channel stay until the answer comes.
    if (isOther) clear();
    NUVNotification::asyncPostNotify(commands::kCMSLoadBegin);
  }
  // An answer with the own shows of the former page must not reach the new one.
  ++mLatestOwnShows;
  mCmsParam = {{"channel", channel}, {"pageNo", QString::number(pageNo)}};
  // Started only now, because showCachedPage takes a timer that has not run yet as the sign of the
  // first load.
  mSinceLoad.start();
  if (!mAwaitsKeyring) requestFirstPage();
}

void CMSViewModel::requestFirstPage() {
  // Set here and not in loadData, since the id may become known only during the wait.
  MVHD_safeSetObject(mCmsParam, viewerId(), "userId");
  requestCMSData(mCmsParam);
}

bool CMSViewModel::showCachedPage() {
  const auto cached = CMSCacheDataFetcher::sharedInstance()->cacheDataForChannel(currentChannel);
  const auto page = cached ? pageOf(cached->jsonDic) : std::nullopt;
  if (!page) return false;
  parseCMSData(*page, 1);
  const bool isFirstLoad = !mSinceLoad.isValid();
  // These views must be taken after parseCMSData, which removes the present ones, and before
  // refreshUI announces the modules.
  if (isFirstLoad) mModuleViews = CMSUICache::sharedCache()->UIDataForChannel(currentChannel);
  // parseCMSData has set this to 1, but the cached answer may cover two service pages: with
  // savedPage 2 the next request is for page 3.
  mLastServicePage = std::clamp(cached->savedPage, 1, kLastCachedPage);
  updateShowdata();
  emit refreshUI(true);
  // A cached page without a supported module counts as not shown, so the caller goes on as if
  // there were no cache.
  if (!mDataSource.isEmpty()) mShownCacheTime = cached->updateTimeStamp;
  return mShownCacheTime.has_value();
}

void CMSViewModel::clear() {
  parseCMSData({}, 1);
  emit refreshUI(true);
}

void CMSViewModel::requestCMSData(const QVariantMap& param) {
  mCmsParam = param;
  mIsPending = true;
  mLastRequestFailed = mPageIsEmpty = false;
  // Each request takes the next number. If number 5 goes out while 4 is under way, the answer to 4
  // finds 5 in mLatestRequest and is dropped. The QPointer is tested first, because the model may
  // be gone by then.
  const auto isLatest = [self = QPointer(this), number = ++mLatestRequest] {
    return self && self->mLatestRequest == number;
  };
  CMSRequest::sharedInstance()->requestCMSData(
      param,
      [=, this](const QVariantMap& answer) {
        kit::postToMain([=, this] {
          if (isLatest()) handleServerResponse(answer, param);
        });
      },
      [=, this](const ServiceError& error) {
        kit::postToMain([=, this] {
          report(error, param);
          if (isLatest()) handleFailure(param);
        });
      });
}

void CMSViewModel::tryAgain() {
  if (!mIsPending && !mPageIsEmpty) requestCMSData(mCmsParam);
}

void CMSViewModel::handleServerResponse(const QVariantMap& answer, const QVariantMap& param) {
  const auto page = pageOf(answer);
  const bool isFirst = !param.contains("isNextPage");
  if (!page) {
    report(std::nullopt, param);
    return handleFailure(param);
  }
  // A first page that has no modules but a next page is not empty: loadNextPage goes on to that
  // one. An empty page returns before store, so it does not replace what is cached.
  if (isFirst && page->moduleList.isEmpty() && !page->hasNext) return handleEmptyPage(param);
  // Cleared before the handlers run, since their loadNextPage asks for nothing while a request is
  // pending.
  mIsPending = false;
  store(answer, pageNoOf(param));
  isFirst ? handleFirstPage(*page) : handleFurtherPage(*page, param);
}

void CMSViewModel::handleFirstPage(const CMSDataModel& page) {
  // With the default limits a cached page 100 seconds old stays. One 300 seconds old gives way to
  // an answer after 200 milliseconds, but stays if the answer takes 600.
  const bool keepsCachedPage =
      mShownCacheTime &&
      (*mShownCacheTime >= QDateTime::currentSecsSinceEpoch() - cacheExpiredTime ||
       mSinceLoad.elapsed() >= requestValidTime);
  if (keepsCachedPage) {
    takeOwnShows(moduleViewModelsOf(page));
    emit nextPageArrived();
  } else {
    parseCMSData(page, 1);
    updateShowdata();
    emit refreshUI(true);
    if (!mDataSource.isEmpty()) NUVNotification::syncPostNotify(commands::kCMSLoadFinish);
  }
  loadNextPage(false);
}

void CMSViewModel::handleFurtherPage(const CMSDataModel& page, const QVariantMap& param) {
  parseCMSData(page, pageNoOf(param));
  if (!param.value("loadPageNow").toBool()) return emit nextPageArrived();
  updateShowdata();
  emit refreshUI(false);
  if (!mDataSource.isEmpty()) NUVNotification::syncPostNotify(commands::kCMSLoadFinish);
  loadNextPage(false);
}

void CMSViewModel::handleEmptyPage(const QVariantMap& param) {
  report(std::nullopt, param);
  mPageIsEmpty = true;
  handleFailure(param);
}

void CMSViewModel::handleFailure(const QVariantMap& param) {
  mIsPending = false;
  mLastRequestFailed = true;
  if (mDataSource.isEmpty()) return emit cmsLoadError();
  // With modules on the page, a failed further page passes without a signal; lastRequestFailed()
  // still tells of it.
  if (param.contains("isNextPage")) return;
  if (!CMSCacheDataFetcher::sharedInstance()->hasLocalCacheForChannel(currentChannel))
    return emit cmsLoadError();
  NUVNotification::asyncPostNotify(commands::kCMSLoadError);
}

// A guest's are in the database, and have a place on a guest's page only. A user's are written by
// the service.
void CMSViewModel::refreshOwnShows() {
  if (mAwaitsKeyring) return;
  // The first page is still on its way, perhaps for a former viewer. Asking again supersedes that
  // request and brings the own shows along.
  if (mIsPending && !mCmsParam.contains("isNextPage")) return requestFirstPage();
  const bool isForAnother = viewerId() != viewer();
  MVHD_safeSetObject(mCmsParam, viewerId(), "userId");
  if (isForAnother || !viewer().isNull()) return requestOwnShows();
  ModuleViewModels anew;
  for (const ModuleViewModel& module : std::as_const(mDataSource)) {
    if (module->type == CMSModuleTypeTagJoin)
      anew.append(std::make_shared<CMSModuleViewModel>(module->moduleModel));
  }
  takeOwnShows(anew);
}

void CMSViewModel::requestOwnShows() {
  // mCmsParam, mIsPending and mLatestRequest are left alone, so a further page under way still
  // counts. A failure changes nothing on the page.
  CMSRequest::sharedInstance()->requestCMSData(
      {{"channel", currentChannel}, {"pageNo", "1"}, {"userId", viewer()}},
      [=, this, self = QPointer(this), number = ++mLatestOwnShows](const QVariantMap& answer) {
        kit::postToMain([=, this] {
          if (!self || number != mLatestOwnShows) return;
          const auto page = pageOf(answer);
          if (!page) return;
          store(answer, 1);
          takeOwnShows(moduleViewModelsOf(*page));
        });
      },
      nullptr);
}

// They stand in the list beside a carousel.
void CMSViewModel::takeOwnShows(const ModuleViewModels& newer) {
  // Modules are replaced in place and none is added or removed, so the row numbers in mModuleViews
  // stay valid. A newer module that the page does not have is passed over.
  for (const ModuleViewModel& module : newer) {
    if (module->type != CMSModuleTypeTagJoin || !module->isSupported()) continue;
    const auto shown = std::ranges::find_if(mDataSource, [&](const ModuleViewModel& each) {
      return each->type == module->type &&
             each->moduleModel.moduleId == module->moduleModel.moduleId;
    });
    if (shown == mDataSource.end()) continue;
    *shown = module;
    QWidget* view = mModuleViews.value(int(shown - mDataSource.begin()));
    if (auto* joined = dynamic_cast<CMSModuleCombinedView*>(view)) joined->takeListOf(*module);
  }
  // This list holds pointers of its own, so it is cut anew at the same length to get the replaced
  // modules.
  mShowDataSource = mDataSource.mid(0, mShowDataSource.size());
}

void CMSViewModel::parseCMSData(const CMSDataModel& page, int pageNo) {
  ModuleViewModels modules = moduleViewModelsOf(page);
  if (pageNo == 1) {
    removeAllModuleViews();
    mDataSource.clear();
    mShowDataSource.clear();
    // With the count at 0 and the list cleared, nothing is on display until updateShowdata runs,
    // so that has to come before refreshUI unless the page is to be empty.
    mLoadedPageNumber = mEmptyPages = 0;
    ModuleViewModel drawer;
    // Searched before the unsupported modules are taken out, so a drawer is announced even if it
    // is one of them. The last one wins.
    for (const ModuleViewModel& module : std::as_const(modules)) {
      if (module->type == CMSModuleTypeFilterDrawer) drawer = module;
    }
    if (drawer) qInfo("model supported: %d", drawer->isSupported());
    emit secondChannelData(drawer);
  }
  modules.removeIf([](const ModuleViewModel& module) { return !module->isSupported(); });
  mDataSource += modules;
  mLastServicePage = pageNo;
  mEmptyPages = modules.isEmpty() ? mEmptyPages + 1 : 0;
  mHasNext = page.hasNext && mEmptyPages < kMostEmptyPages;
}

void CMSViewModel::store(const QVariantMap& answer, int pageNo) const {
  if (!cacheEnable || pageNo > kLastCachedPage) return;
  // The channel is copied, because currentChannel may be another by the time the queue gets to
  // this.
  CMSRequest::sharedInstance()->completionQueue->async([answer, pageNo, channel = currentChannel] {
    CMSCacheDataFetcher& cache = *CMSCacheDataFetcher::sharedInstance();
    pageNo == 1 ? cache.saveJsonDataForChannel(channel, answer, pageNo)
                : cache.appendJsonDataForChannel(channel, answer, pageNo);
  });
}

void CMSViewModel::updateShowdata() {
  mShowDataSource = mDataSource.mid(0, ++mLoadedPageNumber * kDisplayPage);
}

void CMSViewModel::loadNextPage(bool advance) {
  if (advance) updateShowdata();
  if (mIsPending || mCmsParam.isEmpty()) return;
  // With 16 modules and 7 on display, 9 wait and nothing is fetched; with 14 on display, 2 wait
  // and the next page is asked for. A list shorter than the steps gives a negative number, which
  // also fetches.
  if (mHasNext && mDataSource.size() - mLoadedPageNumber * kDisplayPage < kDisplayPage)
    return loadNextCMSPage();
  // The service has no more and nothing loaded was supported, so the page counts as empty.
  // handleFailure then sets mLastRequestFailed, which keeps this from being repeated until the
  // next request.
  if (mHasNext || !mDataSource.isEmpty() || mLastRequestFailed) return;
  handleEmptyPage(mCmsParam);
}

void CMSViewModel::loadNextCMSPage() {
  QVariantMap param = mCmsParam;
  param.insert({{"pageNo", QString::number(mLastServicePage + 1)},
                {"isNextPage", "1"},
                {"loadPageNow", mDataSource.size() < kFewModules ? "1" : "0"}});
  requestCMSData(param);
}

CMSModuleView* CMSViewModel::moduleViewAtIndex(int index) {
  const ModuleViewModel module = mShowDataSource.value(index);
  if (!module) return nullptr;
  QPointer<CMSModuleView>& view = mModuleViews[index];
  if (!view) view = CMSModuleViewFactory::createModuleViewWithViewModel(module);
  return view;
}

void CMSViewModel::removeAllModuleViews() {
  for (CMSModuleView* view : std::exchange(mModuleViews, {})) {
    if (!view) continue;
    // Hidden at once but deleted from the event loop, so a view whose own handler led here
    // outlives that handler.
    view->hide();
    view->deleteLater();
  }
}

void CMSViewModel::updateModuleViewsFrame() {
  for (CMSModuleView* view : std::as_const(mModuleViews)) {
    if (view) view->updateModuleView(false);
  }
}

void CMSViewModel::changeViewWidth(qreal width) {
  CMSComponentSizeTool::sharedInstance()->calculatedComponentSize(width);
}

void CMSViewModel::refreshPrismoConfigSetting() {
  const QVariantMap policy =
      Members{OnlineConfigSource::sharedInstance()->configWithKey("mvmac_cmsconfig")}.map(
          "cmsCache");
  if (policy.contains("enable")) cacheEnable = MVHD_asInt(policy["enable"]) != 0;
  // Comes in milliseconds and is kept in whole seconds, to be compared with the cache's time
  // stamp: 180000 becomes 180.
  if (policy.contains("cacheExpiredTime"))
    cacheExpiredTime = MVHD_asInt(policy["cacheExpiredTime"]) / 1000;
  if (policy.contains("requestValidTime"))
    requestValidTime = MVHD_asInt(policy["requestValidTime"]);
}
