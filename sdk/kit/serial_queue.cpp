#include "sdk/kit/serial_queue.h"

#include <sys/eventfd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <QThread>
#include <QThreadPool>

#include <deque>
#include <mutex>
#include <semaphore>
#include <utility>

namespace kit {
namespace {

constexpr int kPatienceAtEndMs = 10'000;  // A busy disk may take seconds to keep a file.

QThreadPool& pool() {
  static QThreadPool* threads = [] {
    auto* made = new QThreadPool;  // Never deleted: queues may outlive main().
    made->setMaxThreadCount(64);   // Tasks may wait for the network.
    qAddPostRoutine(finishTasks);
    return made;
  }();
  return *threads;
}

// Tasks cross over to another thread under a lock of ours: the thread sanitizer can't see those
// that Qt's events and thread pools take.
class WaitingTasks {
 public:
  void push(std::function<void()> task) {
    const std::lock_guard lock(mLock);
    mTasks.push_back(std::move(task));
  }

  void runOldest() { takeOldest()(); }

 private:
  std::function<void()> takeOldest() {
    const std::lock_guard lock(mLock);
    std::function<void()> task = std::move(mTasks.front());
    mTasks.pop_front();
    return task;
  }

  std::mutex mLock;
  std::deque<std::function<void()>> mTasks;
};

WaitingTasks& waitingForPool() {
  static auto* tasks = new WaitingTasks;
  return *tasks;
}

void runOnPool(std::function<void()> task) {
  waitingForPool().push(std::move(task));
  pool().start([] { waitingForPool().runOldest(); });
}

class MainQueue {
 public:
  static MainQueue& instance() {
    static auto* queue = new MainQueue;
    return *queue;
  }

  void post(std::function<void()> task) {
    mWaiting.push(std::move(task));
    if (QThread::currentThread() == qApp->thread()) return scheduleOne();
    std::call_once(mListening, [] { QMetaObject::invokeMethod(qApp, &MainQueue::listen); });
    eventfd_write(mPosted, 1);
  }

 private:
  static void listen() {
    const int posted = instance().mPosted;
    auto* notifier = new QSocketNotifier(posted, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [posted] {
      eventfd_t one = 0;
      while (eventfd_read(posted, &one) == 0) scheduleOne();
    });
  }

  // An event for each task: one may run an event loop of its own, as a dialog does.
  static void scheduleOne() {
    QMetaObject::invokeMethod(qApp, &MainQueue::runOldest, Qt::QueuedConnection);
  }

  static void runOldest() { instance().mWaiting.runOldest(); }

  const int mPosted = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE);  // by other threads
  std::once_flag mListening;
  WaitingTasks mWaiting;
};

}  // namespace

struct SerialQueue::State {
  std::mutex mutex;
  std::deque<std::function<void()>> tasks;
  bool running = false;
};

SerialQueue::SerialQueue() : mState(std::make_shared<State>()) {}

void SerialQueue::async(std::function<void()> task) {
  const std::lock_guard lock(mState->mutex);
  mState->tasks.push_back(std::move(task));
  if (!std::exchange(mState->running, true)) {
    runOnPool([state = mState] { run(*state); });
  }
}

void SerialQueue::run(State& state) {
  for (;;) {
    std::function<void()> task;
    {
      const std::lock_guard lock(state.mutex);
      if (state.tasks.empty()) {
        state.running = false;
        return;
      }
      task = std::move(state.tasks.front());
      state.tasks.pop_front();
    }
    task();
  }
}

void SerialQueue::sync(const std::function<void()>& task) {
  std::binary_semaphore done(0);
  async([&] {
    task();
    done.release();
  });
  done.acquire();
}

void finishTasks() {
  if (!pool().waitForDone(kPatienceAtEndMs)) qWarning("The program ends with tasks under way");
}

void postToMain(std::function<void()> task) {
  if (qApp) MainQueue::instance().post(std::move(task));
}

void syncOnMain(const std::function<void()>& task) {
  if (QThread::currentThread() == qApp->thread()) return task();
  std::binary_semaphore done(0);
  postToMain([&] {
    task();
    done.release();
  });
  done.acquire();
}

}  // namespace kit
