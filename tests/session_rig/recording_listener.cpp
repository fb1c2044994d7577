/*
 * Stores each message of a session in order of arrival, so that a test can wait for a code and
 * then look at what came. mLock guards the messages but not the switches.
 */
#include "tests/session_rig/recording_listener.h"

#include "player/session/base/session_utils.h"
#include "tests/support/wait_until.h"

namespace rig {

void RecordingListener::notify(int what, int ext1, int ext2, const std::string& str) {
  const std::scoped_lock lock(mLock);
  mMessages.push_back({.msg = what, .ext1 = ext1, .ext2 = ext2, .str = str});
}

// The group is ignored, so a switch has the same value in each.
std::string RecordingListener::getInfo(const std::string&, const std::string& key) {
  return MirvoPlayerNS::getMapString(switches, key.c_str());
}

std::vector<RecordingListener::Para> RecordingListener::all(int what) const {
  const std::scoped_lock lock(mLock);
  std::vector<Para> found;
  for (const Para& message : mMessages) {
    if (message.msg == what) found.push_back(message);
  }
  return found;
}

std::vector<int> RecordingListener::order(const std::set<int>& codes) const {
  const std::scoped_lock lock(mLock);
  std::vector<int> found;
  for (const Para& message : mMessages) {
    if (codes.contains(message.msg)) found.push_back(message.msg);
  }
  return found;
}

// Counts from the last clear(), so messages that came before the call count too. The lock is taken
// anew for each check, which lets notify() in between.
bool RecordingListener::await(int what, size_t times) const {
  return support::waitUntil([&] { return count(what) >= times; });
}

void RecordingListener::clear() {
  const std::scoped_lock lock(mLock);
  mMessages.clear();
}

}  // namespace rig
