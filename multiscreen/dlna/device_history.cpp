#include <algorithm>

#include "multiscreen/dlna/control_point_state.h"
#include "multiscreen/dlna/device_manager.h"
#include "multiscreen/dlna/device_text.h"
#include "multiscreen/dlna/request_senders.h"

namespace dlna {
namespace {

constexpr char kDeviceList[] = "devList";

}  // namespace

int DmrDeviceManager::RememberDevice(const DmrDevice* renderer) {
  if (!renderer) return 0;
  const std::lock_guard lock(mHistoryLock);
  std::erase_if(mHistory, [&](const DmrDevice& entry) {
    return entry.UDN == renderer->UDN && entry.manufacturer == renderer->manufacturer;
  });
  if (mHistory.size() >= kMostRemembered) mHistory.erase(mHistory.begin());
  mHistory.push_back(*renderer);
  return 0;
}

int DmrDeviceManager::LoadHistory(const char* text) {
  if (!text) return 0;
  for (const Json& entry : Json::parse(text)[kDeviceList].elements()) {
    if (const auto renderer = ParseHistoryDevice(entry.printOnOneLine()))
      RememberDevice(&*renderer);
  }
  return ProbeHistoryDevices();
}

int DmrDeviceManager::ProbeHistoryDevices() {
  for (const DmrDevice& renderer : copyHistory()) SendProbe(renderer, renderer);
  return 0;
}

std::string DmrDeviceManager::SaveHistory() {
  std::vector<Json> entries;
  for (const DmrDevice& renderer : copyHistory()) entries.push_back(BuildHistoryDevice(renderer));
  if (entries.empty()) return "";

  Json history = Json::object();
  history.add(kDeviceList, entries);
  const std::string text = history.printIndented();
  if (const WriteHistory write = State().writeHistory) write(text.c_str());
  return text;
}

void DmrDeviceManager::ClearHistory() {
  const std::lock_guard lock(mHistoryLock);
  mHistory.clear();
}

std::vector<DmrDevice> DmrDeviceManager::copyHistory() const {
  const std::lock_guard lock(mHistoryLock);
  return mHistory;
}

}  // namespace dlna
