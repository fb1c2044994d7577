#include "sdk/kit/serial_queue.h"

#include <sys/eventfd.h>

#include <QCoreApplication>
#include <QSocketNotifier>
#include <QThreadPool>

#include <deque>
#include <mutex>
#include <semaphore>
#include <utility>

namespace kit {
namespace {

constexpr int kPatienceAtEndMs = 10'000;  // A busy disk may take seconds to keep a file.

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

// Never deleted: queues may outlive main().
class Pool {
 public:
  static Pool& of(SerialQueue::AtEnd atEnd) {
    static auto* finished = [] {
      qAddPostRoutine(finishTasks);
      return new Pool;
    }();
    static auto* left = new Pool;
    return atEnd == SerialQueue::AtEnd::kFinish ? *finished : *left;
  }

  void run(std::function<void()> task) {
    mWaiting.push(std::move(task));
    mThreads.start([this] { mWaiting.runOldest(); });
  }

  bool finish() { return mThreads.waitForDone(kPatienceAtEndMs); }

 private:
  Pool() { mThreads.setMaxThreadCount(64); }  // Most of their time, tasks wait.

  WaitingTasks mWaiting;
  QThreadPool mThreads;
};

// The application object can't tell others, who may ask while it goes.
thread_local bool isMainThread = false;

class MainQueue {
 public:
  static MainQueue& instance() {
    static auto* queue = new MainQueue;
    return *queue;
  }

  void post(std::function<void()> task) {
    mWaiting.push(std::move(task));
    if (!isMainThread) {
      eventfd_write(mPosted, 1);
    } else if (qApp) {
      scheduleOne();
    }
  }

  // With the application object.
  static void listen() {
    isMainThread = true;
    const int posted = instance().mPosted;
    auto* notifier = new QSocketNotifier(posted, QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [posted] {
      eventfd_t one = 0;
      while (eventfd_read(posted, &one) == 0) scheduleOne();
    });
  }

 private:
  // An event for each task: one may run an event loop of its own, as a dialog does.
  static void scheduleOne() {
    QMetaObject::invokeMethod(qApp, &MainQueue::runOldest, Qt::QueuedConnection);
  }

  static void runOldest() { instance().mWaiting.runOldest(); }

  const int mPosted = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE);  // by other threads
  WaitingTasks mWaiting;
};

void listenOnMain() { MainQueue::listen(); }
Q_COREAPP_STARTUP_FUNCTION(listenOnMain)

}  // namespace

struct SerialQueue::State {
  const AtEnd atEnd;
  std::mutex mutex;
  std::deque<std::function<void()>> tasks;
  bool running = false;
};

SerialQueue::SerialQueue(AtEnd atEnd) : mState(std::make_shared<State>(atEnd)) {}

void SerialQueue::async(std::function<void()> task) {
  const std::lock_guard lock(mState->mutex);
  mState->tasks.push_back(std::move(task));
  if (!std::exchange(mState->running, true)) {
    Pool::of(mState->atEnd).run([state = mState] { run(*state); });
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
  if (!Pool::of(SerialQueue::AtEnd::kFinish).finish())
    qWarning("The program ends with tasks under way");
}

void postToMain(std::function<void()> task) { MainQueue::instance().post(std::move(task)); }

void syncOnMain(const std::function<void()>& task) {
  if (isMainThread) return task();
  std::binary_semaphore done(0);
  postToMain([&] {
    task();
    done.release();
  });
  done.acquire();
}

}  // namespace kit
