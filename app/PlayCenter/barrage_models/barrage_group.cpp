/*
 * Files comments by second within the minute, then by type: second 125 goes under 5.
 */
#include "app/PlayCenter/barrage_models/barrage_group.h"

void MVUserBarrageGroupData::addBarrage(const MVUserBarrageInfo& barrage) {
  if (barrage.contents.isEmpty()) return;
  mBarrageDataMap[barrage.playAtSecond % kSecondsPerMinute][barrage.barrageType].append(barrage);
  mSize += barrage.size();
}
