#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "media/libnetcache/base/mv_load_controller.h"
#include "media/libnetcache/tools/mv_message_queue.h"

// A load controller whose worker thread drains a message queue.
class MVWorkerController : public IMVLoadController {
 public:
  void postMsg(MVMessageRef message) override { mMessages.postMsg(std::move(message)); }
  // -1 without a running worker.
  int32_t sendMsg(MVMessageRef message) override;

 protected:
  using IMVLoadController::IMVLoadController;

  // False when the system refuses the thread.
  bool startWorker(std::string name, std::function<void()> routine);
  // Sends the worker `releaseCode`, whose handler must call `quitLoop`, and joins it. Fine when it
  // never ran or has ended; any thread but the worker.
  void stopWorker(int32_t releaseCode);
  // Sets mStop and lets go of all who wait for a reply.
  void quitLoop();
  // On the worker, when it has handled a message.
  void reply(const MVMessage& message, int32_t result);

  MVMessageQueue mMessages;
  std::atomic<bool> mStop{false};

 private:
  std::atomic<bool> mStarted{false};
};
