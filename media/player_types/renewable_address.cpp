/*
 * Connects a reader whose address was refused with whoever offered that address. Offers stand in
 * one process-wide list; a reader finds its offer by the url, asks, and polls until the count of
 * answers changes. One lock guards the list and the urls and counts in it, and shared ownership
 * keeps an offer alive for a reader that still waits.
 */
#include "media/player_types/renewable_address.h"

#include <algorithm>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

struct RenewableAddress::Offer {
  std::string url;
  const std::function<void()> ask;
  // Counted, so that a waiting reader notices even an answer that repeats the old url.
  int answers = 0;
};

struct RenewableAddress::Offers {
  // Never destroyed: readers may ask while the process ends.
  static Offers& all() {
    static Offers& offers = *new Offers;
    return offers;
  }

  std::mutex lock;  // guards what the offers hold, too
  std::vector<std::shared_ptr<Offer>> list;
};

RenewableAddress::RenewableAddress(std::string url, std::function<void()> ask)
    : mOffer(std::make_shared<Offer>(Offer{std::move(url), std::move(ask)})) {
  const std::scoped_lock lock(Offers::all().lock);
  Offers::all().list.push_back(mOffer);
}

RenewableAddress::~RenewableAddress() {
  // Must come first: it answers whoever waits. Nobody can find the offer afterwards, since ask
  // never searches for an empty url.
  renew({});
  const std::scoped_lock lock(Offers::all().lock);
  std::erase(Offers::all().list, mOffer);
}

void RenewableAddress::renew(const std::string& url) {
  const std::scoped_lock lock(Offers::all().lock);
  mOffer->url = url;
  ++mOffer->answers;
}

std::string RenewableAddress::url() const {
  const std::scoped_lock lock(Offers::all().lock);
  return mOffer->url;
}

StreamAddress::Outcome StreamAddress::refuse(const std::function<bool()>& isInterrupted) {
  constexpr std::chrono::milliseconds kPoll{20};
  // After an interrupted wait mAsked is still set, so the wait resumes without asking twice.
  if (!mAsked && !ask()) return kStays;
  std::unique_lock lock(RenewableAddress::Offers::all().lock);
  while (mAsked->answers == mAnswersBefore) {
    // Released while waiting, or renew could never get in to answer.
    lock.unlock();
    if (isInterrupted()) return kStays;
    std::this_thread::sleep_for(kPoll);
    lock.lock();
  }
  // Ends the request, so a later refusal starts a new one.
  const std::string next = std::exchange(mAsked, nullptr)->url;
  if (next.empty()) return kExpired;
  mUrl = next;
  return kRenewed;
}

// One that was refused from the first has not expired, and the next would be refused, too.
bool StreamAddress::ask() {
  if (!mHasServed || mUrl.empty()) return false;
  std::unique_lock lock(RenewableAddress::Offers::all().lock);
  const auto& offers = RenewableAddress::Offers::all().list;
  const auto found = std::ranges::find(offers, mUrl, [](const auto& offer) { return offer->url; });
  if (found == offers.end()) return false;
  mHasServed = false;
  mAsked = *found;
  // Noted before asking, so that an answer given during the call counts as new.
  mAnswersBefore = mAsked->answers;
  // The callback may call renew on this same thread, which would block forever on a lock still
  // held.
  lock.unlock();
  mAsked->ask();
  return true;
}
