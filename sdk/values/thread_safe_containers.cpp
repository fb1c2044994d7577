/*
 * Guards a list and a hash with a queue that lets reads share access and makes writes exclusive. A
 * setter packs its change into a task, which runs at once if access is free and otherwise waits in
 * a list. The next reader or successful writer carries out that list before going on. One lock
 * guards the stores, the other only the list of waiting tasks.
 */
#include "sdk/values/thread_safe_containers.h"

#include <utility>

#include "sdk/values/safe_array.h"

void BarrierQueue::barrierAsync(std::function<void()> write) {
  {
    // Released before the attempt below, since runWaitingWrites() takes this lock again and a
    // std::mutex cannot be locked twice by one thread.
    const std::lock_guard lock(mWaitingLock);
    mWaiting.push_back(std::move(write));
  }
  if (const std::unique_lock alone{mAccess, std::try_to_lock}) runWaitingWrites();
}

// A write given earlier is either still in the list, and run here, or already taken by a thread
// holding `mAccess`, and the shared lock waits for that thread.
std::shared_lock<std::shared_mutex> BarrierQueue::lockForReading() {
  if (hasWaitingWrites()) {
    const std::lock_guard alone(mAccess);
    runWaitingWrites();
  }
  return std::shared_lock(mAccess);
}

bool BarrierQueue::hasWaitingWrites() {
  const std::lock_guard lock(mWaitingLock);
  return !mWaiting.empty();
}

// The caller must hold `mAccess` exclusively. The list is taken out whole and its lock dropped
// before the tasks run, so other threads can add writes meanwhile; those stay for the next run.
void BarrierQueue::runWaitingWrites() {
  std::unique_lock lock(mWaitingLock);
  const auto writes = std::exchange(mWaiting, {});
  lock.unlock();
  for (const auto& write : writes) write();
}

MVHDThreadSafeMutableArray::MVHDThreadSafeMutableArray(const QVariant* objects, size_t objectCount)
    : MVHDThreadSafeMutableArray(objectCount) {
  std::copy_n(objects, objectCount, std::back_inserter(backingStore));
}

// Replaces the store and the queue without locking, so no other thread may be using the container.
// Writes still waiting in the old queue are dropped with it.
void MVHDThreadSafeMutableArray::setupWithCapacity(size_t capacity) {
  backingStore = {};
  backingStore.reserve(capacity);
  queue = std::make_unique<BarrierQueue>();
}

size_t MVHDThreadSafeMutableArray::count() const {
  return queue->sync([&] { return backingStore.size(); });
}

QVariant MVHDThreadSafeMutableArray::objectAtIndex(size_t index) const {
  return queue->sync([&] { return MVHD_objectAtIndex(backingStore, index); });
}

QVariantList MVHDThreadSafeMutableArray::objectEnumerator() const {
  return queue->sync([&] { return backingStore; });
}

void MVHDThreadSafeMutableArray::insertObject(const QVariant& object, size_t index) {
  // The task may run later on another thread, so it holds copies of the arguments, not references.
  queue->barrierAsync([=, this] { MVHD_insertObject(backingStore, object, index); });
}

void MVHDThreadSafeMutableArray::setObject(const QVariant& object, size_t index) {
  queue->barrierAsync([=, this] {
    // Compared when the task runs, so the count includes the writes given before it.
    if (std::cmp_equal(index, backingStore.size())) return MVHD_addObject(backingStore, object);
    MVHD_replaceObjectAtIndex(backingStore, index, object);
  });
}

void MVHDThreadSafeMutableArray::removeObjectAtIndex(size_t index) {
  queue->barrierAsync([=, this] { MVHD_removeObjectAtIndex(backingStore, index); });
}

void MVHDThreadSafeMutableArray::removeObject(const QVariant& object) {
  queue->barrierAsync([=, this] { backingStore.removeAll(object); });
}

void MVHDThreadSafeMutableArray::removeAllObjects() {
  queue->barrierAsync([this] { backingStore.clear(); });
}

MVHDThreadSafeMutableDictionary::MVHDThreadSafeMutableDictionary(const QVariant* objects,
                                                                 const QString* keys,
                                                                 size_t objectCount)
    : MVHDThreadSafeMutableDictionary(objectCount) {
  // When a key is repeated, the last object wins.
  for (size_t i = 0; i < objectCount; ++i) backingStore.insert(keys[i], objects[i]);
}

void MVHDThreadSafeMutableDictionary::setupWithCapacity(size_t capacity) {
  backingStore = {};
  backingStore.reserve(capacity);
  queue = std::make_unique<BarrierQueue>();
}

size_t MVHDThreadSafeMutableDictionary::count() const {
  return queue->sync([&] { return backingStore.size(); });
}

QVariant MVHDThreadSafeMutableDictionary::objectForKey(const QString& key) const {
  return queue->sync([&] { return backingStore.value(key); });
}

QStringList MVHDThreadSafeMutableDictionary::keyEnumerator() const {
  // The order is that of the hash, not of insertion.
  return queue->sync([&] { return backingStore.keys(); });
}

void MVHDThreadSafeMutableDictionary::setObject(const QVariant& object, const QString& key) {
  queue->barrierAsync([=, this] { backingStore.insert(key, object); });
}

void MVHDThreadSafeMutableDictionary::removeObjectForKey(const QString& key) {
  queue->barrierAsync([=, this] { backingStore.remove(key); });
}

void MVHDThreadSafeMutableDictionary::removeAllObjects() {
  queue->barrierAsync([this] { backingStore.clear(); });
}
