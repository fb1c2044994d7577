#pragma once

// What a queue remembers of the last minutes. Their owner locks. Rates are bytes per second.

#include <array>
#include <deque>

#include "media/modules/sourcer/sample_queue.h"

// The samples that were handed out.
class BitrateWindow {
 public:
  void Add(const QueuedSample& sample);
  // Over the last three minutes; forgets what is older.
  int32_t Value();

 private:
  struct Entry {
    MediaType type;
    int32_t size;
    int32_t duration;
  };

  std::deque<Entry> mEntries;  // newest first
};

// How the player's download went on.
class DownloadSpeedWindow {
 public:
  // Forgets what is older than three minutes.
  void Add(int64_t totalBytes, int64_t elapsedMs);
  int32_t Value() const { return mValue; }

 private:
  struct Entry {
    int64_t totalBytes;
    int64_t elapsedMs;  // since the one before
  };

  std::deque<Entry> mEntries;  // newest first
  int32_t mValue = 0;
};

// The most that was queued in each ten seconds of the last minute.
class BufferHistory {
 public:
  void Note(int64_t bytes, int64_t nowMs);
  // -1 before the first note.
  int64_t Maximum() const;

 private:
  struct Slot {
    int64_t bytes = -1;
    int64_t second = 0;
  };

  std::array<Slot, 6> mSlots;
};
