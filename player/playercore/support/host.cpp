/*
 * Keeps the current host in one slot under a lock. A change edits a copy and then swaps the
 * pointer, so whoever took the old host keeps it unchanged for as long as they hold it.
 */
#include "player/playercore/support/host.h"

#include <mutex>

namespace {

struct Slot {
  std::mutex lock;
  std::shared_ptr<const PlayerHost> host = std::make_shared<PlayerHost>();
};

Slot& slot() {
  static auto* one = new Slot;  // Never deleted: native threads log until the process ends.
  return *one;
}

}  // namespace

std::shared_ptr<const PlayerHost> PlayerHost::current() {
  const std::scoped_lock lock(slot().lock);
  return slot().host;
}

void PlayerHost::change(const std::function<void(PlayerHost&)>& edit) {
  const std::scoped_lock lock(slot().lock);
  auto changed = std::make_shared<PlayerHost>(*slot().host);
  // Runs with the lock held, and the mutex is not recursive: the edit must not call current() or
  // change().
  edit(*changed);
  slot().host = std::move(changed);
}
