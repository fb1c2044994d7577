/*
 * Drives the real engine and keeps a record of every report it makes. OnReport appends to the
 * record under mLock and wakes the waiters, while WaitFor, Reports and Order read it under the
 * same lock. Two codes of the rig's own travel through the engine's queue and come back as
 * reports: one shows that all before it has been handled, the other stops the engine's thread
 * inside the callback until Release.
 */
#include "tests/engine_rig/engine_rig.h"

#include <algorithm>
#include <chrono>

namespace {
// Codes that the engine does not know, and so hands up from its thread.
constexpr int32_t kMarker = 9001;
constexpr int32_t kHold = 9002;
constexpr std::chrono::seconds kPatience{30};
}  // namespace

EngineRig::EngineRig(const AMessage& settings) : engine(CreateObject<OpenEngine>()) {
  engine->SetAppMsgCallback(OnReport, this);
  engine->SetConfig(settings.duplicate());
}

void EngineRig::OnReport(void* context, SMsg& msg) {
  auto& rig = *static_cast<EngineRig*>(context);
  std::unique_lock lock(rig.mLock);
  rig.mReports.push_back(msg);
  rig.mChanged.notify_all();
  // The wait gives up mLock, so other threads can still read the record and call Release while the
  // engine's thread stands here.
  if (msg.code == kHold) rig.mChanged.wait(lock, [&] { return !rig.mbHeld; });
}

int32_t EngineRig::Prepare(const FakeFilm& film, const AMessage& options) {
  if (const int32_t error = engine->AddSource(film.Url().c_str(), options)) return error;
  return engine->PrepareSource();
}

bool EngineRig::Play(const FakeFilm& film) {
  return Prepare(film) == ME_OK && engine->StartPlay(0) == ME_OK && WaitFor(MSG_BEGIN_PLAYBACK);
}

EngineState EngineRig::State() const {
  EngineStateInfo info;
  engine->GetState(&info);
  return info.state;
}

int32_t EngineRig::Set(const AMessage& params) {
  return engine->SetPlaybackParam(params.duplicate());
}

sp<IModule> EngineRig::Module(ModuleKind kind, MediaType type) const {
  return engine->Modules().FindModule(kind, type);
}

void EngineRig::Deliver(SMsg msg) {
  const auto drain = [this] {
    // Earlier markers stay in the record, so the wait is for one more than there were: after 2,
    // for the third.
    const size_t passed = Reports(kMarker).size();
    engine->PostEngineMsg(SMsg(kMarker));
    std::ignore = WaitFor(kMarker, passed + 1);
  };
  drain();  // a full queue would drop some messages
  engine->PostEngineMsg(std::move(msg));
  drain();
}

// Until Release, the engine handles nothing more, so a Deliver in between would wait out kPatience
// in both drains.
void EngineRig::Hold() {
  const size_t held = Reports(kHold).size();
  {
    const std::scoped_lock lock(mLock);
    // This must be set before the message is posted, or the callback could find it false and run
    // straight through.
    mbHeld = true;
  }
  engine->PostEngineMsg(SMsg(kHold));
  std::ignore = WaitFor(kHold, held + 1);
}

// The destructor calls this too, as the engine is destroyed right after and its thread must not be
// stuck in the callback.
void EngineRig::Release() {
  const std::scoped_lock lock(mLock);
  mbHeld = false;
  mChanged.notify_all();
}

std::vector<SMsg> EngineRig::Reports(int32_t code) const {
  const std::scoped_lock lock(mLock);
  std::vector<SMsg> found = mReports;
  std::erase_if(found, [code](const SMsg& report) { return report.code != code; });
  return found;
}

std::vector<int32_t> EngineRig::Order(const std::vector<int32_t>& codes) const {
  const std::scoped_lock lock(mLock);
  std::vector<int32_t> order;
  for (const SMsg& report : mReports) {
    if (std::ranges::count(codes, report.code) > 0) order.push_back(report.code);
  }
  return order;
}

bool EngineRig::WaitFor(int32_t code, size_t count) {
  std::unique_lock lock(mLock);
  // The whole record counts, including reports from before the call. To wait for a new one, pass
  // the present count plus one.
  return mChanged.wait_for(lock, kPatience, [&] {
    return static_cast<size_t>(std::ranges::count(mReports, code, &SMsg::code)) >= count;
  });
}

AMessage Items(std::initializer_list<std::pair<const char*, int32_t>> items) {
  AMessage message;
  for (const auto& [name, value] : items) message.setInt32(name, value);
  return message;
}

SMsg Message(int32_t code, std::initializer_list<std::pair<const char*, int32_t>> items) {
  SMsg msg(code);
  msg.param = Items(items);
  return msg;
}
