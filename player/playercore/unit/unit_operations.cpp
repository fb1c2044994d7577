/*
 * Runs operations either at once on the caller's thread or as tasks on a serial queue, and reports
 * the end through a completion. Each task remembers how many cleanings there were when it was made
 * and compares that with the count when it starts, so cleaning needs no access to the waiting
 * tasks.
 */
#include "player/playercore/unit/unit_operations.h"

#include "player/playercore/support/log_manager.h"

bool MXCoreSoftwarePlayerUnitOperation::execute() {
  if (didCanceled || didExecuted || !executionBlock) return false;
  executionBlock();
  didExecuted = true;
  return true;
}

bool MXCoreSoftwarePlayerUnitOperation::cancel() {
  if (didExecuted) return false;
  didCanceled = true;
  return true;
}

void MXCoreSoftwarePlayerUnitOperationQueue::addUnitOperation(const Operation& operation,
                                                              const Completion& completionHandler) {
  if (!operation) return executionCompletionHandler(completionHandler, false);
  if (!operation->asynchronous) {
    operation->execute();
    // True says that there was an operation, even a canceled one whose block did not run.
    return executionCompletionHandler(completionHandler, true);
  }
  switch (operation->mode) {
    case MXCoreSoftwarePlayerUnitOperation::kChained:
      return queue.async(p_createTask(operation, completionHandler));
    case MXCoreSoftwarePlayerUnitOperation::kUnchained:
      return kit::SerialQueue().async(p_createTask(operation, completionHandler));
    default:
      return consoleLog("Should not be here");
  }
}

void MXCoreSoftwarePlayerUnitOperationQueue::executionCompletionHandler(const Completion& handler,
                                                                        bool success) {
  if (handler) handler(success);
}

std::function<void()> MXCoreSoftwarePlayerUnitOperationQueue::p_createTask(
    const Operation& operation, const Completion& handler) const {
  // Holds the counter itself, not the queue object. A task made at count 0 that starts after one
  // clean() reads 1 and leaves without its completion.
  return [operation, handler, cleanings = mCleanings, before = mCleanings->load()] {
    if (*cleanings != before) return;
    operation->execute();
    executionCompletionHandler(handler, true);
  };
}
