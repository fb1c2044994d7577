#pragma once

#include <atomic>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "media/component/hal/output_hal.h"
#include "media/component/manager/component.h"
#include "media/rezav/config/manager_interfaces.h"

enum ComponentState : int32_t {
  COMPONENT_ADDED,
  COMPONENT_CREATED,
  COMPONENT_INITIALISED,
  COMPONENT_CONFIGURED,  // only these process
  COMPONENT_FAILED,
};

// A component that an engine should have.
struct ComponentWish {
  MediaType mediaType;
  int32_t enabled;
  std::string name;
  int32_t index;  // its place among those of its media type
};

struct ComponentRecord : ComponentWish {
  explicit ComponentRecord(ComponentWish wish) : ComponentWish(std::move(wish)) {}

  std::atomic<ComponentState> state{COMPONENT_ADDED};
  Owned<IComponent> component;
};

// Owns the processing components of an engine; they are all made with it. ProcessAudio runs on the
// audio output's thread, the rest on the engine's.
class CManagerComponent : public virtual CObject, public IManagerSetup, public IAudioProcessor {
 public:
  static constexpr ManagerKind kManager = MANAGER_COMPONENT;

  // Null when not one component could be made.
  static Owned<CManagerComponent> Create(ZudGeneralConfig* owner) {
    return CreateObject<CManagerComponent>(owner);
  }
  explicit CManagerComponent(ZudGeneralConfig* owner) : mpOwner(owner) {}

  int32_t Construct();
  void Delete() override;
  void Dump() override;
  const char* GetObjectName() const override { return "Manager Component"; }

  int32_t SetupContext(const sp<AMessage>& config) override;
  int32_t SetAudioSurround(bool on);
  int32_t SetAudioSpeed(int32_t kind, double speed);

  // The steps of a prepare, in this order.
  int32_t SetAudioCodecInfo(const AudioTrackInfo* audio);
  int32_t SetVideoCodecInfo(const VideoTrackInfo* video);
  int32_t SetPrivateData(IObject* engine);
  int32_t InitAudioComponents() { return InitComponents(MEDIA_AUDIO); }
  int32_t InitVideoComponents() { return InitComponents(MEDIA_VIDEO); }
  int32_t ConfigureAudioComponents() { return ConfigureComponents(MEDIA_AUDIO); }
  int32_t ConfigureVideoComponents() { return ConfigureComponents(MEDIA_VIDEO); }

  // A component that fails does not keep the buffer from the next.
  int32_t ProcessAudio(CGBuffer& buffer) override;

  // The registered one that answers best to the name; null when none does.
  Owned<IComponent> CreateComponent(const char* name);

 private:
  int32_t FillComponentAbility();
  int32_t GetComponentsInfo();
  void ParseComponentInfoFromLocal();
  int32_t AddComponent(const ComponentWish& wish);
  int32_t BuildComponentsGraph();

  std::vector<ComponentRecord*> Created(MediaType type);
  // Moves each component of the type to `reached`, or to COMPONENT_FAILED.
  template <class Step>
  int32_t Advance(MediaType type, ComponentState reached, Step step);
  int32_t InitComponents(MediaType type);
  int32_t ConfigureComponents(MediaType type);
  int32_t TriggerAudio(const char* name, int32_t kind, const double* value);

  ZudGeneralConfig* const mpOwner;
  ComponentConfigInfo mConfigInfo;
  // None of the three changes after Construct.
  std::map<int32_t, MediaType> mAbilities;  // by component id
  std::map<MediaType, std::vector<ComponentWish>> mLocal;
  std::map<MediaType, std::deque<ComponentRecord>> mComponents;
};
