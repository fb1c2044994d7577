#include "media/component/manager/component_manager.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "common/osal/zud_log.h"
#include "media/rezav/module/registry.h"

namespace {
constexpr const char* kTag = "manager_component";
constexpr const char* kSpeedComponent = "Audio Speed Component";
constexpr const char* kSurroundComponent = "Audio Surround Component";

const char* Label(MediaType type) { return type == MEDIA_AUDIO ? "Audio" : "Video"; }

bool IsPlayable(MediaType type) {
  if (type == MEDIA_AUDIO || type == MEDIA_VIDEO) return true;
  ZudLogPrint(LOG_WARNING, kTag, "Should not be here! LINE:[%d]", __LINE__);
  return false;
}

int32_t Refuse(const char* reason) {
  ZudLogPrint(LOG_ERROR, kTag, "%s", reason);
  return ME_FAILED;
}
}  // namespace

int32_t CManagerComponent::Construct() {
  if (FillComponentAbility() != ME_OK) return Refuse("FillComponentAbility Failed !");
  if (const int32_t error = GetComponentsInfo()) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Get Components info failed !");
    return error;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "Get Components info success");
  const int32_t result = BuildComponentsGraph();
  ZudLogPrint(
      LOG_VERBOSE, kTag,
      result == ME_OK ? "Build Components Graph success !" : "Build Components Graph failed !");
  return result;
}

void CManagerComponent::Delete() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerComponent::Delete");
  for (ComponentRecord& record : mComponents | std::views::values | std::views::join) {
    if (record.component) record.component->Release();
    record.component.reset();
  }
  CObject::Delete();
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerComponent::Delete Done.");
}

int32_t CManagerComponent::FillComponentAbility() {
  ZudLogPrint(LOG_VERBOSE, kTag, "FillComponentAbility Begin.");
  mAbilities = {{1, MEDIA_AUDIO}, {2, MEDIA_AUDIO}, {3, MEDIA_VIDEO}, {4, MEDIA_NONE}};
  for (const auto& [id, type] : mAbilities) {
    if (type == MEDIA_NONE) ZudLogPrint(LOG_WARNING, kTag, "Unrecognized component!");
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "FillComponentAbility End.");
  return ME_OK;
}

void CManagerComponent::ParseComponentInfoFromLocal() {
  ZudLogPrint(LOG_VERBOSE, kTag, "ParseComponentInfoFromLocal");
  const ComponentWish speed{MEDIA_AUDIO, 1, kSpeedComponent, 1};
  const auto [group, isNew] = mLocal.try_emplace(speed.mediaType);
  ZudLogPrint(LOG_INFO, kTag, "CAudioSpeedComponent type:%d, index:%d, name:%s", speed.mediaType,
              isNew ? -1 : static_cast<int>(std::distance(mLocal.begin(), group)),
              speed.name.c_str());
  group->second.push_back(speed);

  for (auto& [type, wishes] : mLocal) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Get Local Component %s, size:%d", Label(type),
                static_cast<int>(wishes.size()));
    std::ranges::stable_sort(wishes, {}, &ComponentWish::index);
  }
}

int32_t CManagerComponent::GetComponentsInfo() {
  ParseComponentInfoFromLocal();
  ZudLogPrint(LOG_ERROR, kTag,
              "Parse component info from config center failed! We use local instead!");
  for (const ComponentWish& wish : mLocal | std::views::values | std::views::join) {
    if (IsPlayable(wish.mediaType)) AddComponent(wish);
  }
  return ME_OK;
}

int32_t CManagerComponent::AddComponent(const ComponentWish& wish) {
  ZudLogPrint(LOG_VERBOSE, kTag, "AddComponent type:%d, name:%s, idx:%d, flag:%d", wish.mediaType,
              wish.name.c_str(), wish.index, wish.enabled);
  mComponents[wish.mediaType].emplace_back(wish);
  return ME_OK;
}

int32_t CManagerComponent::BuildComponentsGraph() {
  int32_t result = ME_FAILED;
  for (ComponentRecord& record : mComponents | std::views::values | std::views::join) {
    if (record.enabled == 0) continue;
    record.component = CreateComponent(record.name.c_str());
    record.state = record.component ? COMPONENT_CREATED : COMPONENT_FAILED;
    if (!record.component) continue;
    record.component->Enable(1);
    result = ME_OK;
  }
  return result;
}

Owned<IComponent> CManagerComponent::CreateComponent(const char* name) {
  if (!name) {
    ZudLogPrint(LOG_ERROR, kTag, "Invalid component name!");
    return nullptr;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CreateComponent:%s", name);
  const SComponentRegEntry* best = HighestBidder(
      RegisteredComponents(),
      [&](const SComponentRegEntry& entry) { return entry.Parser(name, mpOwner); },
      [](const SComponentRegEntry& entry) { entry.Release(); });
  if (!best) {
    ZudLogPrint(LOG_VERBOSE, kTag, "CreateComponent No Find Component.");
    return nullptr;
  }
  Owned<IComponent> component = best->Create(mpOwner);
  if (component) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Find Component:%s\n", best->name);
  } else {
    ZudLogPrint(LOG_ERROR, kTag, "Create Component Failed %s.", best->name);
  }
  return component;
}

std::vector<ComponentRecord*> CManagerComponent::Created(MediaType type) {
  std::vector<ComponentRecord*> records;
  for (ComponentRecord& record : mComponents | std::views::values | std::views::join) {
    if (record.mediaType == type && record.component) records.push_back(&record);
  }
  return records;
}

int32_t CManagerComponent::SetupContext(const sp<AMessage>& config) {
  if (int32_t surround = 0; config && config->findInt32("audio surround", &surround))
    SetAudioSurround(surround != 0);
  return ME_OK;
}

int32_t CManagerComponent::TriggerAudio(const char* name, int32_t kind, const double* value) {
  for (ComponentRecord* record : Created(MEDIA_AUDIO)) {
    if (!strcasestr(record->name.c_str(), name)) continue;
    if (record->component->Trigger(kind, value) == ME_OK) continue;
    ZudLogPrint(LOG_ERROR, kTag, "(%s,%d) component Trigger error!", record->name.c_str(),
                record->index);
    return ME_FAILED;
  }
  return ME_OK;
}

int32_t CManagerComponent::SetAudioSurround(bool on) {
  return TriggerAudio(kSurroundComponent, on, nullptr);
}

int32_t CManagerComponent::SetAudioSpeed(int32_t kind, double speed) {
  return TriggerAudio(kSpeedComponent, kind, &speed);
}

int32_t CManagerComponent::SetAudioCodecInfo(const AudioTrackInfo* audio) {
  if (!audio) return Refuse("Audio codec info invalid!");
  mConfigInfo.audio = audio->codec;
  return ME_OK;
}

int32_t CManagerComponent::SetVideoCodecInfo(const VideoTrackInfo* video) {
  if (!video) return Refuse("Video codec info invalid!");
  mConfigInfo.video = video->codec;
  mConfigInfo.videoTail = video->dec_process;
  return ME_OK;
}

int32_t CManagerComponent::SetPrivateData(IObject* engine) {
  if (!engine) return Refuse("ComponentConfigInfo private data invalid!");
  mConfigInfo.privateData = engine;
  return ME_OK;
}

template <class Step>
int32_t CManagerComponent::Advance(MediaType type, ComponentState reached, Step step) {
  for (ComponentRecord* record : Created(type)) {
    const bool done = step(*record) == ME_OK;
    record->state = done ? reached : COMPONENT_FAILED;
    if (!done) {
      ZudLogPrint(LOG_ERROR, kTag, "(%s,%d) component Configure error!", record->name.c_str(),
                  record->index);
    }
  }
  return ME_OK;
}

int32_t CManagerComponent::InitComponents(MediaType type) {
  return Advance(type, COMPONENT_INITIALISED,
                 [](ComponentRecord& record) { return record.component->Init(); });
}

int32_t CManagerComponent::ConfigureComponents(MediaType type) {
  return Advance(type, COMPONENT_CONFIGURED, [this](ComponentRecord& record) {
    return record.state == COMPONENT_FAILED ? ME_FAILED : record.component->Configure(&mConfigInfo);
  });
}

int32_t CManagerComponent::ProcessAudio(CGBuffer& buffer) {
  if (!buffer.HasContent()) {
    ZudLogPrint(LOG_WARNING, kTag, "No Audio Data to process!");
    return ME_FAILED;
  }
  if (mComponents.empty()) {
    ZudLogPrint(LOG_WARNING, kTag, "No Useable Component!");
    return ME_FAILED;
  }
  for (ComponentRecord* record : Created(MEDIA_AUDIO)) {
    if (record->state != COMPONENT_CONFIGURED || record->component->Process(buffer) == ME_OK)
      continue;
    ZudLogPrint(LOG_ERROR, kTag, "(%s,%d) component process error!", record->name.c_str(),
                record->index);
  }
  return ME_OK;
}

void CManagerComponent::Dump() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerComponent::Dump");
  for (const auto& [type, records] : mComponents) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Dump %s components info:", Label(type));
    for (const ComponentRecord& record : records) {
      ZudLogPrint(LOG_VERBOSE, kTag, "%s component(%d), name=%s, value=%d", Label(type),
                  record.index, record.name.c_str(), record.enabled);
    }
  }
}
