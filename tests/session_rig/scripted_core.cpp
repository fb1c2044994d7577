/*
 * Stands in for the engine: the session's calls change entries in mSources, and the listeners are
 * called from a thread of its own. Most calls go through withSource(), which finds the entry and
 * changes it under mLock. Callbacks go through later(), so the session can call back into this
 * object without meeting a lock its own call still holds.
 */
#include "tests/session_rig/scripted_core.h"

#include <utility>

#include "player/session/base/session_utils.h"

namespace rig {
namespace {

using MirvoPlayerNS::contains;
using MirvoPlayerNS::TimedEventQueue;

struct Callback : TimedEventQueue::Event {
  explicit Callback(std::function<void()> function) : body(std::move(function)) {}
  void fire(TimedEventQueue*, int64_t) override { body(); }
  std::function<void()> body;
};

}  // namespace

ScriptedCore::ScriptedCore(MirvoPlayerNS::MirvoPlayer& session) : mSession(session) {
  mThread.start("scripted core");
}

ScriptedCore::~ScriptedCore() { mThread.stop(false); }

int ScriptedCore::idOf(const std::string& part) const {
  const std::scoped_lock lock(mLock);
  for (const auto& [id, source] : mSources) {
    // The slash ties the match to the start of a path part. If several match, the lowest id wins.
    if (contains(source.url, "/" + part)) return id;
  }
  return -1;
}

ScriptedCore::Source ScriptedCore::source(const std::string& part) const {
  // Looked up before locking, because idOf() takes the same lock, which is not recursive. The
  // source may vanish in between, hence the second check.
  const int id = idOf(part);
  const std::scoped_lock lock(mLock);
  return mSources.contains(id) ? mSources.at(id) : Source{};
}

size_t ScriptedCore::sourceCount() const {
  const std::scoped_lock lock(mLock);
  return mSources.size();
}

void ScriptedCore::moveTo(int id, int64_t position) {
  withSource(id, [&](Source& source) { source.position = position; });
}

void ScriptedCore::complete(int id) {
  // Moved first, so that a session asking for the position during onCompletion() already finds the
  // end.
  moveTo(id, kDurationMs);
  later([this, id] {
    static_cast<corvaplayer::OnCompletionListener&>(mSession).onCompletion(this, id);
  });
}

void ScriptedCore::completeSeek(int id) {
  later([this, id] {
    static_cast<corvaplayer::OnSeekCompleteListener&>(mSession).onSeekComplete(this, id);
  });
}

void ScriptedCore::report(int id, int what, int extra, Param param) {
  // Captures copies, as the callback runs after this call has returned.
  later([=, this] {
    static_cast<corvaplayer::OnInfoExtendListener&>(mSession).onInfoExtend(this, id, what, extra,
                                                                           param);
  });
}

int32_t ScriptedCore::addDataSource(const char* url, const SourceOptions*) {
  // Refused before an id is used up or an entry is made.
  if (contains(url, "refused")) return PLAYER_NO_MEMORY;
  const std::scoped_lock lock(mLock);
  mSources[mNextId] = {url};
  // Ids only rise, so a deleted source's id never comes to mean another one.
  return mNextId++;
}

int32_t ScriptedCore::delDataSource(int32_t id) {
  const std::scoped_lock lock(mLock);
  return mSources.erase(id) ? PLAYER_OK : PLAYER_INVALID_OPERATION;
}

int32_t ScriptedCore::destroy(int32_t id) {
  bool hasInstance = false;
  withSource(id, [&](Source& source) { hasInstance = source.hasInstance; });
  // Without an instance the source stays listed, and delDataSource() has to remove it. That method
  // locks for itself, so it is called outside withSource().
  return hasInstance ? delDataSource(id) : PLAYER_INVALID_OPERATION;
}

int32_t ScriptedCore::activeDataSource(int32_t id) {
  return withSource(id, [&](Source& source) {
    source.hasInstance = true;
    // From here on, the id -1 means this source. Once it is deleted, calls with -1 fail until
    // another is activated.
    mActive = id;
  });
}

int32_t ScriptedCore::prepareAsync(int32_t id) {
  return withSource(id, [&](Source& source) {
    source.hasInstance = true;
    // Leaves only the lambda: the call still returns PLAYER_OK, but onPrepared() does not follow.
    if (contains(source.url, "silent")) return;
    later([this, id] {
      static_cast<corvaplayer::OnPreparedListener&>(mSession).onPrepared(this, id);
    });
  });
}

int32_t ScriptedCore::start(int32_t id) {
  return withSource(id, [&](Source& source) {
    source.playing = true;
    // Only the first start reports a picture; resuming after a pause finds shown already true.
    // report() merely posts, so calling it under the lock is fine.
    if (!std::exchange(source.shown, true)) report(id, TYPE_MSG_FIRST_FRAME_TIME);
  });
}

int32_t ScriptedCore::pause(int32_t id) {
  return withSource(id, [](Source& source) { source.playing = false; });
}

int32_t ScriptedCore::seekTo(int32_t ms) {
  // Just noted: the position stays until moveTo(), and the session hears of the seek's end through
  // completeSeek().
  return withSource(-1, [&](Source& source) { source.seeks.push_back(ms); });
}

int32_t ScriptedCore::setParameter(int32_t key, const Param& value, int32_t id) {
  return withSource(id, [&](Source& source) { source.parameters[key] = value; });
}

int32_t ScriptedCore::getCurrentPosition(int64_t* ms, int32_t id) {
  return withSource(id, [&](Source& source) { *ms = source.position; });
}

int32_t ScriptedCore::getDuration(int64_t* ms) {
  return withSource(-1, [&](Source&) { *ms = kDurationMs; });
}

// Runs the change under mLock, so it must not call anything that locks again, such as idOf() or
// moveTo(). For an unknown id the change does not run, and output arguments keep their values.
int32_t ScriptedCore::withSource(int id, const std::function<void(Source&)>& change) {
  const std::scoped_lock lock(mLock);
  const auto found = mSources.find(id == -1 ? mActive : id);
  if (found == mSources.end()) return PLAYER_INVALID_OPERATION;
  change(found->second);
  return PLAYER_OK;
}

void ScriptedCore::later(std::function<void()> callback) {
  mThread.postImmediateEvent(std::make_shared<Callback>(std::move(callback)));
}

}  // namespace rig
