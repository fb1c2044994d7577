#pragma once

#include <QString>

#include <atomic>
#include <functional>
#include <memory>

#include "sdk/kit/serial_queue.h"

// One piece of work for a unit. It runs at most once.
class MXCoreSoftwarePlayerUnitOperation {
 public:
  enum Mode : uint64_t { kUnchained, kChained };

  explicit MXCoreSoftwarePlayerUnitOperation(std::function<void()> block)
      : executionBlock(std::move(block)) {}

  // Whether the block ran.
  bool execute();
  // False when it has run already. A block that is running runs on.
  bool cancel();

  const std::function<void()> executionBlock;
  uint64_t mode = kChained;
  bool asynchronous = false;
  QString name;

 private:
  std::atomic<bool> didExecuted = false;
  std::atomic<bool> didCanceled = false;
};

// Runs a synchronous operation at once on the caller's thread, and the chained ones one after
// another on threads of a pool. Any thread may call it.
class MXCoreSoftwarePlayerUnitOperationQueue {
 public:
  using Operation = std::shared_ptr<MXCoreSoftwarePlayerUnitOperation>;
  // On the thread that ran the operation; false when there was none.
  using Completion = std::function<void(bool success)>;

  void addUnitOperation(const Operation& operation, const Completion& completionHandler = {});
  // What has not started never runs, nor does its completion.
  void clean() { ++*mCleanings; }

 private:
  static void executionCompletionHandler(const Completion& handler, bool success);
  std::function<void()> p_createTask(const Operation& operation, const Completion& handler) const;

  kit::SerialQueue queue;
  const std::shared_ptr<std::atomic<uint64_t>> mCleanings =
      std::make_shared<std::atomic<uint64_t>>(0);
};

// Names a unit in the pool, until the unit's destruction begins.
class MXCoreSoftwarePlayerUnitContext {
 public:
  void setNeedDestory() { needDesoryToken = true; }
  bool isValidUnitContext() const { return !needDesoryToken; }

  const int64_t unitToken = ++sLastToken;

 private:
  static inline std::atomic<int64_t> sLastToken = 0;
  std::atomic<bool> needDesoryToken = false;
};

using UnitContext = std::shared_ptr<MXCoreSoftwarePlayerUnitContext>;
