#pragma once

#include <boost/asio/steady_timer.hpp>

// Ties the daemon to the application through two files in their working folder.
namespace mxget {

/// Writes the daemon's process id to "childPid", once. Any thread may call, and waits for that.
void writeChildPid();
/// Takes the application's from "pid". Without one, the daemon is never ended for its sake.
void readPidFile();

/// The body of the watcher's thread, which calls both of these. Never returns: it ends the
/// process, with status 0 and no further ado, within 3 s of the application's end.
void startExitTimerThread();
void exitTimer(const boost::system::error_code& error, boost::asio::steady_timer& timer);

}  // namespace mxget
