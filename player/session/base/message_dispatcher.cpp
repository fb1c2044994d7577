/*
 * Maps a player id and an event code to a handler in one locked hash table. Registration fills an
 * entry, dispatch() looks it up and uses it up unless it is persistent, and the deletions drop one
 * entry or all entries of an id.
 */
#include "player/session/base/message_dispatcher.h"

#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {
namespace {

constexpr const char* kTag = "MessageDispatcher";

// The id fills the upper half and the code the lower. The cast keeps a negative code from
// spreading its sign bits over the id.
int64_t keyOf(int id, int code) { return int64_t{id} << 32 | static_cast<uint32_t>(code); }

}  // namespace

int MessageDispatcher::registerCallback(int id, int code, Handler handler, int persistent) {
  playerLogTagged(mLogBase, logId(), kLogInfo, kTag, "register msg %d for id %d", code, id);
  if (id < 0) return -1;
  const std::scoped_lock lock(mLock);
  mTable[keyOf(id, code)] = {std::move(handler), persistent};
  return 0;
}

int MessageDispatcher::dispatch(int id, int code, Para& para) {
  if (id < 0) return -1;
  Handler handler;
  {
    const std::scoped_lock lock(mLock);
    if (const auto entry = mTable.find(keyOf(id, code)); entry != mTable.end()) {
      // Copied out, and erased if meant for one use, before the call. The handler can then
      // register itself again without blocking on mLock or losing the new entry.
      handler = entry->second.handler;
      if (!entry->second.persistent) mTable.erase(entry);
    }
  }
  // An entry registered with an empty handler is treated like a missing one.
  if (handler) return handler(para);
  playerLogTagged(mLogBase, logId(), kLogError, kTag,
                  "MVPlayerERROR: MessageDispatcher::dispatch Can't find msg %d callback of id %d",
                  code, id);
  return -1;
}

int MessageDispatcher::deleteCallback(int id, int code) {
  playerLog(kLogDebug, kTag, "delcallback msg %d for id %d", code, id);
  if (id < 0) return -1;
  const std::scoped_lock lock(mLock);
  return mTable.erase(keyOf(id, code)) ? 0 : -1;
}

void MessageDispatcher::deleteCallbacks(int id) {
  const std::scoped_lock lock(mLock);
  std::erase_if(mTable, [id](const auto& entry) { return entry.first >> 32 == id; });
}

int MessageDispatcher::logId() const { return mLogBase ? mLogBase->sessionLogId() : -1; }

}  // namespace MirvoPlayerNS
