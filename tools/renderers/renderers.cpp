/*
 * Searches the network for renderers and, if asked, plays an address on one and follows it until
 * it stops. The stack's threads put device texts and answers into mailboxes, and the main thread
 * takes them out with a deadline, so search, cast and follow read as plain steps. A failure at any
 * step is thrown as a runtime_error, which run turns into its result. Session uses process-wide
 * objects, so two must not overlap.
 */
#include "tools/renderers/renderers.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <set>
#include <stdexcept>
#include <thread>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/device_text.h"

namespace renderers {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kAskEvery = 250ms;
constexpr auto kAnswerLimit = 45s;  // longer than the stack waits
constexpr auto kStartLimit = 30s;
constexpr int kConnectSeconds = 10;
// The bound also keeps the search deadline, which is counted in the clock's fine ticks, far from
// overflow.
constexpr int kLongestSearchSeconds = 24 * 60 * 60;

// Carries values from the stack's threads to the main thread.
template <typename Value>
class Mailbox {
 public:
  void put(Value value) {
    const std::lock_guard lock(mLock);
    mValues.push_back(std::move(value));
    mFilled.notify_one();
  }

  // Gives the values in the order they came. A value already waiting is handed over even when the
  // deadline has passed; none means the box was still empty then.
  std::optional<Value> take(Clock::time_point deadline) {
    std::unique_lock lock(mLock);
    if (!mFilled.wait_until(lock, deadline, [this] { return !mValues.empty(); })) return {};
    Value value = std::move(mValues.front());
    mValues.pop_front();
    return value;
  }

 private:
  std::mutex mLock;
  std::condition_variable mFilled;
  std::deque<Value> mValues;
};

// The device event callback is a plain function and has no other way here.
Mailbox<std::string>* gDeviceTexts = nullptr;

// The control point from its start to its stop. Failures are thrown.
class Session : public dlna::QuietDelegate {
 public:
  Session(const Options& options, const Print& print) : mOptions(options), mPrint(print) {
    // Must be set before the callback is registered, as the callback uses it without a check.
    gDeviceTexts = &mDeviceTexts;
    upnp::UpnpSetNetwork(options.network);
    dlna::DmrDeviceManager::GetInstance()->SetDelegate(this);
    mPoint.EnableUpnpNoblockingConnect(kConnectSeconds, 1);
    mPoint.Init();
    // In place of the list, which holds only so many.
    dlna::SetDeviceEventCallback([](int32_t event, const std::string& text, const int32_t*) {
      if (event == dlna::kDeviceDescribed) gDeviceTexts->put(text);
    });
  }

  ~Session() override {
    // The mailboxes are destroyed only after this body, so an answer that comes while the stack
    // stops still has a place to go.
    mPoint.Uninit();
    dlna::DmrDeviceManager::GetInstance()->SetDelegate(nullptr);
  }

  void run() {
    if (mPoint.StartSearch() != 0) throw std::runtime_error("no usable network interface");
    const auto renderer = search();
    dlna::SetDeviceEventCallback(nullptr);  // or the texts pile up for as long as the film runs
    // Without an address the search has run its full time and its printed texts are the whole
    // result.
    if (mOptions.address.empty()) return;
    if (!renderer) throw std::runtime_error("renderer not found: " + mOptions.udn);
    cast(*renderer);
    follow(*renderer);
  }

 private:
  struct Answer {
    int error;
    std::string text = {};
  };

  std::optional<dlna::DmrDevice> search() {
    const auto deadline = Clock::now() + mOptions.searchTime;
    std::set<std::string> printed;
    while (const auto text = mDeviceTexts.take(deadline)) {
      const auto renderer = dlna::ParseDeviceText(*text);
      // A renderer may be described more than once. Only its first text is printed and compared
      // with the wanted UDN.
      if (!renderer || !printed.insert(renderer->UDN).second) continue;
      mPrint(*text);
      if (!mOptions.udn.empty() && renderer->UDN == mOptions.udn) return renderer;
    }
    return std::nullopt;
  }

  // Answers carry no action name, so they are told apart by order alone: the first one taken
  // belongs to SetAVTransportURI, the second to Play. If the first is an error, the second is not
  // waited for.
  void cast(const dlna::DmrDevice& renderer) {
    const int sent = mPoint.SetAVTransportURI("0", mOptions.address, "", nullptr, &renderer);
    await("SetAVTransportURI", sent);
    await("Play", 0);  // the control point sends it by itself
  }

  // Polls the state, since a stopped renderer may be one that has not begun yet. For STOPPED,
  // TRANSITIONING, PLAYING, STOPPED the first state only counts against the start limit, the
  // second marks the start, and the last one returns. A pause counts as started too, so it is
  // followed without a time limit.
  void follow(const dlna::DmrDevice& renderer) {
    const auto startDeadline = Clock::now() + kStartLimit;
    std::string lastState;
    for (bool started = false;; std::this_thread::sleep_for(kAskEvery)) {
      const int sent =
          mPoint.GetTransportInfo("0", std::make_unique<dlna::RequestCookie>(), &renderer);
      const std::string state = await("GetTransportInfo", sent);
      // Stores the new state and compares it with the one before, so a state that lasts for many
      // polls is printed once.
      if (std::exchange(lastState, state) != state) mPrint("state " + LogText(state));
      if (state != "STOPPED" && state != "NO_MEDIA_PRESENT") {
        started = true;
      } else if (started) {
        return;
      } else if (Clock::now() > startDeadline) {
        throw std::runtime_error("the renderer did not start to play");
      }
    }
  }

  // A request that could not be sent gets no callback, so its code is used as the answer at once
  // instead of waiting out the limit. Both kinds of error then end in the same message.
  std::string await(const std::string& action, int sent) {
    const auto answer = sent != 0 ? Answer{sent} : mAnswers.take(Clock::now() + kAnswerLimit);
    if (!answer) throw std::runtime_error("no answer to " + action);
    if (answer->error != 0) {
      throw std::runtime_error(action + " failed with " + std::to_string(answer->error));
    }
    return answer->text;
  }

  void OnSetAVTransportURI(int error, Renderer, Request) override { mAnswers.put({error}); }
  void OnPlay(int error, Renderer, Request) override { mAnswers.put({error}); }
  void OnGetTransportInfo(int error, Renderer, const dlna::DmrTransportInfo& answer,
                          Request) override {
    mAnswers.put({error, answer.CurrentTransportState});
  }

  const Options& mOptions;
  const Print& mPrint;
  dlna::DlnaControlPoint& mPoint = *dlna::DlnaControlPoint::GetInstance();
  Mailbox<std::string> mDeviceTexts;
  Mailbox<Answer> mAnswers;  // one request is under way at a time
};

}  // namespace

std::optional<Options> parseOptions(const std::vector<std::string>& arguments) {
  // Each name needs a value, so the loop can read pairs without a further check.
  if (arguments.size() % 2 != 0) return std::nullopt;
  Options options;
  for (size_t i = 0; i < arguments.size(); i += 2) {
    const std::string& name = arguments[i];
    const std::string& value = arguments[i + 1];
    // Text that is no number becomes -1, which the range check of --seconds refuses. The other
    // names ignore it.
    const int64_t number = ParseInteger(value).value_or(-1);
    if (name == "--interface") {
      options.network.interfaceName = value;
    } else if (name == "--play") {
      options.address = value;
    } else if (name == "--on") {
      options.udn = value;
    } else if (name == "--seconds" && number >= 0 && number <= kLongestSearchSeconds) {
      options.searchTime = std::chrono::seconds(number);
    } else {
      return std::nullopt;
    }
  }
  // An address needs a renderer to play on, and a renderer needs an address. An empty value counts
  // as not given.
  if (options.address.empty() != options.udn.empty()) return std::nullopt;
  return options;
}

std::optional<std::string> run(const Options& options, const Print& print) {
  try {
    // The temporary session is destroyed at the end of this statement, or before the handler runs
    // if run throws, so the stack is stopped before the result is returned.
    Session(options, print).run();
    return std::nullopt;
  } catch (const std::runtime_error& failure) {
    return failure.what();
  }
}

}  // namespace renderers
