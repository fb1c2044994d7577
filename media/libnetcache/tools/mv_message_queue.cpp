#include "media/libnetcache/tools/mv_message_queue.h"

#include <utility>

#include "media/libnetcache/tools/cache_log.h"

// Conditions are signalled with the lock held: whoever is woken may go on to destroy the queue.

MVMessageQueue::~MVMessageQueue() {
  quit();
  MVCondition::Lock lock(mLock);
  mSendChanged.wait(lock, [this] { return mSenders == 0; });
}

void MVMessageQueue::postMsg(MVMessageRef message) {
  if (!message) return;
  const std::scoped_lock lock(mLock);
  if (!mRunning) return;
  mPosted.push_back(std::move(message));
  mMessageArrived.signal();
}

int32_t MVMessageQueue::sendMsg(MVMessageRef message) {
  if (!message) return -1;
  MVCondition::Lock lock(mLock);
  ++mSenders;
  mSendChanged.wait(lock, [this] { return !mRunning || mSend == Send::kFree; });
  const int32_t reply = mRunning ? sendInTurn(lock, std::move(message)) : 0;
  --mSenders;
  mSendChanged.signalAll();
  return reply;
}

int32_t MVMessageQueue::sendInTurn(MVCondition::Lock& lock, MVMessageRef message) {
  CacheAssert(!mParked, "sendMsg");
  message->replyExpected = true;
  mParked = std::move(message);
  mSend = Send::kParked;
  mMessageArrived.signal();
  mReplyGiven.wait(lock, [this] { return !mRunning || mSend == Send::kReplied; });
  mSend = Send::kFree;
  return mReply;
}

MVMessageRef MVMessageQueue::getMessage() {
  MVCondition::Lock lock(mLock);
  mMessageArrived.wait(lock, [this] { return canReceive(); });
  return take();
}

MVMessageRef MVMessageQueue::getMessage(std::chrono::nanoseconds time) {
  MVCondition::Lock lock(mLock);
  mMessageArrived.waitRelative(lock, time, [this] { return canReceive(); });
  return take();
}

MVMessageRef MVMessageQueue::peekMessage() {
  const std::scoped_lock lock(mLock);
  return take();
}

MVMessageRef MVMessageQueue::take() {
  if (!mParked) return mPosted.pop_front().value_or(nullptr);
  mSend = Send::kTaken;
  return std::exchange(mParked, nullptr);
}

void MVMessageQueue::replyMsg(int32_t value) {
  const std::scoped_lock lock(mLock);
  if (mSend != Send::kTaken) return;
  mReply = value;
  mSend = Send::kReplied;
  mReplyGiven.signal();
}

void MVMessageQueue::quit() {
  const std::scoped_lock lock(mLock);
  mRunning = false;
  mSendChanged.signalAll();
  mMessageArrived.signalAll();
  mReplyGiven.signalAll();
  mParked.reset();
  mPosted.clear();
}

bool MVMessageQueue::isRunning() const {
  const std::scoped_lock lock(mLock);
  return mRunning;
}
