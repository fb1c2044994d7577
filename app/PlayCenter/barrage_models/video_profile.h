#pragma once

#include "app/PlayCenter/barrage_models/cosplay_info.h"
#include "app/PlayCenter/barrage_models/star_info.h"

// What the comment service tells of one video. A request takes its own copy to the background.
struct MVVideoBarrageProfile {
  static std::optional<MVVideoBarrageProfile> buildFromJsonDict(const QVariant& json);
  void parseLiveActivityInfo(const QVariant& liveActivity);
  bool hasBarrageInfoAt(int64_t minute) const;

  bool userShutUp = false;  // the viewer may not comment on it
  QList<MVBarrageStarInfo> starInfo;
  QString dmPoints;  // a character for each minute: "0" when it has no comments
  bool cosplayIsOn = false;
  std::optional<MVBarrageCosplayInfo> cosplayInfo;  // attached from its own answer
  std::optional<int64_t> activityId;
  std::optional<MVBarrageStarEventsInfo> eventsInfo;  // attached from its own answer
  int64_t userType = 0;
};
