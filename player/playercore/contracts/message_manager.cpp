/*
 * Posts each action to the main thread along with the sender's resetCount at that moment; an
 * action sent at count 4 is dropped if the count is 5 when it runs.
 */
#include "player/playercore/contracts/message_manager.h"

#include "sdk/kit/serial_queue.h"

void MXCorePlayerMsgManager::sendAction(MXCoreSchemePlayerFeature* sender, Action action) {
  if (!action || !sender || sender != currentInternalPlayer) return;
  kit::postToMain([self = QPointer(this), player = QPointer(sender), count = sender->resetCount,
                   action = std::move(action)] {
    if (!self || !player || player != self->currentInternalPlayer) return;
    if (player->resetCount == count && self->delegate) action(*self->delegate.get());
  });
}
