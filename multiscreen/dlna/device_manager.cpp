#include "multiscreen/dlna/device_manager.h"

#include <algorithm>
#include <utility>

#include "multiscreen/dlna/device_text.h"
#include "multiscreen/dlna/request_senders.h"

namespace dlna {
namespace {

constexpr int64_t kStaleAfterSeconds = 40;
constexpr std::chrono::seconds kAutoCleanPeriod(30);

// How a renderer stands to a listed one with its UDN.
enum class Sighting { kSeenAgain, kMoved, kRenamed, kAnother };

Sighting compare(const DmrDevice& entry, const DmrDevice& renderer) {
  if (entry.manufacturer != renderer.manufacturer) return Sighting::kAnother;
  const bool sameAddress = entry.ip == renderer.ip;
  if (entry.friendlyName == renderer.friendlyName) {
    return sameAddress ? Sighting::kSeenAgain : Sighting::kMoved;
  }
  return sameAddress ? Sighting::kRenamed : Sighting::kAnother;
}

int32_t commonOrigin(const DmrDevice& entry, const DmrDevice& renderer) {
  return entry.origin == renderer.origin ? entry.origin : kDiscovered;
}

DmrDeviceInfo addedReport(const DmrDevice& renderer) {
  DmrDeviceInfo info = BriefInfo(renderer);
  info.rcsPort = renderer.rcsPort;
  info.modelName = renderer.modelName;
  info.modelVersion = renderer.modelVersion;
  info.dlnaPort = renderer.dlnaPort;
  info.origin = renderer.origin;
  return info;
}

// Gives the entry the renderer's values, in its place.
DmrDeviceInfo rename(DmrDevice& entry, DmrDevice renderer) {
  DmrDeviceInfo info = addedReport(renderer);
  info.location = renderer.location;
  renderer.origin = commonOrigin(entry, renderer);
  entry = std::move(renderer);
  return info;
}

}  // namespace

DmrDeviceManager* DmrDeviceManager::GetInstance() {
  static auto* const instance = new DmrDeviceManager;
  return instance;
}

int DmrDeviceManager::AddDevice(DmrDevice renderer) {
  if (renderer.UDN.empty()) return 0;
  renderer.lastSeen = WallClockSeconds();
  std::unique_lock lock(mListLock);
  const Reports reports = insertOrUpdate(std::move(renderer));
  lock.unlock();
  report(reports);
  return 0;
}

DmrDeviceManager::Reports DmrDeviceManager::insertOrUpdate(DmrDevice renderer) {
  // An entry keeps its place: the viewer may be about to click it.
  for (DmrDevice& entry : mDevices) {
    if (entry.UDN != renderer.UDN) continue;
    entry.lastSeen = renderer.lastSeen;
    const Sighting sighting = compare(entry, renderer);
    if (sighting == Sighting::kAnother) continue;
    if (sighting == Sighting::kRenamed) return {.added = rename(entry, std::move(renderer))};
    Reports reports;
    if (sighting == Sighting::kMoved) {
      reports.removed = BriefInfo(entry);
    } else {
      renderer.origin = commonOrigin(entry, renderer);
    }
    if (reports.removed || renderer.origin != entry.origin) reports.added = addedReport(renderer);
    entry = std::move(renderer);
    return reports;
  }
  if (mDevices.size() >= kMostDevices) return {};
  mDevices.push_back(std::move(renderer));
  return {.added = addedReport(mDevices.back())};
}

int DmrDeviceManager::AddDeviceFromText(const std::string& deviceText, int32_t origin) {
  std::optional<DmrDevice> renderer = ParseDeviceText(deviceText);
  if (!renderer) return 0;
  renderer->origin = origin;
  RememberDevice(&*renderer);
  return AddDevice(std::move(*renderer));
}

void DmrDeviceManager::report(const Reports& reports) const {
  DlnaDeviceDelegeate* delegate = GetDelegate();
  if (!delegate) return;
  if (reports.removed) delegate->OnDeviceRemoved(*reports.removed);
  if (reports.added) delegate->OnDeviceAdded(*reports.added);
}

std::optional<DmrDevice> DmrDeviceManager::findFirst(const Match& matches) const {
  const std::lock_guard lock(mListLock);
  const auto found = std::ranges::find_if(mDevices, matches);
  if (found == mDevices.end()) return std::nullopt;
  return *found;
}

std::optional<DmrDevice> DmrDeviceManager::FindDevice(const std::string& udn) const {
  return findFirst([&](const DmrDevice& entry) { return entry.UDN == udn; });
}

std::optional<DmrDevice> DmrDeviceManager::FindDeviceByName(const std::string& friendlyName) const {
  return findFirst([&](const DmrDevice& entry) { return entry.friendlyName == friendlyName; });
}

bool DmrDeviceManager::IsLocationKnown(const std::string& location) const {
  return !location.empty() &&
         findFirst([&](const DmrDevice& entry) { return entry.location == location; });
}

std::vector<DmrDevice> DmrDeviceManager::CopyDevices() const {
  const std::lock_guard lock(mListLock);
  return mDevices;
}

void DmrDeviceManager::removeFirst(const Match& matches, Current current) {
  std::unique_lock lock(mListLock);
  const auto found = std::ranges::find_if(mDevices, matches);
  if (found == mDevices.end()) return;
  const DmrDeviceInfo removed = BriefInfo(*found);
  mDevices.erase(found);
  if (current == Current::kFollowsRemoval && mCurrent && mCurrent->UDN == removed.UDN) {
    mCurrent.reset();
  }
  lock.unlock();
  report({.removed = removed});
}

void DmrDeviceManager::RemoveDeviceByUdn(const std::string& udn) {
  removeFirst([&](const DmrDevice& entry) { return entry.UDN == udn; });
}

void DmrDeviceManager::RemoveDeviceByControlUrl(const std::string& url) {
  removeFirst([&](const DmrDevice& entry) {
    return std::ranges::count(entry.serviceList, url, &DeviceService::controlURL) > 0;
  });
}

int DmrDeviceManager::RemoveDevice(const DmrDevice& renderer) {
  removeFirst([&](const DmrDevice& entry) {
    return entry.UDN == renderer.UDN && entry.manufacturer == renderer.manufacturer &&
           entry.ip == renderer.ip && entry.port == renderer.port;
  });
  return 0;
}

void DmrDeviceManager::RemoveDeviceByAddress(const std::string& ip, const std::string& port) {
  removeFirst([&](const DmrDevice& entry) { return entry.ip == ip && entry.port == port; },
              Current::kStays);
}

void DmrDeviceManager::RemoveStaleDevices(int64_t now) {
  const auto isStale = [now](const DmrDevice& entry) {
    return entry.lastSeen < now - kStaleAfterSeconds;
  };
  std::vector<DmrDeviceInfo> removed;
  {
    const std::lock_guard lock(mListLock);
    for (const DmrDevice& entry : mDevices) {
      if (isStale(entry)) removed.push_back(BriefInfo(entry));
    }
    std::erase_if(mDevices, isStale);
  }
  for (const DmrDeviceInfo& info : removed) report({.removed = info});
}

void DmrDeviceManager::ClearDevices() {
  const std::lock_guard lock(mListLock);
  mDevices.clear();
}

bool DmrDeviceManager::SetCurrentDevice(const std::string& udn) {
  const std::lock_guard lock(mListLock);
  const auto found = std::ranges::find(mDevices, udn, &DmrDevice::UDN);
  if (found == mDevices.end()) return false;
  mCurrent = *found;
  return true;
}

void DmrDeviceManager::SetCurrentDeviceRecord(const DmrDevice* renderer) {
  const std::lock_guard lock(mListLock);
  mCurrent = renderer ? std::optional(*renderer) : std::nullopt;
}

std::optional<DmrDevice> DmrDeviceManager::CopyCurrentDevice() const {
  const std::lock_guard lock(mListLock);
  return mCurrent;
}

void DmrDeviceManager::SetPlayingMedia(const std::optional<std::string>& uri, int32_t state,
                                       int64_t duration) {
  const std::lock_guard lock(mPlayingLock);
  if (uri) mPlaying.uri = *uri;
  mPlaying.state = state;
  if (duration > 0 || (uri && state == PlayingMedia::kRecorded)) {
    mPlaying.duration = std::max<int64_t>(duration, 0);
  }
}

void DmrDeviceManager::CompletePlayingMedia(const std::string& uri) {
  const std::lock_guard lock(mPlayingLock);
  if (mPlaying.uri == uri) mPlaying.state = PlayingMedia::kCompleted;
}

PlayingMedia DmrDeviceManager::GetPlayingMedia() const {
  const std::lock_guard lock(mPlayingLock);
  return mPlaying;
}

void DmrDeviceManager::EnableAutoClean(bool on) {
  std::unique_ptr<DlnaDeviceTimer> ending;  // waited for after the lock is released
  const std::lock_guard lock(mTimerLock);
  if (!on) {
    ending = std::move(mTimer);
  } else if (!mTimer) {
    mTimer = std::make_unique<DlnaDeviceTimer>(*this, kAutoCleanPeriod);
  }
}

void DmrDeviceManager::ProbeListedDevices() {
  for (const DmrDevice& renderer : CopyDevices()) SendProbe(renderer, std::nullopt);
}

}  // namespace dlna
