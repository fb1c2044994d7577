/*
 * Keeps comment groups in a list ordered by use, under keys made of video id and minute. Both
 * adding and reading move a group to the end, and each addition then trims from the front. Single
 * comments are added by reading their minute's group, extending it and storing it again.
 */
#include "app/PlayCenter/barrage_models/data_store.h"

namespace {

constexpr size_t kCountLimit = 30;
constexpr int64_t kTotalCostLimit = 0x100000;

}  // namespace

void MVBarrageDataStore::addUserBarrages(const MVUserBarrageGroupData& group, int64_t minute,
                                         const QString& videoId) {
  const QString key = cacheKeyForVideoId(videoId, minute);
  if (key.isNull()) return;
  mDataCache.remove_if([&](const Entry& entry) { return entry.key == key; });
  mDataCache.push_back({key, group});
  // Storing the same minute repeatedly must not push the other protected key out, so the keys move
  // on only when the key changes.
  if (key != mLastPut) mPutBeforeLast = std::exchange(mLastPut, key);
  evict();
}

void MVBarrageDataStore::addUserBarrage(const MVUserBarrageInfo& barrage, const QString& videoId) {
  const int64_t minute = barrage.playAtSecond / kSecondsPerMinute;
  auto group = userBarragesAtMinute(minute, videoId).value_or(MVUserBarrageGroupData(minute));
  group.addBarrage(barrage);
  addUserBarrages(group, minute, videoId);
}

std::optional<MVUserBarrageGroupData> MVBarrageDataStore::userBarragesAtMinute(
    int64_t minute, const QString& videoId) {
  const auto entry =
      std::ranges::find(mDataCache, cacheKeyForVideoId(videoId, minute), &Entry::key);
  if (entry == mDataCache.end()) return std::nullopt;
  // Splicing relinks the node without copying the group, and the iterator stays valid for the
  // return.
  mDataCache.splice(mDataCache.end(), mDataCache, entry);
  return entry->group;
}

BarragesByType MVBarrageDataStore::userBarragesAtSecond(int64_t second, const QString& videoId) {
  const auto group = userBarragesAtMinute(second / kSecondsPerMinute, videoId);
  return group ? group->barragesDictOnSecond(second % kSecondsPerMinute) : BarragesByType();
}

QString MVBarrageDataStore::cacheKeyForVideoId(const QString& videoId, int64_t minute) {
  return videoId.isNull() ? QString() : videoId + '-' + QString::number(minute);
}

// Protected groups are stepped over, so the loop may reach the end with the cost still above its
// limit.
void MVBarrageDataStore::evict() {
  int64_t cost = 0;
  for (const Entry& entry : mDataCache) cost += entry.group.size();
  auto entry = mDataCache.begin();
  while (entry != mDataCache.end() && (mDataCache.size() > kCountLimit || cost > kTotalCostLimit)) {
    if (entry->key == mLastPut || entry->key == mPutBeforeLast) {
      ++entry;
      continue;
    }
    cost -= entry->group.size();
    entry = mDataCache.erase(entry);
  }
}
