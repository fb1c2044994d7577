#pragma once

#include <map>

#include "media/component/hal/output_hal.h"
#include "media/rezav/config/manager_interfaces.h"

// The output of the kind that the owner's IConfigHAL names; null for a kind that has none.
sp<IVideoOutputHAL> CreateVideoOutHal(ZudGeneralConfig* owner);
sp<IAudioOutputHAL> CreateAudioOutHal(ZudGeneralConfig* owner);

// The output that writes files comes with the consumers. It answers for both media.
using FileOutHalMaker = Owned<IOutputHAL> (*)(ZudGeneralConfig* owner);
void RegisterFileOutHal(FileOutHalMaker maker);

// Owns the one video output and the one audio output of an engine, and knows which consumer uses
// which. Any thread may call. An output that is replaced goes with its last user, so hold what the
// getters return for as long as you use it.
class CManagerHAL : public virtual CObject, public IManagerHAL {
 public:
  static Owned<CManagerHAL> Create(ZudGeneralConfig* owner) {
    return CreateObject<CManagerHAL>(owner);
  }
  explicit CManagerHAL(ZudGeneralConfig* owner) : mpOwner(owner) {}
  ~CManagerHAL() override;

  int32_t Construct() { return ME_OK; }
  void Delete() override;
  // Answers for the two outputs too, but does not keep them alive as the getters do.
  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return "Manager HAL"; }

  // Creates the outputs, once, and applies "audio mute" and "set audio volume".
  int32_t SetupContext(const sp<AMessage>& config) override;
  int32_t ApplyHalSettings() override;
  // Gives the output with the shorter latency the other's as its device delay.
  int32_t AlignDeviceDelay();

  // Null when there is none.
  sp<IAudioOutputHAL> GetAudioOutHal() const;
  sp<IVideoOutputHAL> GetVideoOutHal() const;
  sp<IOutputHAL> GetModuleHal(const IObject* module) const;

  // Opens the audio output anew for this module; whoever had it loses it. ME_REOPENED when only a
  // new output opened, ME_NO_RESOURCE when none did.
  int32_t RequestAudioOutHal(const IObject* module, const AudioCodecInfo* description);
  // The module opens the video output itself.
  int32_t RequestVideoOutHal(const IObject* module, const VideoTrackInfo* description);
  // ME_OK while the module has the audio output, else ME_NOT_EXIST.
  int32_t CheckModuleRequested(const IObject* module) const;
  // For a consumer that goes, so that a later one at the same address does not inherit its output.
  void ForgetModule(const IObject* module);

  // ME_NOT_EXIST for a module without an output.
  int32_t PauseModuleHal(const IObject* module);
  int32_t ResumeModuleHal(const IObject* module);
  int32_t FlushModuleHal(const IObject* module);
  int32_t StopModuleHal(const IObject* module);
  // Pictures without sound have nothing to wait for.
  int32_t AvoidModuleDeviceDelay(const IObject* module);

 private:
  struct User {
    MediaType type;
    sp<IOutputHAL> hal;
  };

  sp<IAudioOutputHAL> ReopenAudioHal(const AudioCodecInfo* description);
  int32_t ReCreateAudioHal();
  HalSettings GetHalSettings() const;
  User FindUser(const IObject* module) const;
  int32_t CallModuleHal(const IObject* module, int32_t (IOutputHAL::*operation)());

  ZudGeneralConfig* const mpOwner;
  // Held while outputs are created, change hands or are stopped: a consumer that leaves must not
  // stop the output that the next one has just opened.
  CLongLock mHandOver;

  mutable CMutex mLock;  // guards the rest; never held while an output is called
  sp<IAudioOutputHAL> mpAudioOut;
  sp<IVideoOutputHAL> mpVideoOut;
  std::map<const IObject*, User> mModuleHal;
};
