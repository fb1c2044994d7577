/*
 * Turns the protocols' asynchronous calls into calls that wait, and internal error codes into
 * public ones. Each waiting twin gives waitFor a lambda that starts the operation with the
 * callback it is handed; waitFor then blocks on that callback, copies the value out on success and
 * maps the code. Two small helpers convert times to and from text.
 */
#include "multiscreen/core/protocol_base.h"

#include <cinttypes>
#include <cstdio>
#include <future>
#include <tuple>

#include "multiscreen/dlna/text.h"

namespace multiscreen {
namespace {

// A code belongs to a range when it is at most first and above first - count: {-60001, 6, 50021}
// takes -60001 to -60006 and gives 50021 to 50026. The public codes lie in none of the ranges, so
// mapping twice does no harm.
constexpr struct {
  int first;  // the codes count down from here
  int count;
  int firstPublic;
} kCodeRanges[] = {{401, 1, 50020}, {-90001, 5, 50001}, {-60001, 6, 50021}, {-50001, 6, 50040}};

// Keeps the outcome for a caller that waits.
template <class... Value>
class ActionCallback : public MultiScreenCallback<Value...> {
 public:
  void onError(int code) override { mCode.set_value(code); }
  void onSuccess(Value... value) override {
    // The value must be in place before the code is set, since set_value wakes the waiting thread,
    // which reads mValue next. A promise takes one outcome, so a callback may be completed only
    // once.
    mValue = {std::move(value)...};
    mCode.set_value(0);
  }

  int wait(std::chrono::milliseconds limit, Value&... value) {
    if (mDone.wait_for(limit) == std::future_status::timeout) return kTimedOut;
    // get uses the future up, so each object serves a single wait.
    const int code = mDone.get();
    if (code == 0) std::tie(value...) = mValue;
    return code;
  }

 private:
  // Must stay above mDone, which is initialised from it.
  std::promise<int> mCode;
  std::future<int> mDone = mCode.get_future();
  std::tuple<Value...> mValue;
};

// The type of value picks the callback: an int gives Callback<int>, no value gives Callback<>. The
// outcome is shared, because the operation may complete after a timeout has already ended this
// call.
template <class... Value>
int waitFor(int32_t milliseconds, const auto& operation, Value&... value) {
  const auto outcome = std::make_shared<ActionCallback<Value...>>();
  operation(Callback<Value...>(outcome));
  return mapErrorCode(outcome->wait(std::chrono::milliseconds(milliseconds), value...));
}

}  // namespace

int mapErrorCode(int code) {
  for (const auto& [first, count, firstPublic] : kCodeRanges) {
    if (code <= first && code > first - count) return firstPublic + (first - code);
  }
  // Codes outside the ranges, 0 among them, pass unchanged.
  return code;
}

std::string msToTimeText(int64_t milliseconds) {
  // Drops the fraction: 3723999 gives 3723 seconds and so "01:02:03". Hours are not wrapped, and a
  // hundred of them give "100:00:00".
  const int64_t seconds = milliseconds / 1000;
  char text[64];
  std::snprintf(text, sizeof text, "%02" PRId64 ":%02" PRId64 ":%02" PRId64, seconds / 3600,
                seconds / 60 % 60, seconds % 60);
  return text;
}

int32_t timeTextToSeconds(const std::string& text) { return dlna::TimeTextToSeconds(text); }

int ProtocolBase::subscribeEvent(Text uuid) {
  // syncTimeout is read when the call begins, so a change does not reach a call that already
  // waits.
  return waitFor(syncTimeout, [&](auto done) { subscribeEvent(uuid, done); });
}

int ProtocolBase::unsubscribeEvent() {
  return waitFor(syncTimeout, [&](auto done) { unsubscribeEvent(done); });
}

int ProtocolBase::start(Text id, Text uri, Text metadata, int64_t startPosition, int64_t duration) {
  return waitFor(syncTimeout,
                 [&](auto done) { start(id, uri, metadata, startPosition, duration, done); });
}

int ProtocolBase::stop() {
  return waitFor(syncTimeout, [&](auto done) { stop(done); });
}

int ProtocolBase::play() {
  return waitFor(syncTimeout, [&](auto done) { play(done); });
}

int ProtocolBase::pause() {
  return waitFor(kUsualWait, [&](auto done) { pause(done); });
}

int ProtocolBase::getCurrentPosition(int64_t& position) {
  return waitFor(
      kUsualWait, [&](auto done) { getCurrentPosition(done); }, position);
}

int ProtocolBase::seek(int64_t target) {
  return waitFor(kUsualWait, [&](auto done) { seek(target, done); });
}

int ProtocolBase::setMute(bool on) {
  return waitFor(kUsualWait, [&](auto done) { setMute(on, done); });
}

int ProtocolBase::getMute(bool& on) {
  return waitFor(
      kUsualWait, [&](auto done) { getMute(done); }, on);
}

int ProtocolBase::setVolume(int volume) {
  return waitFor(kUsualWait, [&](auto done) { setVolume(volume, done); });
}

int ProtocolBase::getVolume(int& volume) {
  return waitFor(
      kUsualWait, [&](auto done) { getVolume(done); }, volume);
}

int ProtocolBase::getMaxVolume(int& volume) {
  return waitFor(
      kUsualWait, [&](auto done) { getMaxVolume(done); }, volume);
}

int ProtocolBase::getMinVolume(int& volume) {
  return waitFor(
      kUsualWait, [&](auto done) { getMinVolume(done); }, volume);
}

int ProtocolBase::getTransportState(std::string& state) {
  return waitFor(
      kUsualWait, [&](auto done) { getTransportState(done); }, state);
}

int ProtocolBase::getTransportStatus(std::string& status) {
  return waitFor(
      kUsualWait, [&](auto done) { getTransportStatus(done); }, status);
}

int ProtocolBase::getPlaySpeed(std::string& speed) {
  return waitFor(
      kUsualWait, [&](auto done) { getPlaySpeed(done); }, speed);
}

int ProtocolBase::getMediaDuration(int64_t& duration) {
  // done is a Callback<int64_t> here, so the call inside the lambda resolves to the asynchronous
  // overload and not back to this one.
  return waitFor(
      kUsualWait, [&](auto done) { getMediaDuration(done); }, duration);
}

int ProtocolBase::getCurrentURI(std::string& uri) {
  return waitFor(
      kUsualWait, [&](auto done) { getCurrentURI(done); }, uri);
}

int ProtocolBase::sendAuthentication(const ClientInfo& client, Text password) {
  return waitFor(kUsualWait, [&](auto done) { sendAuthentication(client, password, done); });
}

}  // namespace multiscreen
