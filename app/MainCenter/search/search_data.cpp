/*
 * Supplies the search popup with past searches from a file and with hot words and suggestions from
 * the gateway. The history is read into memory at its first use, edited there and written back
 * whole after a change. A request goes from NUVSearchViewModel through NUVSearchRequest to the
 * gateway client, and the body that comes back is unpacked into a plain list of words for the
 * completion.
 */
#include "app/MainCenter/search/search_data.h"

#include <QRegularExpression>

#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/ComponentCenter/settings/file_helper.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr char kHistoryFile[] = "history.data";
constexpr char kFormerHistoryFile[] = "history.plist";
constexpr qsizetype kHistoryLength = 10;
constexpr char kHotCategory[] = "热搜";

// The text under the key of each entry that has one.
QStringList wordsOf(const QVariant& entries, const char* key) {
  QStringList words;
  for (const QVariant& entry : entries.toList()) {
    const QString word = MVHD_stringValueForKey(entry, key);
    if (!word.isNull()) words.append(word);
  }
  return words;
}

QVariant dataOf(const QString& body) {
  return MVHD_dictionaryValueForKey(toDictionary(body), "data");
}

}  // namespace

QString trimmedSearchText(const QString& text) {
  // \z is the very end of the text, where $ would also match before a final newline: "a \n" keeps
  // its space. Line breaks are not trimmed.
  static const QRegularExpression blankEnds(R"(^[ \t]+|[ \t]+\z)");
  return QString(text).remove(blankEnds);
}

NUVSearchDataManager* NUVSearchDataManager::sharedManager() {
  static auto* manager = new NUVSearchDataManager;
  return manager;
}

// Hands out the cached list itself, so callers edit it in place and must then call save(). A file
// that holds no list gives an empty history.
QStringList& NUVSearchDataManager::localHistoryRecords() {
  if (mRecords) return *mRecords;
  NUVFileHelper::removeFileAtHomeDirectoryWithFileName(kFormerHistoryFile);
  const QVariant stored =
      NUVFileHelper::unarchivedObjectFromApplicationSupportWithFileName(kHistoryFile);
  mRecords = isArray(stored) ? stored.toStringList().mid(0, kHistoryLength) : QStringList();
  // Done after the cut to ten, so empty entries among the first ten make the list shorter.
  mRecords->removeAll("");
  return *mRecords;
}

void NUVSearchDataManager::addHistroyRecord(const QString& text) {
  const QString entry = trimmedSearchText(text);
  if (entry.isEmpty()) return;
  QStringList& records = localHistoryRecords();
  // Taking the entry out before putting it in front moves a repeated search instead of listing it
  // twice. With ten records, a new one pushes out the oldest.
  records.removeAll(entry);
  records.prepend(entry);
  records = records.mid(0, kHistoryLength);
  save();
}

void NUVSearchDataManager::removeAll() {
  localHistoryRecords().clear();
  save();
}

// Needs mRecords to be filled; both callers go through localHistoryRecords() first.
void NUVSearchDataManager::save() const {
  NUVFileHelper::archiveObjectToApplicationSupport(QVariant(*mRecords).toList(), kHistoryFile);
}

void NUVSearchRequest::requestHotSearchWithParam(const QVariantMap&, Success success,
                                                 ServiceFailure failure) {
  callKgateRequestWithParams(
      {{"token", "qz_mip_"}, {"cates", kHotCategory}, {"sdkver", "26"}, {"scene", "1"}}, "2.0",
      "kgate.mirvo.quilo.sdk.irank.rrv2", 0, std::move(success), std::move(failure));
}

void NUVSearchRequest::requestSuggestWithKeyword(const QString& keyword, Success success,
                                                 ServiceFailure failure) {
  callKgateRequestWithParams({{"query", keyword}, {"site", "53"}, {"userType", "common"}}, "1.0",
                             "kgate.mirvo.quilo.suggest.appSearch", 1, std::move(success),
                             std::move(failure));
}

void NUVSearchRequest::callKgateRequestWithParams(const QVariantMap& params, const QString& version,
                                                  const QString& api, int cachePolicy,
                                                  Success success, ServiceFailure failure) {
  KgateSDKInterface::Success passBody;
  // A null success is passed on as null rather than wrapped, since calling an empty std::function
  // throws.
  if (success) passBody = [success](const QString& body, const KgateError&) { success(body); };
  KgateSDKInterface::sharedClient()->requestWithApiName(api, version, "get", params, cachePolicy,
                                                        passBody, std::move(failure));
}

NUVHotSearch NUVHotSearch::fromDictionary(const QVariant& data) {
  return {.hotspots = MVHD_arrayValueForKey(data, "hotspots").toList(),
          .imageSearch = MVHD_integerValueForKey(data, "image_search"),
          .newSdkSearch = MVHD_integerValueForKey(data, "newSdkSearch"),
          .results = MVHD_arrayValueForKey(data, "results").toList(),
          .status = MVHD_stringValueForKey(data, "status")};
}

void NUVSearchViewModel::requestHotSearchWithCompletion(Completion completion) {
  const auto answered = [completion](const QString& body) {
    for (const QVariant& category : NUVHotSearch::fromDictionary(dataOf(body)).results) {
      if (MVHD_stringValueForKey(category, "cate_name") != kHotCategory) continue;
      // The first category of that name settles it, and its words are passed on even when there
      // are none.
      return completion(wordsOf(MVHD_arrayValueForKey(category, "rank"), "keyword"));
    }
  };
  NUVSearchRequest::requestHotSearchWithParam({}, answered, nullptr);
}

// The completion is not told which keyword it answers, so a caller that sends several requests has
// to keep track of the one it still wants.
void NUVSearchViewModel::requestSuggestWithKeyWord(const QString& keyword, Completion completion) {
  const auto answered = [completion](const QString& body) {
    const QVariant entries = MVHD_arrayValueForKey(dataOf(body), "r");
    if (entries.isValid()) completion(wordsOf(entries, "w"));
  };
  NUVSearchRequest::requestSuggestWithKeyword(keyword, answered, nullptr);
}
