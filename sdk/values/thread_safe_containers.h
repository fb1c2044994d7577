#pragma once

#include <QVariant>

#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <vector>

// Reads run side by side; writes run alone and in the order given. A writer never waits: a write
// that meets others at work is left for the next reader or writer, so each read sees all writes
// given before it. Tasks must not use their own queue.
class BarrierQueue {
 public:
  template <typename Read>
  auto sync(Read read) {
    const std::shared_lock lock = lockForReading();
    return read();
  }
  void barrierAsync(std::function<void()> write);

 private:
  std::shared_lock<std::shared_mutex> lockForReading();
  bool hasWaitingWrites();
  void runWaitingWrites();

  std::shared_mutex mAccess;
  std::mutex mWaitingLock;
  std::vector<std::function<void()>> mWaiting;  // emptied only with mAccess held exclusively
};

// Once constructed and set up, any thread may use these containers. An index out of range reads as
// nothing and writes nothing. Enumerators are copies. The client has none, only their tests do.
class MVHDThreadSafeMutableArray {
 public:
  explicit MVHDThreadSafeMutableArray(size_t capacity = 0) { setupWithCapacity(capacity); }
  MVHDThreadSafeMutableArray(const QVariant* objects, size_t objectCount);
  void setupWithCapacity(size_t capacity);

  size_t count() const;
  QVariant objectAtIndex(size_t index) const;
  QVariant operator[](size_t index) const { return objectAtIndex(index); }
  QVariantList objectEnumerator() const;

  void insertObject(const QVariant& object, size_t index);
  // Appends when the index is the count.
  void setObject(const QVariant& object, size_t index);
  void removeObjectAtIndex(size_t index);
  // All that are equal to it.
  void removeObject(const QVariant& object);
  void removeAllObjects();

  QVariantList backingStore;  // only for tasks on `queue`
  std::unique_ptr<BarrierQueue> queue;

 private:
  Q_DISABLE_COPY_MOVE(MVHDThreadSafeMutableArray)
};

class MVHDThreadSafeMutableDictionary {
 public:
  explicit MVHDThreadSafeMutableDictionary(size_t capacity = 0) { setupWithCapacity(capacity); }
  MVHDThreadSafeMutableDictionary(const QVariant* objects, const QString* keys, size_t objectCount);
  void setupWithCapacity(size_t capacity);

  size_t count() const;
  QVariant objectForKey(const QString& key) const;
  QVariant operator[](const QString& key) const { return objectForKey(key); }
  QStringList keyEnumerator() const;

  void setObject(const QVariant& object, const QString& key);
  void removeObjectForKey(const QString& key);
  void removeAllObjects();

  QVariantHash backingStore;  // only for tasks on `queue`
  std::unique_ptr<BarrierQueue> queue;

 private:
  Q_DISABLE_COPY_MOVE(MVHDThreadSafeMutableDictionary)
};
