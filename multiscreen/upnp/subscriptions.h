#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

#include "multiscreen/upnp/events.h"

namespace upnp {

// The client's event subscriptions. A thread of its own renews each before it runs out. The
// operations wait for the device and may be called from any thread.
class Subscriptions {
 public:
  // Runs on the renewing thread. The subscription is gone by then.
  using RenewalFailed = std::function<void(const SubscriptionEvent&)>;

  // `stop` ends all waiting and the renewals; it must be requested before the destructor runs.
  Subscriptions(std::stop_token stop, RenewalFailed renewalFailed);

  SubscriptionEvent subscribe(const std::string& publisherUrl, const std::string& deliveryUrl,
                              int seconds);
  SubscriptionEvent unsubscribe(const std::string& id);
  // Tells the devices too, but waits only briefly for them.
  void unsubscribeAll();
  // Once, after the stop.
  void waitForRenewer() { mRenewer.join(); }

  // A device's first event can overtake its answer, so this waits for subscriptions under way.
  bool contains(const std::string& id);

 private:
  using Clock = std::chrono::steady_clock;
  struct Subscription {
    std::string publisherUrl;
    int requestedSeconds;
    Clock::time_point renewAt;
  };

  void renewWhenDue();
  void renew(const std::string& id, const Subscription& subscription);

  const std::stop_token mStop;
  const RenewalFailed mRenewalFailed;
  std::mutex mLock;
  std::condition_variable_any mChanged;
  std::map<std::string, Subscription> mActive;  // by the identifier that the device granted
  int mUnderWay = 0;
  std::jthread mRenewer;
};

}  // namespace upnp
