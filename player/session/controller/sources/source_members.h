#pragma once

#include <cstdint>
#include <string>

#include "player/session/base/para.h"

namespace MirvoPlayerNS {

// How the viewing began. Times are getNowTimeMS.
struct StartMembers {
  int64_t mSetDataSourceTime = 0;
  int64_t mAD_prepare_start_time = 0;
  int64_t mMovie_prepare_start_time = 0;
  int64_t mRealVideoStartTime = 0;
  bool mPlayFromCachedSource = false;
  bool mCacheAdIntercept = false;  // a slow pre-ad gave way to a local film
  bool mFirstSliceShown = false;
  bool mPausesAtFirstPicture = false;  // the item that was started last
  int mPrepareTimeoutSent = -1;        // the player whose failure to open was told already
  int mFailedPlayerId = -1;            // its cached files go when the viewing ends
};

// The video that follows in an interactive one.
struct AdjectiveMembers {
  int mAdjectiveId = -1;
  int mAdjectiveNextId = -1;
  std::string mAdjectiveNextUrl;
  ParamMap mAdjectiveNextParams;
  bool mAdjectiveNextAdded = false;
  std::string mLiveSEIInfo;
  bool mSeiMatched = false;
};

// Remote switches for a film on this machine.
struct CachedAdRule {
  int skip = 1;
  int timeoutUs = 300'000;
};

}  // namespace MirvoPlayerNS
