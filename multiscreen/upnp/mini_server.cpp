/*
 * Runs a poll loop on its own thread and hands incoming connections and datagrams to the two
 * handlers. The thread goes through serve and runPass until a stop or too many failed passes, then
 * RunMiniServer gives up the server's share of the sockets and marks the state idle.
 * StopMiniServer sets the atomic flag, wakes the loop with a datagram to the stop socket and waits
 * for that idle state. mLock guards the state and the socket pointer.
 */
#include "multiscreen/upnp/mini_server.h"

#include <poll.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "common/osal/zud_log.h"
#include "multiscreen/upnp/errors.h"

namespace upnp {
namespace {

constexpr char kTag[] = "upnp";
constexpr char kStopMessage[] = "ShutDown";
constexpr int kMostFailedPasses = 5;
constexpr std::chrono::seconds kRepeatStopAfter(1);

}  // namespace

// Members are initialized in the order of their declaration: the port is read from sockets already
// moved in, and the thread, declared last, starts when the members it uses exist.
MiniServer::MiniServer(Sockets sockets, Handlers handlers)
    : mHandlers(std::move(handlers)),
      mSockets(std::make_shared<Sockets>(std::move(sockets))),
      mStopPort(mSockets->stop.port()),
      mThread([this] { RunMiniServer(); }) {}

MiniServer::~MiniServer() {
  if (mThread.joinable()) StopMiniServer();
}

std::shared_ptr<const MiniServer::Sockets> MiniServer::sockets() const {
  const std::lock_guard lock(mLock);
  return mSockets;
}

void MiniServer::RunMiniServer() {
  std::printf("RunMiniServer, enter.\n");
  // The temporary shared pointer lives until serve returns, so the sockets stay open during the
  // loop.
  const std::optional<int> gaveUpWith = serve(*sockets());
  std::printf("RunMiniServer, leave.\n");
  {
    const std::lock_guard lock(mLock);
    mSockets.reset();
    mState = State::kIdle;
    mStopFlag = false;
  }
  mBecameIdle.notify_all();
  if (gaveUpWith) ReportError("miniserver error", std::to_string(*gaveUpWith));
}

std::optional<int> MiniServer::serve(const Sockets& sockets) {
  int failedPasses = 0;
  while (!mStopFlag) {
    const Pass pass = runPass(sockets);
    const int error = errno;
    if (pass == Pass::kStop) break;
    if (pass == Pass::kUseful) failedPasses = 0;
    if (pass != Pass::kFailed) continue;
    // Failures one to five are printed and retried, the sixth in a row ends the loop. An
    // interrupted pass neither counts nor resets the count.
    if (failedPasses == kMostFailedPasses) {
      std::printf("***************mini server need down error=%d*************\n", error);
      return error;
    }
    std::printf("***************mini server error=%d*************, retry_count:%d.\n", error,
                ++failedPasses);
  }
  return std::nullopt;
}

MiniServer::Pass MiniServer::runPass(const Sockets& sockets) {
  const auto reading = [](const Socket& socket) { return pollfd{socket.descriptor(), POLLIN, 0}; };
  pollfd waits[] = {reading(sockets.http), reading(sockets.announcements),
                    reading(sockets.searches), reading(sockets.stop)};
  // There is no time-out, so setting the flag alone would not wake a quiet server; the stop
  // datagram does.
  const int ready = poll(waits, std::size(waits), -1);
  if (mStopFlag) return Pass::kStop;
  if (ready < 0) {
    if (errno != EINTR) ZudLogPrint(LOG_ERROR, kTag, "Error in select(): %s", std::strerror(errno));
    return Pass::kInterrupted;
  }

  const auto& [http, announcements, searches, stop] = waits;
  Pass pass = Pass::kFailed;
  if (Socket connection = http.revents ? sockets.http.accept() : Socket(); connection.valid()) {
    mHandlers.connection(std::move(connection));
    pass = Pass::kUseful;
  }
  // Both sockets are read before the first handler runs, one datagram each. What is left makes the
  // next poll return at once.
  for (auto datagram : {announcements.revents ? sockets.announcements.receive() : std::nullopt,
                        searches.revents ? sockets.searches.receive() : std::nullopt}) {
    if (!datagram) continue;
    mHandlers.datagram(std::move(*datagram));
    pass = Pass::kUseful;
  }
  return stop.revents && sockets.stop.receive() == kStopMessage ? Pass::kStop : pass;
}

void MiniServer::StopMiniServer() {
  std::printf("StopMiniServer, start.\n");
  std::unique_lock lock(mLock);
  // A server that gave up is idle already, but its thread must still be joined.
  if (mState != State::kRunning) {
    lock.unlock();
    std::printf("StopMiniServer, state error.\n");
    if (mThread.joinable()) mThread.join();
    return;
  }
  mState = State::kStopping;
  mStopFlag = true;
  // This share keeps the stop socket open for sending after the thread has dropped its own.
  const std::shared_ptr<const Sockets> own = mSockets;
  lock.unlock();

  const Socket fresh = Socket::udp("127.0.0.1");
  if (!fresh.valid()) {
    ZudLogPrint(LOG_ERROR, kTag, "SSDP_SERVER: StopSSDPServer: Error in socket() %s",
                std::strerror(errno));
    std::printf("StopMiniServer, socket error.\n");
  }
  // The thread must end in any case, so without a new socket the stop socket writes to itself.
  const Socket& sender = fresh.valid() ? fresh : own->stop;
  // A datagram can get lost, so it is sent again each second until the thread reports idle.
  for (bool idle = false; !idle;) {
    sender.sendTo(kStopMessage, Endpoint("127.0.0.1", mStopPort));
    lock.lock();
    idle = mBecameIdle.wait_for(lock, kRepeatStopAfter, [this] { return mState == State::kIdle; });
    lock.unlock();
  }
  mThread.join();
  std::printf("StopMiniServer, end.\n");
}

}  // namespace upnp
