#pragma once

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "multiscreen/upnp/socket.h"

namespace upnp {

// The thread that listens for the stack: for SSDP datagrams, and for connections that bring events.
// After six passes in a row that woke it for nothing it gives up and reports "miniserver error".
class MiniServer {
 public:
  struct Sockets {
    Socket http;
    Socket announcements;
    Socket searches;  // sends the searches and gets their answers
    Socket stop;      // on 127.0.0.1
  };
  // Both run on the server's thread and must not wait.
  struct Handlers {
    std::function<void(std::string)> datagram;
    std::function<void(Socket)> connection;
  };

  // Runs at once.
  MiniServer(Sockets sockets, Handlers handlers);
  ~MiniServer();

  // Returns when the thread has left its loop.
  void StopMiniServer();

  // For sending. Null once the server is down; the sockets close with their last user.
  std::shared_ptr<const Sockets> sockets() const;

 private:
  enum class State { kIdle, kRunning, kStopping };
  enum class Pass { kUseful, kFailed, kInterrupted, kStop };

  void RunMiniServer();
  // The errno with which it gave up, if it did.
  std::optional<int> serve(const Sockets& sockets);
  Pass runPass(const Sockets& sockets);

  const Handlers mHandlers;
  mutable std::mutex mLock;
  std::condition_variable mBecameIdle;
  State mState = State::kRunning;
  std::shared_ptr<const Sockets> mSockets;
  const uint16_t mStopPort;
  std::atomic<bool> mStopFlag = false;
  std::jthread mThread;
};

}  // namespace upnp
