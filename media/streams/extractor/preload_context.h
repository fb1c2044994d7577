#pragma once

#include "media/streams/extractor/playlist_items.h"
#include "media/streams/period/stream_parser.h"

// A new period source in the manager's table; null when the manager refuses it.
sp<CPeriodSource> AddPeriodSource(const SourceOptions& options);
// Closes it and takes it out of the table. Takes null.
void RemovePeriodSource(const sp<CPeriodSource>& source);

// The beginning of a downloaded film, opened before there is a player for it. Any thread may call.
class HlsPreloadContext {
 public:
  struct Prepared {
    std::string text{};
    sp<Playlist> playlist{};
    Segment start{};
    sp<CPeriodSource> source{};  // of the start segment alone
    sp<CFFmpegStreamParser> parser{};
  };

  // The process holds one for each path, and eleven at most.
  static int32_t Add(const std::string& path, int64_t startMs);
  static sp<HlsPreloadContext> Find(const std::string& path);
  static void Remove(const std::string& path);
  static void RemoveAll();

  explicit HlsPreloadContext(Prepared prepared) : mPrepared(std::move(prepared)) {}
  // Waits some seconds for the preparation. Nothing when it has failed, or was taken before.
  std::optional<Prepared> Take();

  std::atomic<bool> takenOver{false};  // a player has it, and will remove it

 private:
  enum class State { kPreparing = 1, kReady, kFailed };

  void preRunDownloadingWork();
  sp<CPeriodSource> preCreatePeriodSource() const;
  bool preStartPeriodSource();
  void Destroy();
  void Release();

  std::atomic<bool> mbCancelled{false};
  CMutex mWorkLock;  // guards mPrepared; held for the whole preparation
  Prepared mPrepared;
  CMutex mWaitLock;  // guards mState
  CCondition mReady;
  State mState = State::kPreparing;
};
