/*
 * Runs one thread that owns a libcurl multi handle and all open transfers. Other threads only
 * append orders, either a transfer or a jar task, under mLock and wake it. Each round takes the
 * orders, lets libcurl work, closes what has ended or must stop, and sleeps in the poll. A
 * finished transfer leaves through handBack(), which updates the count of open changes and posts
 * the report to the main loop. mOpen is touched by the network thread alone and needs no lock.
 */
#include "sdk/http/network_thread.h"

#include <QCoreApplication>

#include <utility>

#include "sdk/kit/serial_queue.h"

namespace http {
namespace {

// How soon a cancellation or a time-out is noticed.
constexpr int kBusyPollMs = 100;
// An idle thread has nothing to check; new orders and stop() wake it.
constexpr int kIdlePollMs = 3'600'000;

}  // namespace

NetworkThread& NetworkThread::instance() {
  // Never deleted, so calls after stop() still find a valid object.
  static auto* thread = new NetworkThread;
  return *thread;
}

NetworkThread::NetworkThread() {
  curl_share_setopt(mJar, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
  curl_easy_setopt(mJarHandle.get(), CURLOPT_SHARE, mJar);
  // The jar must be set up before the thread starts, since its tasks use it at once.
  mThread = std::thread([this] { run(); });
  qAddPostRoutine([] { instance().stop(); });
}

void NetworkThread::start(std::unique_ptr<Transfer> transfer) {
  if (transfer->isChange()) {
    const std::lock_guard lock(mLock);
    // Counted before the order is queued, so a finishChanges() right after send() already waits
    // for it.
    ++mOpenChanges;
  }
  give(std::move(transfer));
}

void NetworkThread::finishChanges(std::chrono::milliseconds limit) {
  std::unique_lock lock(mLock);
  mChangeEnded.wait_for(lock, limit, [this] { return mOpenChanges == 0; });
}

bool NetworkThread::useJar(JarTask task) { return give(std::move(task)); }

bool NetworkThread::give(Order order) {
  std::unique_lock lock(mLock);
  mOrders.push_back(std::move(order));
  const bool running = !mStopping;
  lock.unlock();
  curl_multi_wakeup(mMulti);
  return running;
}

void NetworkThread::stop() {
  {
    const std::lock_guard lock(mLock);
    mStopping = true;
  }
  // Without this, join() could wait for the whole idle poll.
  curl_multi_wakeup(mMulti);
  mThread.join();
}

void NetworkThread::run() {
  while (takeOrders()) {
    int running = 0;
    curl_multi_perform(mMulti, &running);
    closeEnded();
    // A wake-up that comes before the poll makes it return at once, so an order queued since
    // takeOrders() isn't left lying.
    curl_multi_poll(mMulti, nullptr, 0, mOpen.empty() ? kIdlePollMs : kBusyPollMs, nullptr);
  }
  while (!mOpen.empty()) close(mOpen.begin()->first, CURLE_ABORTED_BY_CALLBACK);
}

bool NetworkThread::takeOrders() {
  std::unique_lock lock(mLock);
  if (mStopping) return false;
  // Taken out in one go, so the tasks run without the lock. They keep their order, which is why a
  // cookie change holds for later requests.
  std::deque<Order> orders = std::exchange(mOrders, {});
  lock.unlock();

  for (Order& order : orders) {
    if (const auto* task = std::get_if<JarTask>(&order)) {
      (*task)(mJarHandle.get());
    } else {
      open(std::get<std::unique_ptr<Transfer>>(std::move(order)));
    }
  }
  return true;
}

void NetworkThread::open(std::unique_ptr<Transfer> transfer) {
  if (!transfer->open(mJar) || curl_multi_add_handle(mMulti, transfer->handle()) != CURLM_OK) {
    // It never got into mOpen, so close() can't handle it.
    return handBack(std::move(transfer), CURLE_FAILED_INIT);
  }
  CURL* handle = transfer->handle();
  mOpen.emplace(handle, std::move(transfer));
}

void NetworkThread::closeEnded() {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(mMulti, &left)) {
    if (message->msg == CURLMSG_DONE) close(message->easy_handle, message->data.result);
  }
  for (auto next = mOpen.begin(); next != mOpen.end();) {
    // Step on first: close() removes this entry, which would leave the iterator invalid.
    const auto& [handle, transfer] = *next++;
    if (const CURLcode reason = transfer->reasonToStop()) close(handle, reason);
  }
}

void NetworkThread::close(CURL* handle, CURLcode result) {
  curl_multi_remove_handle(mMulti, handle);
  handBack(std::move(mOpen.extract(handle).mapped()), result);
}

void NetworkThread::handBack(std::unique_ptr<Transfer> transfer, CURLcode result) {
  transfer->close(result);
  if (transfer->isChange()) {
    const std::lock_guard lock(mLock);
    // Lowered here and not in the report, because finishChanges() may be blocking the very main
    // loop that would run it.
    --mOpenChanges;
    mChangeEnded.notify_all();
  }
  // The shared pointer makes the lambda copyable, which a captured unique_ptr would prevent.
  kit::postToMain([finished = std::shared_ptr(std::move(transfer))] { finished->report(); });
}

}  // namespace http
