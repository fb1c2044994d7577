#pragma once

#include <atomic>
#include <chrono>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "media/rezav/base/records.h"
#include "media/rezav/config/manager_interfaces.h"

// A picture and a block of sound both last this long; unit n begins at n times it.
constexpr int64_t kFakeUnitTicks = 40 * kTicksPerMs;
// The pictures are track 0, and the sound tracks follow.
constexpr int32_t kFakeVideoTrack = 0;
constexpr int32_t kFakeAudioTrack = 1;
constexpr int32_t kFakeRenditions = 3;

struct FakeSettings {
  int32_t units = 25;
  bool video = true;
  int32_t audioTracks = 1;
  bool paced = true;  // else the consumers take it as fast as it comes
  // The sourcer blocks there as a library does, until its thread is told to end.
  bool blockInOpen = false;
  int32_t blockAtUnit = -1;
  int32_t sourcerScore = 90;
  bool brokenHardware = false;  // a hardware video decoder bids highest and cannot be made
  MediaType brokenDecoder = MEDIA_NONE;
  MediaType brokenConsumer = MEDIA_NONE;
  MediaType starved = MEDIA_NONE;  // the stream exists, but nothing of it ever comes
  bool knowsStarved = false;       // and the sourcer says so
};

struct PresentedUnit {
  int32_t track;
  int32_t number;
  std::chrono::steady_clock::time_point at;  // when it was seen or heard
};

struct HeardCommand {
  ModuleKind kind;
  MediaType type;  // MEDIA_ANY for the sourcer
  SCmd cmd;
};

// A made-up film of numbered pictures and tones, and the record of what was presented of it. The
// first one registers the made-up modules; they play every engine whose source is Url().
// It outlives those engines. Any thread may call.
class FakeFilm {
 public:
  explicit FakeFilm(FakeSettings filmSettings = {});
  ~FakeFilm();
  FakeFilm(const FakeFilm&) = delete;
  FakeFilm& operator=(const FakeFilm&) = delete;

  // Null for any other address.
  static FakeFilm* Find(const std::string& url);
  const std::string& Url() const { return mUrl; }

  void Present(MediaType type, PresentedUnit unit);
  std::vector<PresentedUnit> Presented(MediaType type) const;
  std::vector<int32_t> Numbers(MediaType type) const;
  std::optional<PresentedUnit> Last(MediaType type) const;
  // The commands that its running modules have got.
  void Hear(HeardCommand command);
  std::vector<HeardCommand> Heard(int32_t code) const;

  const FakeSettings settings;
  std::atomic<int32_t> liveModules{0};
  std::atomic<bool> blocked{false};  // the sourcer has reached the place where it blocks
  // Of what its sourcer was told while it was queued as the next source.
  std::atomic<int32_t> underflowsHeard{0};
  std::atomic<int32_t> rendition{0};  // one of kFakeRenditions

 private:
  const std::string mUrl;
  mutable std::mutex mLock;
  std::map<MediaType, std::vector<PresentedUnit>> mPresented;
  std::vector<HeardCommand> mHeard;
};
