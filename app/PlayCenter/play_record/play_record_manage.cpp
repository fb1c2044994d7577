/*
 * Keeps the play history in memory and in step with its source, and tells the rest of the program
 * of changes. A load fills `mPlayRecordItems` from the service, with retries, or from the local
 * database. `mLoad` numbers the loads, so that an answer or timer of an earlier one is dropped.
 * Each change to the list must be followed by `updatePlayLogArray`, which renews the short list.
 * Additions and deletions change the list at once, before the service has answered.
 */
#include "app/PlayCenter/play_record/play_record_manage.h"

#include <QDebug>
#include <QPointer>
#include <QTimer>

#include "app/ComponentCenter/network/open_api.h"
#include "app/DB/realm_fetcher.h"
#include "app/DB/records.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/play_record/play_log_items.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

using Item = NUVPlayLogItemModel;

// The 200th entry triggers a cut of 50, which leaves 150, so the list isn't cut again at every
// addition.
constexpr qsizetype kMostItems = 199;
constexpr qsizetype kItemsCut = 50;
constexpr qsizetype kShownItems = 10;
constexpr char kPageSize[] = "100";
// These come on top of the first request, so one load asks at most four times.
constexpr int kRetries = 3;
constexpr std::chrono::seconds kRetryDelay{60};

template <class Predicate>
qsizetype firstIndex(const QList<Item>& items, Predicate matches) {
  const auto found = std::ranges::find_if(items, matches);
  return found == items.end() ? -1 : found - items.begin();
}

// An empty id must not be searched for, as it would match the first entry that lacks this id.
qsizetype indexById(const QList<Item>& items, QString Item::*field, const QString& id) {
  return id.isEmpty() ? -1 : firstIndex(items, [&](const Item& item) { return item.*field == id; });
}

void tellOfChange() { NUVNotification::asyncPostNotify(commands::kHistoryChanged); }

// Returns a copy, which outlives changes to the list. An index of -1 from a failed search gives no
// item.
std::optional<Item> itemAt(const QList<Item>& items, qsizetype index) {
  if (index < 0 || index >= items.size()) return {};
  return items[index];
}

}  // namespace

// The instance is never deleted, so it stays valid until the program ends.
PlayRecordManage* PlayRecordManage::sharedInstance() {
  static auto* instance = new PlayRecordManage;
  return instance;
}

void PlayRecordManage::loadRecordHistory() {
  // A new number makes answers and timers still under way worthless. Success and the count of
  // retries start afresh with it.
  ++mLoad;
  mLoadPlayLogSuccess = false;
  mTryTimes = 0;
  loadRecordHistory(false);
}

void PlayRecordManage::loadRecordHistory(bool isRetry) {
  if (isRetry) {
    if (mLoadPlayLogSuccess || mTryTimes >= kRetries) return;
    ++mTryTimes;
  }
  // The number is taken when the request is sent. An answer may come after another load has begun,
  // or after this object has gone, so both are checked before `this` is used.
  const auto isCurrent = [self = QPointer(this), load = mLoad] {
    return self && self->mLoad == load;
  };
  getPlayRecord(
      kPageSize,
      [=, this](const QVariantMap& answer) {
        if (isCurrent()) takeServiceList(answer);
      },
      [=, this](const ServiceError&) {
        if (isCurrent()) retryLater();
      });
}

void PlayRecordManage::retryLater() {
  QTimer::singleShot(kRetryDelay, this, [this, load = mLoad] {
    // The load may have been replaced during the minute of waiting.
    if (load == mLoad) loadRecordHistory(true);
  });
}

void PlayRecordManage::takeServiceList(const QVariantMap& answer) {
  QString error;
  const auto data = NUVPlayLogDataModel::initWithDictionary(answer, &error);
  // The list stays: the places in it are all that keeps a film from starting anew.
  if (!data) {
    qWarning().noquote() << "playlog load error:" + error;
    // An answer that can't be read is asked for again at once, a refusal only after the delay.
    // Both use up the same three retries.
    return loadRecordHistory(true);
  }
  // Services number their success differently, and a refusal brings no films.
  if (data->error != 0 && data->results.isEmpty()) {
    // Both conditions are needed: an error number that comes with films is accepted, and so is an
    // empty list with error 0, which empties the history.
    qWarning("playlog load error:%lld", qlonglong(data->error));
    return retryLater();
  }
  mPlayRecordItems = data->results;
  updatePlayLogArray();
  mLoadPlayLogSuccess = true;
  // Set before the notification, so that whoever receives it sees the list as the user's.
  mIsLocalRecord = false;
  kit::Notifications::post(kUsersHistoryLoaded);
}

bool PlayRecordManage::awaitsUsersList() const {
  // `mTryTimes` is raised as a retry is sent, so this turns false when the third one goes out.
  return UserManager::sharedInstance()->is_login && mIsLocalRecord && mTryTimes < kRetries;
}

void PlayRecordManage::loadRecordHistoryFromLocal() {
  // Keeps a service answer that is still under way from replacing the guest's list.
  ++mLoad;
  mPlayRecordItems.clear();
  for (const auto& record : NUVRealmFetcher::sharedInstance()->localRecordsWithCount(0)) {
    mPlayRecordItems << Item::initWithLocalPlayRecord(record);
  }
  updatePlayLogArray();
  mIsLocalRecord = true;
}

std::optional<Item> PlayRecordManage::playlogItemWithVid(const QString& vid) const {
  return itemAt(mPlayRecordItems, indexById(mPlayRecordItems, &Item::videoid, vid));
}

std::optional<Item> PlayRecordManage::playlogItemWithShowid(const QString& showid) const {
  return itemAt(mPlayRecordItems, indexById(mPlayRecordItems, &Item::showid, showid));
}

qsizetype PlayRecordManage::indexOf(const Item& item) const {
  return firstIndex(mPlayRecordItems, [&](const Item& other) {
    // Both ids must agree, and here empty ones count as equal: a film without a show is found by
    // its video id and the empty show id.
    return other.videoid == item.videoid && other.showid == item.showid;
  });
}

void PlayRecordManage::addPlayRecordWithPlayerModel(const Item& item) {
  // One of the two names is enough, and likewise one of the two ids.
  if (item.showName.isEmpty() && item.videoTitle.isEmpty()) return;
  if (item.showid.isEmpty() && item.videoid.isEmpty()) return;
  if (!UserManager::sharedInstance()->is_login) {
    NUVRealmFetcher::sharedInstance()->addOrUpdateLocalPlayerRecordWithPlayLogModel(item);
    tellOfChange();
  }
  addPlayRecordWithItem(item);
  addPlayRecord(dictionaryForUpload(item));
}

void PlayRecordManage::addPlayRecordWithItem(const Item& item) {
  // The older entry goes first, so a video watched again moves to the front and isn't listed
  // twice.
  if (const qsizetype replaced = item.entryIn(mPlayRecordItems); replaced >= 0)
    mPlayRecordItems.removeAt(replaced);
  mPlayRecordItems.prepend(item);
  // Cuts at the end, where the oldest entries are.
  if (mPlayRecordItems.size() > kMostItems)
    mPlayRecordItems.resize(mPlayRecordItems.size() - kItemsCut);
  updatePlayLogArray();
}

void PlayRecordManage::delPlayRecord(qsizetype index) {
  // The copy is needed because the request below is built after the entry has left the list.
  const auto item = itemAt(mPlayRecordItems, index);
  if (!item) return;
  if (!UserManager::sharedInstance()->is_login) {
    NUVRealmFetcher::sharedInstance()->deleteLocalPlayerRecordWithPlayLogModel(*item);
    tellOfChange();
  }
  mPlayRecordItems.removeAt(index);
  updatePlayLogArray();

  QVariantMap record{{"tp", QString::number(item->tp)}};
  MVHD_setObject(record, item->videoid, "v");
  MVHD_setObject(record, item->showid, "shid");
  MVHD_setObject(record, item->albumid, "fid");
  MVHD_setObject(record, item->cg, "cg");
  delPlayRecord(record);
}

void PlayRecordManage::updatePlayLogArray() {
  // A list with fewer than ten entries is copied whole.
  mShowPlayLogArray = mPlayRecordItems.mid(0, kShownItems);
}

void PlayRecordManage::getPlayRecord(const QString& psize, DictionarySuccess success,
                                     ServiceFailure failure) {
  // The user's data are read anew for each request, so a retry goes out with what is valid at that
  // time.
  const UserManager* user = UserManager::sharedInstance();
  MirvoOpenApi_V3::sharedClient()->openapiUserPlaylogList(
      user->mvtk(), user->stoken(), user->ptoken(), user->userId(), user->userType(), psize,
      std::move(success), std::move(failure));
}

void PlayRecordManage::addPlayRecord(const QVariantMap& record) {
  const UserManager* user = UserManager::sharedInstance();
  MirvoOpenApi_V3::sharedClient()->openapiUsersPlaylogPush(
      user->userId(), user->userType(), user->stoken(), record,
      [](const QVariantMap&) {
        qDebug("add playlog sucess!");
        // The change is told only when the service has accepted the entry. No handler is given for
        // a failure.
        tellOfChange();
      },
      nullptr);
}

void PlayRecordManage::delPlayRecord(const QVariantMap& record) {
  const UserManager* user = UserManager::sharedInstance();
  MirvoOpenApi_V3::sharedClient()->openapiUsersPlaylogDele(
      user->userId(), user->userType(), user->stoken(), record,
      [](const QVariantMap&) { tellOfChange(); }, nullptr);
}
