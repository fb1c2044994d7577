#pragma once

#include <QStringList>

#include <optional>

#include "app/ComponentCenter/network/service_call.h"

// What feeds the search popup. Main thread only.

// Without the spaces and tabs at its ends.
QString trimmedSearchText(const QString& text);

// The last ten searches, kept in "history.data".
class NUVSearchDataManager {
 public:
  static NUVSearchDataManager* sharedManager();

  // The newest first.
  QStringList historyRecords() { return localHistoryRecords(); }
  void addHistroyRecord(const QString& text);
  void removeAll();

 private:
  QStringList& localHistoryRecords();
  void save() const;

  std::optional<QStringList> mRecords;  // read at the first use
};

struct NUVSearchRequest {
  using Success = std::function<void(const QString& body)>;

  // The parameters are not used.
  static void requestHotSearchWithParam(const QVariantMap& param, Success success,
                                        ServiceFailure failure);
  static void requestSuggestWithKeyword(const QString& keyword, Success success,
                                        ServiceFailure failure);
  static void callKgateRequestWithParams(const QVariantMap& params, const QString& version,
                                         const QString& api, int cachePolicy, Success success,
                                         ServiceFailure failure);
};

// The "data" of the answer with the hot words.
struct NUVHotSearch {
  static NUVHotSearch fromDictionary(const QVariant& data);

  QVariantList hotspots;
  int64_t imageSearch = 0;
  int64_t newSdkSearch = 0;
  QVariantList results;
  QString status;
};

// A failure, or an answer without the list, calls nobody.
struct NUVSearchViewModel {
  using Completion = std::function<void(const QStringList& words)>;

  static void requestHotSearchWithCompletion(Completion completion);
  static void requestSuggestWithKeyWord(const QString& keyword, Completion completion);
};
