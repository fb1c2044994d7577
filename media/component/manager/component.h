#pragma once

#include <atomic>
#include <vector>

#include "media/rezav/base/records.h"

class ZudGeneralConfig;

struct ComponentConfigInfo {
  int32_t flag = 0;
  float speed = 0.0f;
  AudioCodecInfo audio{};
  VideoCodecInfo video{};
  CodecInfoTail videoTail{};
  IObject* privateData = nullptr;  // the engine
};

// Works on decoded buffers on their way to the output. Process runs on the output's thread, the
// rest on the engine's: a Trigger may come during a Process.
class IComponent : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kComponent;

  virtual int32_t Init() = 0;
  virtual int32_t Configure(const ComponentConfigInfo* info) = 0;
  // Changes the buffer in place.
  virtual int32_t Process(CGBuffer& buffer) = 0;
  virtual int32_t Enable(int32_t value) = 0;
  // A setting has changed. `value` may be null.
  virtual int32_t Trigger(int32_t kind, const double* value) = 0;
  virtual bool IsEnabled() const = 0;
  // Comes before Delete.
  virtual int32_t Release() = 0;
};

class CComponent : public virtual CObject, public IComponent {
 public:
  explicit CComponent(ZudGeneralConfig* config) : mpConfig(config) {}

  int32_t Construct() { return ME_OK; }
  void* QueryInterface(const InterfaceId& id) override {
    return Answer<IComponent, IObject>(this, id);
  }
  const char* GetObjectName() const override { return nullptr; }
  int32_t GetId() const override;

  int32_t Init() override { return ME_OK; }
  int32_t Configure(const ComponentConfigInfo*) override { return ME_OK; }
  int32_t Process(CGBuffer&) override { return ME_OK; }
  int32_t Enable(int32_t value) override;
  int32_t Trigger(int32_t, const double*) override { return ME_OK; }
  bool IsEnabled() const override { return mEnabled != 0; }
  int32_t Release() override { return ME_OK; }

 protected:
  ZudGeneralConfig* const mpConfig;

 private:
  std::atomic<int32_t> mEnabled{0};
};

inline void SafeDeleteComponent(IComponent* component) { SafeDeleteObject(component); }

// How the manager comes by a component without knowing its class.
struct SComponentRegEntry {
  const char* name;
  // Null on failure.
  Owned<IComponent> (*Create)(ZudGeneralConfig* owner);
  // How well it answers to that name; 0 or less for not at all.
  int32_t (*Parser)(const char* name, ZudGeneralConfig* owner);
  // Drops what scoring left behind.
  int32_t (*Release)() = []() -> int32_t { return ME_OK; };
};

// As with modules: process-wide, for any thread, and an entry outlives all engines.
void RegisterComponent(const SComponentRegEntry* entry);
void UnregisterComponent(const SComponentRegEntry* entry);
std::vector<const SComponentRegEntry*> RegisteredComponents();
