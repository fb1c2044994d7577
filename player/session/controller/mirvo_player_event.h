#pragma once

#include "player/session/base/para.h"
#include "player/session/base/timed_event_queue.h"

namespace MirvoPlayerNS {

class MirvoPlayer;

// Runs an operation of a session on a queue's thread, with its own copy of a Para.
class MirvoPlayerEvent : public TimedEventQueue::Event {
 public:
  using Operation = int (MirvoPlayer::*)(Para&);

  MirvoPlayerEvent(MirvoPlayer* session, Operation action, const Para* para = nullptr);
  void fire(TimedEventQueue* queue, int64_t nowUs) override;

 private:
  MirvoPlayer* const mSession;
  const Operation mAction;
  Para mPara;
};

}  // namespace MirvoPlayerNS
