/*
 * Keeps handlers under a name and runs them when that name is sent: listed messages in the order
 * they were registered, each followed by its chain.
 */
#include "player/playercore/contracts/core_messages.h"

#include "player/playercore/support/log_manager.h"

MXCoreMsg::Ptr MXCoreMsg::newMsg(const QString& name, Handler handler, Ptr next) {
  return std::make_shared<MXCoreMsg>(MXCoreMsg{name, std::move(handler), std::move(next)});
}

void MXCoreMsgDispatcher::registerMsg(MXCoreMsg::Ptr message) {
  if (!message || message->name.isNull()) return consoleLog("Failed to register msg name is nil");
  const std::scoped_lock lock(mLock);
  msgPool[message->name].append(message);
}

QVariant MXCoreMsgDispatcher::sendMsg(const QString& name, const QVariantMap& userInfo,
                                      const void* sender) {
  if (name.isNull()) {
    consoleLog("Faild to sendMsg invalid msg name");
    return {};
  }
  // Recursive, as the lock is held while handlers run and one of them may send on this thread.
  const std::scoped_lock lock(mLock);
  MXResult result;
  // value() returns a copy of the list, so a handler can register under the same name without
  // upsetting the loop.
  for (const MXCoreMsg::Ptr& message : msgPool.value(name)) {
    if (message->handler) {
      result = message->handler(userInfo, sender);
      if (result.stop) break;
    }
    // A chained message without a handler ends the chain, while a listed one without a handler
    // still has its chain run.
    for (auto next = message->next; next && next->handler; next = next->next) {
      result = next->handler(userInfo, sender);
      if (result.stop) break;
    }
  }
  return result.rcValue;
}
