/*
 * Collects the facts of one change of server and turns them into a text of `name=value;` pairs.
 * `begin` starts the clock, the setters add what becomes known, and `succeed` or `fail` goes
 * through `finish`, which makes the text and resets everything. Each call takes the lock for
 * itself, so other threads may come in between two calls.
 */
#include "media/libnetcache/simple/address_switch.h"

#include <utility>

#include "common/osal/number_text.h"
#include "media/libnetcache/tools/mv_clock.h"

bool AddressSwitch::running() const {
  const std::scoped_lock lock(mLock);
  return mFacts.startUs != 0;
}

void AddressSwitch::begin(std::string addressInUse, int32_t waterLevel) {
  const std::scoped_lock lock(mLock);
  // Replaces all fields, so what an earlier change or a stray setter left is gone. For the same
  // reason `setBefore` has to come later.
  mFacts = {mv_steady_us(), std::move(addressInUse), waterLevel};
}

void AddressSwitch::setBefore(std::string address, double speed) {
  const std::scoped_lock lock(mLock);
  mFacts.before = std::move(address);
  mFacts.speedBefore = speed;
}

void AddressSwitch::setAfter(std::string address) {
  const std::scoped_lock lock(mLock);
  mFacts.after = std::move(address);
}

void AddressSwitch::setSpeedAfter(double speed) {
  const std::scoped_lock lock(mLock);
  mFacts.speedAfter = speed;
}

void AddressSwitch::cancel() {
  const std::scoped_lock lock(mLock);
  mFacts = {};
}

std::optional<std::string> AddressSwitch::succeed(int32_t sliceId, int64_t position) {
  return finish(true, sliceId, position);
}

std::optional<std::string> AddressSwitch::fail(std::string address, int32_t sliceId,
                                               int64_t position) {
  // Locks and unlocks before `finish` locks again, as `mLock` isn't recursive.
  setAfter(std::move(address));
  return finish(false, sliceId, position);
}

std::optional<std::string> AddressSwitch::finish(bool success, int32_t sliceId, int64_t position) {
  const std::scoped_lock lock(mLock);
  if (mFacts.startUs == 0) return std::nullopt;
  // Emptied under the same lock as the check, so one change gives one report even if two threads
  // end it.
  const Facts facts = std::exchange(mFacts, {});

  using std::to_string;
  const std::pair<const char*, std::string> fields[] = {
      {"isSuccess", success ? "1" : "0"},
      {"beforeIP", facts.before},
      {"afterIP", facts.after},
      {"realUseIp", facts.addressInUse},
      {"bufferState", to_string(facts.waterLevel)},
      {"sliceID", to_string(sliceId)},
      {"slicePos", to_string(position)},
      {"switchTime", to_string(mv_steady_us() - facts.startUs)},
      {"beforeSwitchSpeed", GeneralText(facts.speedBefore)},
      {"afterSwitchSpeed", GeneralText(facts.speedAfter)},
  };
  std::string text;
  // The parentheses make a string first; `name + '='` would only move the pointer.
  for (const auto& [name, value] : fields) text += name + ('=' + value) + ';';
  return text;
}
