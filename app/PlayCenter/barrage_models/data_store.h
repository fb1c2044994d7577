#pragma once

#include <list>

#include "app/PlayCenter/barrage_models/barrage_group.h"

// The comments by video and minute, in memory. Above 30 groups or their cost limit the least
// recently used go, but never the two that were put last: they would be asked for again at once.
// Main thread only. Without a video id nothing is stored or found.
class MVBarrageDataStore {
 public:
  void addUserBarrages(const MVUserBarrageGroupData& group, int64_t minute, const QString& videoId);
  void addUserBarrage(const MVUserBarrageInfo& barrage, const QString& videoId);
  std::optional<MVUserBarrageGroupData> userBarragesAtMinute(int64_t minute,
                                                             const QString& videoId);
  BarragesByType userBarragesAtSecond(int64_t second, const QString& videoId);
  static QString cacheKeyForVideoId(const QString& videoId, int64_t minute);

 private:
  struct Entry {
    QString key;
    MVUserBarrageGroupData group;
  };

  void evict();

  std::list<Entry> mDataCache;  // the least recently used first
  QString mLastPut;
  QString mPutBeforeLast;
};
