#pragma once

namespace MirvoPlayerNS {

// Bytes per second for a mid-ad that is about to play.
constexpr int kMidAdFullSpeed = 5 * 1024 * 1024;

struct AdCountDown {
  int id = -1;
  int seconds = 0;       // of this advertisement
  int laterSeconds = 0;  // of those that follow in its group
};

// What an advertisement's first frame is bound to.
struct AdStart {
  int id = -1;
  int oldId = -1;
  int index = 0;     // in its own list
  int duration = 0;  // seconds, as the playlist says
  int code = 0;      // the notification
};

struct AdMembers {
  // Seconds of those that have not started.
  int mPreADTotalDuration = 0;
  int mPreVipADTotalDuration = 0;
  int mMidADTotalDuration = 0;
  int mPostADTotalDuration = 0;
  int mPostVipADTotalDuration = 0;

  int mCountDownAlignment = 0;  // seconds taken off every count-down
  AdCountDown countDown;
  bool mAdInteractStarted = false;
  bool mAdInteractPending = false;  // the session waits on a finished advertisement for skipAd
};

struct MidAdMembers {
  bool isPlayingMidAD = false;
  bool mMidADFirstMode = false;  // the break was set before the playlist, and plays first
  bool mFirstMidADPrepared = false;
  bool mMidADStartPending = false;  // confirmed before it was prepared
};

}  // namespace MirvoPlayerNS
