#pragma once

#include <QElapsedTimer>
#include <QProcess>

#include <chrono>

// The local stand-in of the service, which lies beside the program and ends with it.
class LocalService {
 public:
  ~LocalService();

  // Unless the settings name a service, or MIRVO_SERVICE is set, be it to nothing.
  void start();

 private:
  void keepRunning(int port);
  void startAgain();

  QProcess mProcess;
  QElapsedTimer mStarted;
  std::chrono::seconds mRest{0};
};
