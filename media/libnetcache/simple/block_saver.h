#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <string>

#include "media/libnetcache/extcache/external_storage.h"
#include "media/libnetcache/tools/mv_condition.h"
#include "media/libnetcache/tools/mv_thread.h"

// Writes blocks to the disk cache on a thread of its own, so that a transfer doesn't stand still
// for each. Any thread.
class BlockSaver {
 public:
  struct Job {
    std::string fileId;
    MVBlockRef block;  // nobody writes into it until it is saved
    int32_t importance;
  };

  // `storage` outlives it.
  explicit BlockSaver(external_storage_t& storage) : mStorage(storage) {}
  // Saves what is left.
  ~BlockSaver();

  // Waits only when the disk is several blocks behind.
  void save(Job job);
  // Waits until all that was handed in is on disk.
  void flush();

 private:
  void run();
  void write(const Job& job);

  external_storage_t& mStorage;
  std::mutex mLock;  // guards the rest
  MVCondition mChanged;
  std::deque<Job> mJobs;  // the first is being written
  bool mStarted = false;  // with the first block
  bool mEnding = false;
  MVThread mThread{"BlockSaver"};
};
