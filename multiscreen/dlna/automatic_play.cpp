/*
 * Starts a cast with "Play" after a delay, unless a stop for the same control URL came in between.
 * WatchForStop gives the cast a shared flag and keeps only a weak reference to it in a locked
 * list. NoteStop sets the flags filed under an address, and PlayAfterCast reads the one in its own
 * record.
 */
#include "multiscreen/dlna/automatic_play.h"

#include <mutex>
#include <vector>

#include "multiscreen/dlna/request_senders.h"
#include "multiscreen/upnp/sleep.h"
#include "multiscreen/upnp/upnp.h"

namespace dlna {
namespace {

constexpr std::chrono::seconds kPlayDelay(2);

struct Watch {
  std::string controlUrl;
  std::weak_ptr<std::atomic<bool>> stopAsked;  // expires with the cast's request
};

std::mutex gLock;
// Never destroyed: the stack's threads may outlive main.
auto& gWatches = *new std::vector<Watch>;

}  // namespace

std::shared_ptr<const std::atomic<bool>> WatchForStop(const std::string& controlUrl) {
  const auto stopAsked = std::make_shared<std::atomic<bool>>(false);
  const std::lock_guard lock(gLock);
  // Finished casts are swept out here, whenever a new one is added, which keeps the list from
  // growing.
  std::erase_if(gWatches, [](const Watch& watch) { return watch.stopAsked.expired(); });
  gWatches.push_back({controlUrl, stopAsked});
  return stopAsked;
}

void NoteStop(const std::string& controlUrl) {
  const std::lock_guard lock(gLock);
  for (const Watch& watch : gWatches) {
    const auto stopAsked = watch.stopAsked.lock();
    // Several casts to one address may be waiting, so the loop goes on after a match.
    if (stopAsked && watch.controlUrl == controlUrl) *stopAsked = true;
  }
}

void PlayAfterCast(const std::string& controlUrl, const DmrActionContext& cast) {
  if (!upnp::SleepUnlessStopped(kPlayDelay, upnp::UpnpFinishing())) return;
  // Read after the sleep, so that a stop at any moment of the delay counts. A cast without a flag
  // is played.
  if (cast.stopAsked && *cast.stopAsked) return;
  SendPlay(RequestText(controlUrl, {{"InstanceID", "0"}, {"Speed", "1"}}), nullptr, std::nullopt);
}

}  // namespace dlna
