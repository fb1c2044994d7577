#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "common/osal/osal.h"

class IPipe;

// A track number is the input's own number of a stream, an identity the framework's.
constexpr int32_t kNoTrack = -1;

struct TrackRecord {
  MediaType mediaType = MEDIA_NONE;
  int32_t track = kNoTrack;
  int32_t identity = kNoTrack;
  std::shared_ptr<IPipe> pipe{};  // where its packets go; null until it is bound
};

// The streams of a sourcer's input. Any thread may call: filters bind pipes while the sourcer runs.
class TrackTable {
 public:
  void Add(TrackRecord record) {
    const std::scoped_lock lock(mLock);
    mRecords.push_back(std::move(record));
  }
  std::vector<TrackRecord> All() const {
    const std::scoped_lock lock(mLock);
    return mRecords;
  }

  template <class Matches>
  std::optional<TrackRecord> First(Matches matches) const {
    const std::scoped_lock lock(mLock);
    const auto found = std::ranges::find_if(mRecords, matches);
    return found == mRecords.end() ? std::nullopt : std::optional(*found);
  }
  template <class Matches>
  std::optional<TrackRecord> Last(Matches matches) const {
    const std::scoped_lock lock(mLock);
    const auto found = std::find_if(mRecords.rbegin(), mRecords.rend(), matches);
    return found == mRecords.rend() ? std::nullopt : std::optional(*found);
  }

  // Gives the pipe to the first record that matches, unless that has one already.
  template <class Matches>
  std::optional<TrackRecord> Bind(const std::shared_ptr<IPipe>& pipe, Matches matches) {
    const std::scoped_lock lock(mLock);
    const auto found = std::ranges::find_if(mRecords, matches);
    if (found == mRecords.end() || found->pipe) return std::nullopt;
    found->pipe = pipe;
    return *found;
  }
  void Unbind(const std::shared_ptr<IPipe>& pipe) {
    const std::scoped_lock lock(mLock);
    const auto found = std::ranges::find(mRecords, pipe, &TrackRecord::pipe);
    if (found != mRecords.end()) found->pipe = nullptr;
  }

 private:
  mutable CMutex mLock;
  std::vector<TrackRecord> mRecords;  // in the order they were added
};
