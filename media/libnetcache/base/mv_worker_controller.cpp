/*
 * Starts, stops and feeds the worker thread; `mStarted` and `mStop` together decide whether a
 * message that waits for its reply is still accepted.
 */
#include "media/libnetcache/base/mv_worker_controller.h"

int32_t MVWorkerController::sendMsg(MVMessageRef message) {
  return mStarted && !mStop ? mMessages.sendMsg(std::move(message)) : -1;
}

bool MVWorkerController::startWorker(std::string name, std::function<void()> routine) {
  mThread = std::make_unique<MVThread>(std::move(name));
  mStarted = mThread->start(std::move(routine)) == 0;
  if (!mStarted) mThread.reset();
  return mStarted;
}

void MVWorkerController::stopWorker(int32_t releaseCode) {
  if (!mStarted) return quitLoop();
  // Straight into the queue, past the test of mStop in this class's `sendMsg`.
  mMessages.sendMsg(MVMessage::create(releaseCode));
  mThread->join();
}

void MVWorkerController::quitLoop() {
  mStop = true;
  mMessages.quit();
}

void MVWorkerController::reply(const MVMessage& message, int32_t result) {
  if (message.replyExpected) mMessages.replyMsg(result);
}
