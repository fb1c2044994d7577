/*
 * Turns the service's pages and the download tasks into one map from position to video. The two
 * page parsers call takeTotal first, which refuses an answer without a total and otherwise sets
 * the kind of list. That kind later decides which key videoVid reads as an item's identifier, and
 * indexByVid searches through videoVid.
 */
#include "app/PlayCenter/models/media_list_model.h"

#include "app/PlayCenter/models/play_request.h"
#include "sdk/values/safe_value.h"

namespace {

// An empty id leaves the item's own value as it is.
void copyId(const QVariant& id, QVariantMap& item, const char* key) {
  if (!MVHD_asString(id).isEmpty()) item[key] = id;
}

}  // namespace

QString listedPicture(const QVariant& video) {
  static const QMap<QString, QString> kPictureKeys = {{data_sources::kShow, "thumb"},
                                                      {data_sources::kPlaylist, "thumbnail"},
                                                      {data_sources::kDownloads, "thumb_url"}};
  // Read from the video itself. The parsers below set the kind on the model, not on the items, so
  // it must be put into the item before this call.
  const QString source = MVHD_stringValueForKey(video, data_sources::kKey);
  return MVHD_stringValueForKey(video, kPictureKeys.value(source));
}

void PlayerMediaListModel::praseShowInfo(const QVariantMap& answer, int32_t page,
                                         int32_t pageCount) {
  if (!takeTotal(answer, data_sources::kShow)) return;
  const QVariant category = answer.value("showCategory");
  // Page 2 of 30 begins at position 30. The product is taken in 64 bits, as two large 32-bit
  // numbers could overflow.
  int64_t position = (int64_t{page} - 1) * pageCount;
  for (const QVariant& result : answer.value("results").toList()) {
    QVariantMap item = result.toMap();
    if (!item.isEmpty() && isNumber(category)) item["showCategory"] = category;
    // An empty result is stored too, as an empty item.
    list[position++] = item;
  }
}

void PlayerMediaListModel::praseFidInfo(const QVariantMap& answer, int32_t page,
                                        int32_t pageCount) {
  if (!takeTotal(answer, data_sources::kPlaylist)) return;
  int64_t position = (int64_t{page} - 1) * pageCount;
  for (const QVariant& video : answer.value("videos").toList()) {
    if (QVariantMap item = video.toMap(); !item.isEmpty()) {
      copyId(answer.value("playlist_id"), item, "fid");
      list[position] = item;
    }
    // An empty video still uses up its position, so those after it stay where the service counts
    // them; nothing is stored for it.
    ++position;
  }
}

// Here total counts what is listed: an unfinished video is passed over without a gap, and the next
// finished one takes its position.
void PlayerMediaListModel::praseDownloadInfo(const QVariantMap& task) {
  total = 0;
  dataSourceType = data_sources::kDownloads;
  for (const QVariant& video : task.value("videos").toList()) {
    QVariantMap item = video.toMap();
    if (item.value("state") != "完成") continue;
    copyId(task.value("fid"), item, "fid");
    copyId(task.value("showid"), item, "showid");
    list[total++] = item;
  }
}

QString PlayerMediaListModel::videoVid(int64_t position) const {
  static const QMap<QString, QString> kIdentifierKeys = {{data_sources::kShow, "vid"},
                                                         {data_sources::kPlaylist, "id"},
                                                         {data_sources::kDownloads, "filepath"}};
  if (!kIdentifierKeys.contains(dataSourceType)) return {};
  return MVHD_asString(videoInfo(position).value(kIdentifierKeys[dataSourceType]));
}

int32_t PlayerMediaListModel::indexByVid(const QString& identifier) const {
  // An item without an identifier would match an empty one.
  if (identifier.isEmpty()) return -1;
  // Goes up by position, so of duplicates the first is found.
  for (auto item = list.keyBegin(); item != list.keyEnd(); ++item) {
    if (videoVid(*item) == identifier) return int32_t(*item);
  }
  return -1;
}

// Must come before items are stored, so that a refused answer leaves the list, the total and the
// kind untouched.
bool PlayerMediaListModel::takeTotal(const QVariantMap& answer, const char* type) {
  if (!isNumber(answer.value("total"))) return false;
  total = MVHD_asInt(answer.value("total"));
  dataSourceType = type;
  return true;
}
