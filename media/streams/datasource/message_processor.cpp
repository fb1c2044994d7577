#include "media/streams/datasource/message_processor.h"

#include "media/streams/datasource/mv_stream_log.h"

MessageProcessor::MessageProcessor(std::function<void(SMsg&)> handle) : mHandle(std::move(handle)) {
  mThread = CThread::Create("MVStreamMsg", [this] { Run(); });
  if (mThread) return;
  kStreamLog.log(LOG_ERROR, "create queue failed");
  mRunning = false;
}

void MessageProcessor::Post(SMsg message) {
  const std::scoped_lock lock(mLock);
  if (!mRunning) return;
  mWaiting.push_back(std::move(message));
  mChanged.notify_one();
}

void MessageProcessor::Stop() {
  std::unique_lock lock(mLock);
  mRunning = false;
  const std::unique_ptr<CThread> ending = std::move(mThread);
  mChanged.notify_one();
  lock.unlock();
}

void MessageProcessor::Run() {
  for (;;) {
    std::unique_lock lock(mLock);
    mChanged.wait(lock, [this] { return !mRunning || !mWaiting.empty(); });
    if (!mRunning) return;
    SMsg message = std::move(mWaiting.front());
    mWaiting.pop_front();
    lock.unlock();
    mHandle(message);
  }
}
