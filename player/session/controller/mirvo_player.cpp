/*
 * Connects the core's events, the session's queues and the application's listener. An event from
 * the core is mapped to a dispatcher code and runs the action registered for its player, while
 * messages for the application are queued and delivered from the message queue. setListener has to
 * come first, because it starts the queues; until then posted events are only logged and dropped.
 * The remaining functions are the state tests and the tagged logging that the operations rely on.
 */
#include "player/session/controller/mirvo_player.h"

#include "player/session/controller/messages/core_codes.h"
#include "player/session/controller/mirvo_player_event.h"

namespace MirvoPlayerNS {
namespace {

// Both macros expand when this source file is compiled, so the text tells the age of this object
// and not of the whole library.
constexpr const char* kBuildText = __DATE__ "-" __TIME__;
constexpr const char* kVersionLine = "MirvoPlayer lib Version(version):3.8.2";

// Nobody registers 0 and 1.
int dispatchCodeOf(const CoreEvent& event) {
  // These codes are registered under the same number that the core sends, so they pass through
  // unchanged.
  for (const int code :
       {kOnSeekComplete, kOnSeekFeedback, kOnPrepared, kOnCompleted, kOnSwitchCheck}) {
    if (event.msg == code) return code;
  }
  // Extended information is told apart by ext1. One with kPrepareTimedOut, for instance, is
  // dispatched as kOnPrepareStarted, and an unlisted ext1 gives 0.
  if (event.msg != MEDIA_EVENT_INFO_EXTEND) return 1;
  if (event.ext1 == TYPE_MSG_FIRST_FRAME_TIME) return kOnFirstFrame;
  if (event.ext1 == kInfoHttpError) return kOnHttpError;
  return event.ext1 == kPrepareTimedOut ? kOnPrepareStarted : 0;
}

}  // namespace

// The parameters are copied because the event fires after the caller has returned. A null pointer
// gives default ones.
MirvoPlayerEvent::MirvoPlayerEvent(MirvoPlayer* session, Operation action, const Para* para)
    : mSession(session), mAction(action), mPara(para ? *para : Para{}) {
  // Queued handlers find these two texts empty, whatever the poster put in them.
  mPara.str3.clear();
  mPara.str4.clear();
}

// The handler works on the event's own copy, and its result is dropped.
void MirvoPlayerEvent::fire(TimedEventQueue*, int64_t) { (mSession->*mAction)(mPara); }

MirvoPlayer::MirvoPlayer() : MirvoPlayer([] { return CorvaPlayer::create(); }) {}

// The maker is only stored here; constructing a session creates no core player.
MirvoPlayer::MirvoPlayer(CoreMaker makeCore) : mMakeCore(std::move(makeCore)) {
  logInfo("MirvoPlayer Release: Time(%s)", kBuildText);
  logInfo("%s", kVersionLine);
}

MirvoPlayer::~MirvoPlayer() {
  logInfo("MirvoPlayer::~MirvoPlayer enter");
  // Either one is reason enough to release: the threads may run without a core. The statistics are
  // reset in both cases.
  if (mMsgQueueStarted || mCorvaPlayer) release();
  CorvaPlayer::resetNetCacheStatistics();
  logInfo("MirvoPlayer::~MirvoPlayer exit");
}

void MirvoPlayer::setListener(std::shared_ptr<MirvoPlayerNS::Listener> listener) {
  const std::scoped_lock lock(mApiLock);
  {
    // Kept to the assignment alone, so listener() can be called from threads that do not hold
    // mApiLock.
    const std::scoped_lock listenerLock(mListenerLock);
    mListener = listener;
  }
  // While the queues run, a further call only replaces the listener.
  if (!mQueuesStarted) {
    for (auto* queue : {&mEventQueue, &mZudMsgQueue, &mCachedSourceQueue, &mMsgQueue}) {
      queue->attachLogBase(this);
    }
    mDispatcher.attachLogBase(this);
    mEventQueue.start("MirvoPlayer Event Queue");
    mZudMsgQueue.start("MirvoPlayer ZudMsg Queue");
    mCachedSourceQueue.start("MirvoPlayer CachedSource Queue");
    // The hooks keep the listener alive as long as the thread.
    mMsgQueue.start(
        "MirvoPlayer Msg Queue", [listener] {}, [listener] {});
    // The flags must be set before the post below, which would otherwise be dropped.
    mQueuesStarted = mMsgQueueStarted = true;
  }
  logTagged("MirvoPlayer Release: Time(%s)", kBuildText);
  logTagged("%s", kVersionLine);
  post(MEDIA_INFO_BUILD_TIME, -1, -1, kBuildText);
}

// Answers a counted copy, so a listener that is replaced meanwhile lives until its running
// notification returns.
std::shared_ptr<MirvoPlayerNS::Listener> MirvoPlayer::listener() {
  const std::scoped_lock lock(mListenerLock);
  return mListener;
}

// The result is 0 even when the message is dropped.
int MirvoPlayer::postMsg(const Para& para) {
  logVerbose("MirvoPlayer::postMsg msg %d, ext1 %d, ext2 %d, str %s", para.msg, para.ext1,
             para.ext2, para.str.c_str());
  if (mMsgQueueStarted) {
    mMsgQueue.postImmediateEvent(
        std::make_shared<MirvoPlayerEvent>(this, &MirvoPlayer::onMessageEvent, &para));
  } else {
    logTagged("MirvoPlayer::postMsg msg thread not start");
  }
  return 0;
}

int MirvoPlayer::postZudMsg(const Para& para) {
  logDebug("MirvoPlayer::postZudMsg msg %d, ext1 %d, ext2 %d, str %s", para.msg, para.ext1,
           para.ext2, para.str.c_str());
  if (mQueuesStarted) {
    mZudMsgQueue.postImmediateEvent(
        std::make_shared<MirvoPlayerEvent>(this, &MirvoPlayer::zudMsgProcess, &para));
  } else {
    logTagged("MirvoPlayer::postZudMsg msg thread not start");
  }
  return 0;
}

int MirvoPlayer::postSource(const Para& para) {
  logInfo("MirvoPlayer::postSource str %s", para.str.c_str());
  if (mQueuesStarted) {
    mCachedSourceQueue.postImmediateEvent(
        std::make_shared<MirvoPlayerEvent>(this, &MirvoPlayer::onAddCachedSourceEvent, &para));
  } else {
    logTagged("MirvoPlayer::postZudMsg msg thread not start");
  }
  return 0;
}

int MirvoPlayer::onMessageEvent(Para& para) {
  tell(para.msg, para.ext1, para.ext2, para.str);
  return 0;
}

void MirvoPlayer::post(int what, int ext1, int ext2, std::string str) {
  postMsg({.msg = what, .ext1 = ext1, .ext2 = ext2, .str = std::move(str)});
}

// Calls the listener on the current thread. The listener's lock is already free again by then, so
// notify does not run under it.
void MirvoPlayer::tell(int what, int ext1, int ext2, const std::string& str) {
  if (const auto receiver = listener()) receiver->notify(what, ext1, ext2, str);
}

void MirvoPlayer::handleEvent(const CoreEvent& event) {
  logVerbose("MirvoPlayer::handleEvent id %d msg %d, ext1 %d, ext2 %d", event.id, event.msg,
             event.ext1, event.ext2);
  // The player's id travels as an argument of dispatch, and para.msg keeps its default.
  Para para{.ext1 = event.ext1, .ext2 = event.ext2, .str = event.str};
  mDispatcher.dispatch(event.id, dispatchCodeOf(event), para);
}

// Wraps an action without a result into the handler form of the dispatcher, which wants an int.
void MirvoPlayer::on(int id, int code, Action action, int persistent) {
  const auto handler = [action = std::move(action)](Para& para) {
    action(para);
    return 0;
  };
  mDispatcher.registerCallback(id, code, handler, persistent);
}

// The line goes in as an argument, so a "%" inside it is not taken for a format.
void MirvoPlayer::log(const char* line) { playerLogToBridge(kLogInfo, "%s", line); }

void MirvoPlayer::logTagged(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  playerLogTaggedV(this, mCurPlayerId, kLogInfo, kSessionTag, format, arguments);
  va_end(arguments);
}

// Idle is exempt although nothing runs then, and the error state counts as releasing wherever it
// stands in the order of the states.
bool MirvoPlayer::isReleasing(const char* operation, Place at) {
  if (mState == MIRVOPLAYER_STATE_IDLE) return false;
  if (mState > MIRVOPLAYER_STATE_STOPPING && mState != MIRVOPLAYER_STATE_ERROR) return false;
  logInfo("MirvoPlayer::%s(%u) instance releasing mState %d", operation, at.line(), mState);
  return true;
}

// Has no exception for idle or error as isReleasing does; only the order of the states decides.
bool MirvoPlayer::isStopped(const char* operation, Place at) {
  if (mState > MIRVOPLAYER_STATE_STOPPING) return false;
  logTagged("%s(%u) Instance stopped, exit", operation, at.line());
  return true;
}

bool MirvoPlayer::lacksCore(const char* operation, Place at) {
  if (mCorvaPlayer) return false;
  logTagged("MirvoPlayer::%s(%u) mCorvaPlayer is nullptr", operation, at.line());
  return true;
}

bool MirvoPlayer::isRunning() const {
  // Relies on the order of SessionState: a state inserted between these two counts as running.
  return mState >= MIRVOPLAYER_STATE_PREPARING && mState <= MIRVOPLAYER_STATE_SEEKING_PAUSED;
}

bool MirvoPlayer::isSeeking() const {
  return mState == MIRVOPLAYER_STATE_SEEKING || mState == MIRVOPLAYER_STATE_SEEKING_PAUSED;
}

}  // namespace MirvoPlayerNS
