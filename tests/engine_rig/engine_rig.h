#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "media/pipeline/engine/active_playback_engine.h"
#include "tests/fake_modules/fake_film.h"

// The real engine, with its managers in reach.
struct OpenEngine : CActivePlaybackEngine {
  using CActiveEngine::Env;
  using CActiveEngine::Modules;
  using CEngineControls::mpManagerHAL;
};

// A configured engine, and in the player's place the record of its reports. Waits are generous, and
// answer false when they run out. Any thread may call.
class EngineRig {
 public:
  explicit EngineRig(const AMessage& settings = AMessage());
  ~EngineRig() { Release(); }

  OpenEngine* operator->() const { return engine.get(); }
  int32_t Prepare(const FakeFilm& film, const AMessage& options = AMessage());
  // Prepares and starts, and waits until playback has begun.
  [[nodiscard]] bool Play(const FakeFilm& film);
  EngineState State() const;
  int32_t Set(const AMessage& params);
  sp<IModule> Module(ModuleKind kind, MediaType type) const;

  // As if a filter had passed it on; returns once the engine has handled it.
  void Deliver(SMsg msg);
  // Keeps the engine's thread busy from one to the other, so that commands and messages pile up.
  void Hold();
  void Release();

  std::vector<SMsg> Reports(int32_t code) const;
  // In the order in which they came; only those that are named.
  std::vector<int32_t> Order(const std::vector<int32_t>& codes) const;
  [[nodiscard]] bool WaitFor(int32_t code, size_t count = 1);

 private:
  static void OnReport(void* context, SMsg& msg);

  mutable std::mutex mLock;
  std::condition_variable mChanged;
  std::vector<SMsg> mReports;
  bool mbHeld = false;

 public:
  Owned<OpenEngine> engine;  // the last member: it reports until it is gone
};

// A message with int32 items.
AMessage Items(std::initializer_list<std::pair<const char*, int32_t>> items);
SMsg Message(int32_t code, std::initializer_list<std::pair<const char*, int32_t>> items);
