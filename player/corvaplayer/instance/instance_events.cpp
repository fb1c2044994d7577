// What an instance notes of its own events, and what it asks its engine to keep that current.

#include "common/osal/clock_time.h"
#include "media/pipeline/engine/message_items.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_notify.h"
#include "player/corvaplayer/instance/corva_player_interface.h"

namespace {
// Stands between the engine and the listener, and keeps the instance's own record in step with
// both. An event enters through notify(), which drops it when no engine stands behind it, has
// track() update state, seek and timing, and then calls the listener on the reporting thread. In
// the other direction, ask() carries a question to the engine and brings the answer back in the
// same message, while sendToEngine() hands over settings. Nothing here takes mLock itself, since
// the engine's own threads come this way.
constexpr int32_t kInfoNotLogged = 700;
}  // namespace

// Without an engine two kinds of event still pass: an error while idle, and the news that the
// engine was released. A late completion after deleteEngine(), for example, changes no state and
// reaches no listener.
void CorvaPlayerInterface::notify(int32_t event, int32_t ext1, int32_t ext2, Parcel* parcel) {
  const bool errorWhileIdle = event == MEDIA_EVENT_ERROR && mCurrentState == INSTANCE_IDLE;
  if (!engine() && !errorWhileIdle && event != MEDIA_EVENT_ENGINE_RELEASED) {
    log().verbose("notify(%d, %d, %d) callback on disconnected DidOzeviz", event, ext1, ext2);
    return;
  }
  IPlayerNotify* const listener = mpListener;
  // track() is called first, so that the state follows the events even when no listener is set,
  // and a listener that asks for the state sees the new one.
  if (!track(event, ext1, ext2) || !listener) return;
  log().verbose("callback application");
  listener->notify(mListenerId, event, ext1, ext2, parcel);
  log().verbose("back from callback");
}

bool CorvaPlayerInterface::track(int32_t event, int32_t ext1, int32_t ext2) {
  // What an engine still reports while it is stopped must not undo the stop.
  const auto enter = [this](InstanceState next) {
    // After stop() has set mbReleased, a late completion leaves the state as it was. In
    // INSTANCE_IDLE the change goes through all the same, so an error that arrives after a reset
    // still leads to INSTANCE_ERROR.
    if (!mbReleased || mCurrentState == INSTANCE_IDLE) mCurrentState = next;
  };
  switch (event) {
    case MEDIA_EVENT_PREPARED:
      log().verbose("Receive prepared notify");
      enter(INSTANCE_PREPARED);
      mPrepareConsume = WallUs() - mPrepareStartTime;
      // For a synchronous prepare the event ends here, and the listener does not hear of it.
      return mbPrepareAsync;
    case MEDIA_EVENT_PLAYBACK_COMPLETE:
      log().verbose("playback complete");
      if (mCurrentState == INSTANCE_IDLE) log().error("playback complete in idle state");
      // While looping, the state stays as it is between two rounds; the listener hears of the
      // completion either way.
      if (!mbLooping) enter(INSTANCE_PLAYBACK_COMPLETE);
      break;
    case MEDIA_EVENT_SEEK_COMPLETE:
      mbWaiPtsFlag = true;  // first: the position is the engine's as soon as the seeking ends
      resolveSeek(ext1);
      break;
    case MEDIA_EVENT_TIMED_TEXT:
      log().verbose("Received timed text message");
      break;
    case MEDIA_EVENT_ERROR:
      log().error("error (%d, %d)", ext1, ext2);
      enter(INSTANCE_ERROR);
      break;
    case MEDIA_EVENT_INFO:
      if (ext1 == MEDIA_INFO_SEEK_ERROR) {
        log().verbose("MEDIA_INFO_SEEK_ERROR");
        // The failed seek is given up here and the event goes no further.
        abandonSeek();
        return false;
      }
      if (ext1 != kInfoNotLogged) log().verbose("info/warning (%d, %d)", ext1, ext2);
      break;
    case MEDIA_EVENT_INFO_EXTEND:
      if (ext1 == TYPE_MSG_PLAYBACK_LOOP_COMPLETE) mStartCallTime = WallUs();
      break;
  }
  return true;
}

// A line that is slow to bring the first picture is not throttled any further.
bool CorvaPlayerInterface::isFirstFrameLate() {
  const long long prepareConsume = mPrepareConsume.exchange(0);  // the next one waits for none
  const long long startConsume = WallUs() - mStartCallTime;
  const int32_t limit = mLongTime4FirstFrameMs;
  log().info("Fisrt frame: prepare consume: %lld, start consume: %lld,  mLongTime4FirstFrameMs: %d",
             prepareConsume, startConsume, limit);
  // The sums are microseconds and the limit is milliseconds. With a limit of 1000, a prepare of
  // 700000 and a start of 400000 make 1100000, which is more than 1000000 and so late. A limit of
  // 0 or less turns the check off.
  const bool late = limit > 0 && prepareConsume + startConsume > limit * 1000LL;
  if (late) sendInt32("speed_control_enable_dynamic", 0);
  return late;
}

// Asks the engine directly, not by way of the command thread. Without an engine the answer is the
// state that a new EngineStateInfo begins with.
EngineState CorvaPlayerInterface::engineState() const {
  EngineStateInfo info;
  if (IPlaybackEngine* const asked = engine())
    ZudAssert(asked->GetState(&info) == ME_OK, "GetPBInfo(mpController, info) == AP_OK");
  return info.state;
}

bool CorvaPlayerInterface::ask(AMessage& question) const {
  IPlaybackEngine* const asked = engine();
  if (!asked) return false;
  const auto query = std::make_shared<AMessage>(std::move(question));
  const int32_t result = asked->GetPlaybackParam(query);
  // Copied back before the result is looked at, so that the caller gets the items of a query that
  // failed, too.
  question = *query;
  return result == ME_OK;
}

std::optional<int64_t> CorvaPlayerInterface::askTicks(const char* item, const char* failure) const {
  AMessage question;
  // The preset 0 is also the answer when there is no engine, as the question then comes back
  // unchanged. The result is empty when the reply lacks the item.
  question.setInt64(item, 0);
  if (!ask(question)) log().verbose("%s return error, position may be wrong", failure);
  return FindInt64(question, item);
}

int32_t CorvaPlayerInterface::sendToEngine(const AMessage& params) const {
  IPlaybackEngine* const target = engine();
  return target ? target->SetPlaybackParam(params.duplicate()) : PLAYER_INVALID_OPERATION;
}

void CorvaPlayerInterface::sendInt32(const char* name, int32_t value) const {
  AMessage params;
  params.setInt32(name, value);
  sendToEngine(params);
}

void CorvaPlayerInterface::updateStartPosition() {
  // Asked once per source: clearPlaybackInfo() resets the flag, and between a stop and the next
  // prepare nothing is asked. A reply without the item counts as 0.
  if (mbStartPositionKnown || mbReleased) return;
  const auto ticks = askTicks("start position", "GetStartPosition");
  if (!ticks) log().error("get start position from message failed, check me!");
  mStartPosition = ticks.value_or(0) / kTicksPerMs;
  mbStartPositionKnown = true;
  log().verbose("updateStartPosition2:%ldms", mStartPosition.load());
}

void CorvaPlayerInterface::updateDuration() {
  if (!engine()) return;
  const auto ticks = askTicks("duration", "updateDuration");
  if (!ticks) log().error("get position from message failed, check me!");
  mDuration = ticks.value_or(0) / kTicksPerMs;
  log().verbose("CorvaPlayerInterface updateDuration %lld.", static_cast<long long>(mDuration));
}

void CorvaPlayerInterface::getSliceUrl(int32_t slice, std::string* url) const {
  AMessage question;
  question.setInt32("get slice url", 1);
  question.setInt32("curr slice id", slice);
  // The result can be ignored, for without an answer the caller's url keeps its value.
  ask(question);
  *url = FindString(question, "slice url").value_or(*url);
}

int32_t CorvaPlayerInterface::getCurAudioTrackInfo() const {
  AMessage question;
  question.setInt32("current audio track", 0);
  if (!ask(question)) log().verbose("DKeyCurAudioTrace return error, audio track may be wrong");
  log().verbose("current audio track : %d", FindInt32(question, "current audio track").value_or(0));
  return PLAYER_OK;
}
