#include "multiscreen/upnp/subscriptions.h"

#include <algorithm>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/http_client.h"
#include "multiscreen/upnp/sleep.h"

namespace upnp {
namespace {

using namespace std::chrono_literals;

constexpr int kHttpOk = 200;
constexpr int kForEver = -1;
constexpr auto kRenewAhead = 10s;
constexpr auto kLookForRenewalsEvery = 1s;
constexpr auto kFarewellLimit = 2s;

SubscriptionEvent requestSubscription(const std::string& url, std::vector<std::string> headers,
                                      int seconds, const std::stop_token& stop) {
  headers.push_back("TIMEOUT: Second-" + (seconds < 0 ? "infinite" : std::to_string(seconds)));
  const HttpAnswer answer = HttpExchange({"SUBSCRIBE", url, std::move(headers)}, stop);
  if (answer.error != kSuccess) return {answer.error, "", url};
  if (answer.status != kHttpOk) return {kSubscribeUnaccepted, "", url};

  const std::string id = answer.head.header("sid");
  const std::string timeout = LowerCase(answer.head.header("timeout"));
  const int granted =
      timeout == "second-infinite" ? kForEver : LeadingInt32(timeout.substr(timeout.find('-') + 1));
  if (id.empty() || granted == 0) return {kBadResponse, "", url};
  return {kSuccess, id, url, granted};
}

int cancelSubscription(const std::string& url, const std::string& id, const std::stop_token& stop) {
  const HttpAnswer answer = HttpExchange({"UNSUBSCRIBE", url, {"SID: " + id}}, stop);
  if (answer.error != kSuccess) return answer.error;
  return answer.status == kHttpOk ? kSuccess : kUnsubscribeUnaccepted;
}

std::chrono::steady_clock::time_point renewalTime(int grantedSeconds) {
  if (grantedSeconds < 0) return std::chrono::steady_clock::time_point::max();
  return std::chrono::steady_clock::now() + std::chrono::seconds(grantedSeconds) - kRenewAhead;
}

}  // namespace

Subscriptions::Subscriptions(std::stop_token stop, RenewalFailed renewalFailed)
    : mStop(std::move(stop)),
      mRenewalFailed(std::move(renewalFailed)),
      mRenewer([this] { renewWhenDue(); }) {}

SubscriptionEvent Subscriptions::subscribe(const std::string& publisherUrl,
                                           const std::string& deliveryUrl, int seconds) {
  std::unique_lock lock(mLock);
  ++mUnderWay;
  lock.unlock();
  const SubscriptionEvent result = requestSubscription(
      publisherUrl, {"CALLBACK: <" + deliveryUrl + ">", "NT: upnp:event"}, seconds, mStop);
  lock.lock();
  --mUnderWay;
  if (result.error == kSuccess) {
    mActive[result.subscriptionId] = {publisherUrl, seconds, renewalTime(result.timeout)};
  }
  mChanged.notify_all();
  return result;
}

SubscriptionEvent Subscriptions::unsubscribe(const std::string& id) {
  std::unique_lock lock(mLock);
  const auto entry = mActive.extract(id);
  lock.unlock();
  if (!entry) return {kInvalidSubscription, id};
  const std::string& url = entry.mapped().publisherUrl;
  return {cancelSubscription(url, id, mStop), id, url};
}

void Subscriptions::unsubscribeAll() {
  std::unique_lock lock(mLock);
  const auto ended = std::exchange(mActive, {});
  lock.unlock();
  if (ended.empty()) return;

  std::stop_source patience;
  const std::jthread clock([&](const std::stop_token& done) {
    SleepUnlessStopped(kFarewellLimit, done);
    patience.request_stop();
  });
  for (const auto& [id, subscription] : ended) {
    cancelSubscription(subscription.publisherUrl, id, patience.get_token());
  }
}

bool Subscriptions::contains(const std::string& id) {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, mStop, [&] { return mActive.contains(id) || mUnderWay == 0; });
  return mActive.contains(id);
}

void Subscriptions::renewWhenDue() {
  while (SleepUnlessStopped(kLookForRenewalsEvery, mStop)) {
    std::unique_lock lock(mLock);
    const auto active = mActive;
    lock.unlock();
    for (const auto& [id, subscription] : active) {
      if (subscription.renewAt <= Clock::now()) renew(id, subscription);
    }
  }
}

void Subscriptions::renew(const std::string& id, const Subscription& subscription) {
  const std::string& url = subscription.publisherUrl;
  const SubscriptionEvent result =
      requestSubscription(url, {"SID: " + id}, subscription.requestedSeconds, mStop);
  std::unique_lock lock(mLock);
  const auto entry = mActive.find(id);
  if (entry == mActive.end() || result.error == kCanceled) return;
  if (result.error == kSuccess) {
    entry->second.renewAt = renewalTime(result.timeout);
    return;
  }
  mActive.erase(entry);
  lock.unlock();
  mRenewalFailed({result.error, id, url});
}

}  // namespace upnp
