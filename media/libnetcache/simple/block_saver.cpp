/*
 * Passes blocks through a bounded queue to a single thread, which writes them in the order they
 * came.
 */
#include "media/libnetcache/simple/block_saver.h"

#include <utility>

#include "media/libnetcache/simple/block_window.h"

namespace {
// Bounds the memory that a slow disk holds, and the time that closing takes.
constexpr size_t kMostJobs = 8;
}  // namespace

BlockSaver::~BlockSaver() {
  {
    const std::scoped_lock lock(mLock);
    mEnding = true;
  }
  mChanged.signalAll();
  mThread.join();
}

void BlockSaver::save(Job job) {
  if (!mStorage.hasPool()) return;
  std::unique_lock lock(mLock);
  if (!mStarted) mStarted = mThread.start([this] { run(); }) == 0;
  // Without a thread the caller writes the block itself, and the next `save` tries to start one
  // again.
  if (!mStarted) {
    lock.unlock();
    return write(job);
  }
  mChanged.wait(lock, [this] { return mJobs.size() < kMostJobs; });
  mJobs.push_back(std::move(job));
  mChanged.signalAll();
}

void BlockSaver::flush() {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [this] { return mJobs.empty(); });
}

void BlockSaver::run() {
  std::unique_lock lock(mLock);
  while (true) {
    mChanged.wait(lock, [this] { return mEnding || !mJobs.empty(); });
    // The end counts only once the queue is empty, so blocks still waiting are written first.
    if (mJobs.empty()) return;
    // The emptied entry keeps its place until the write is done; otherwise `flush` would return
    // too early.
    const Job job = std::move(mJobs.front());
    lock.unlock();
    write(job);
    lock.lock();
    mJobs.pop_front();
    mChanged.signalAll();
  }
}

void BlockSaver::write(const Job& job) {
  const MVBlock& block = *job.block;
  mStorage.saveBlock(job.fileId, block.id, block, job.importance, OffsetOf(block.id));
}
