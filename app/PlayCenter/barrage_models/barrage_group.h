#pragma once

#include "app/PlayCenter/barrage_models/barrage_info.h"

inline constexpr int64_t kSecondsPerMinute = 60;

// The comments of one second, each list in the order of their arrival.
using BarragesByType = QMap<BarrageType, QList<MVUserBarrageInfo>>;

// The comments of one minute of one video. Copies share their data.
class MVUserBarrageGroupData {
 public:
  explicit MVUserBarrageGroupData(int64_t minuteAt) : mMinuteAt(minuteAt) {}

  // One without a text is left out.
  void addBarrage(const MVUserBarrageInfo& barrage);
  // By the second within the minute.
  BarragesByType barragesDictOnSecond(int64_t second) const { return mBarrageDataMap[second]; }
  QList<MVUserBarrageInfo> barragesOnSecond(int64_t second, BarrageType type) const {
    return barragesDictOnSecond(second).value(type);
  }
  bool isEmpty() const { return mBarrageDataMap.isEmpty(); }
  int64_t minuteAt() const { return mMinuteAt; }
  int64_t size() const { return mSize; }

  // A cache only marks the group; its data stay.
  bool beginContentAccess() const { return true; }
  void endContentAccess() const {}
  void discardContentIfPossible() { mContentDiscarded = true; }
  bool isContentDiscarded() const { return mContentDiscarded; }

  bool isLoadedFromBackend = false;  // else it holds only what the viewer has sent

 private:
  bool mContentDiscarded = false;
  int64_t mMinuteAt;
  int64_t mSize = 0;
  QMap<int64_t, BarragesByType> mBarrageDataMap;
};
