#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <unordered_map>

#include "player/session/base/para.h"

namespace MirvoPlayerNS {

class ZlogBase;

// What can happen to a core player.
enum DispatchCode : int {
  kOnSeekComplete = 4,
  kOnSeekFeedback = 330,  // the first picture after a seek
  kOnPrepared = 1000,
  kOnCompleted = 1001,
  kOnFirstFrame = 1017,
  kOnHttpError = 1112,
  kOnPrepareStarted = 1113,
  kOnSwitchCheck = 50002,
};

// Finds the action for an event of a core player. Any thread. A handler runs on the thread that
// dispatches, without the lock, and may change the table. A negative id is answered with -1.
class MessageDispatcher {
 public:
  using Handler = std::function<int(Para&)>;
  static constexpr int kOnce = 0;
  static constexpr int kPersistent = 1;

  virtual ~MessageDispatcher() = default;

  void attachLogBase(ZlogBase* logBase) { mLogBase = logBase; }
  // Replaces an earlier entry.
  int registerCallback(int id, int code, Handler handler, int persistent = kOnce);
  // The handler's result; -1 without one.
  int dispatch(int id, int code, Para& para);
  // -1 when there was none.
  int deleteCallback(int id, int code);
  // All entries of a player.
  void deleteCallbacks(int id);

 private:
  struct Dispatcher {
    Handler handler;
    int persistent;
  };

  int logId() const;

  ZlogBase* mLogBase = nullptr;
  std::unordered_map<int64_t, Dispatcher> mTable;
  std::mutex mLock;
};

}  // namespace MirvoPlayerNS
