#pragma once

#include <QObject>

#include <optional>

#include "app/ComponentCenter/network/service_call.h"
#include "app/DB/play_log_item_model.h"

// Posted when a user's history has come from the service.
inline constexpr char kUsersHistoryLoaded[] = "MVMACUsersHistoryLoaded";

// The play history: a guest's from the local database, a user's from the service. The two are never
// merged. An id that is absent or empty matches nothing. Main thread only.
class PlayRecordManage : public QObject {
 public:
  using Item = NUVPlayLogItemModel;

  static PlayRecordManage* sharedInstance();

  // Each replaces the list, and ends the loads before it.
  void loadRecordHistory();
  void loadRecordHistoryFromLocal();

  std::optional<Item> playlogItemWithVid(const QString& vid) const;
  std::optional<Item> playlogItemWithShowid(const QString& showid) const;

  // Ignores an item without a name or without an id.
  void addPlayRecordWithPlayerModel(const Item& item);
  // The index is one of playRecordItems().
  void delPlayRecord(qsizetype index);
  // Where the entry of this video and show stands now; -1 when it has gone.
  qsizetype indexOf(const Item& item) const;

  // Newest first.
  const QList<Item>& playRecordItems() const { return mPlayRecordItems; }
  // The first ten of them.
  const QList<Item>& showPlayLogArray() const { return mShowPlayLogArray; }
  bool isLocalRecord() const { return mIsLocalRecord; }
  // The list is still a guest's, and the user's may yet come.
  bool awaitsUsersList() const;

 private:
  void loadRecordHistory(bool isRetry);
  void retryLater();
  void takeServiceList(const QVariantMap& answer);
  void addPlayRecordWithItem(const Item& item);
  void updatePlayLogArray();
  static void getPlayRecord(const QString& psize, DictionarySuccess success,
                            ServiceFailure failure);
  static void addPlayRecord(const QVariantMap& record);
  static void delPlayRecord(const QVariantMap& record);

  QList<Item> mPlayRecordItems;
  QList<Item> mShowPlayLogArray;
  bool mIsLocalRecord = false;
  bool mLoadPlayLogSuccess = false;
  int mTryTimes = 0;
  unsigned mLoad = 0;  // the number of the latest load
};
