#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>

#include "media/libnetcache/tools/mv_condition.h"
#include "media/libnetcache/tools/mv_message.h"
#include "media/libnetcache/tools/mv_queue.h"

// The messages for one thread of the cache. Any thread may post, send and quit; one receives:
//
//   while (const MVMessageRef message = queue.getMessage()) {
//     const int32_t result = handle(*message);
//     if (message->replyExpected) queue.replyMsg(result);
//   }
//
// The owner quits the queue, joins the receiver and then destroys the queue.
class MVMessageQueue {
 public:
  // Quits, and waits until blocked senders have left.
  ~MVMessageQueue();

  // Dropped when it is null or the queue has quit.
  void postMsg(MVMessageRef message);
  // Overtakes what is posted and waits for the reply; one sender is served at a time. -1 for a null
  // message, 0 after `quit`; the last reply when the queue quits meanwhile. Not for the receiver.
  int32_t sendMsg(MVMessageRef message);

  // Waits for a message. Null after `quit`.
  MVMessageRef getMessage();
  // The same, but null as well when none came within `time`.
  MVMessageRef getMessage(std::chrono::nanoseconds time);
  // Null when there is none now.
  MVMessageRef peekMessage();
  // Answers the sent message that was taken last. Nothing happens when nobody waits for that.
  void replyMsg(int32_t value);

  // Final. Drops all messages and wakes whoever waits.
  void quit();
  bool isRunning() const;

 private:
  // How far the one synchronous message has come.
  enum class Send { kFree, kParked, kTaken, kReplied };

  // These need mLock.
  int32_t sendInTurn(MVCondition::Lock& lock, MVMessageRef message);
  bool canReceive() const { return !mRunning || mParked || mPosted.size() > 0; }
  MVMessageRef take();

  mutable std::mutex mLock;  // guards all others
  MVCondition mMessageArrived;
  MVCondition mSendChanged;  // a sender has left
  MVCondition mReplyGiven;
  MVQueue<MVMessageRef> mPosted;
  MVMessageRef mParked;  // sent and not yet taken
  Send mSend = Send::kFree;
  int32_t mSenders = 0;  // threads inside sendMsg
  int32_t mReply = 0;
  bool mRunning = true;
};
