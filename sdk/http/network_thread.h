#pragma once

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <variant>

#include "sdk/http/transfer.h"

namespace http {

// Runs all transfers and hands the finished ones to the main loop. It ends with the
// QCoreApplication; transfers that are open then report nothing.
class NetworkThread {
 public:
  static NetworkThread& instance();

  void start(std::unique_ptr<Transfer> transfer);
  void finishChanges(std::chrono::milliseconds limit);
  // Runs the task on the network thread, with a handle that shares the jar. False after the end.
  using JarTask = std::function<void(CURL* jar)>;
  bool useJar(JarTask task);

 private:
  using Order = std::variant<std::unique_ptr<Transfer>, JarTask>;

  NetworkThread();
  bool give(Order order);
  void stop();

  // On the network thread.
  void run();
  bool takeOrders();
  void open(std::unique_ptr<Transfer> transfer);
  void closeEnded();
  void close(CURL* handle, CURLcode result);
  void handBack(std::unique_ptr<Transfer> transfer, CURLcode result);

  const xo::utils::CurlHandle mJarHandle = xo::utils::make_curl_handle();  // starts libcurl
  CURLSH* const mJar = curl_share_init();
  CURLM* const mMulti = curl_multi_init();
  std::map<CURL*, std::unique_ptr<Transfer>> mOpen;

  std::mutex mLock;
  std::deque<Order> mOrders;
  bool mStopping = false;
  int mOpenChanges = 0;  // those that wait in the orders too
  std::condition_variable mChangeEnded;

  std::thread mThread;
};

}  // namespace http
