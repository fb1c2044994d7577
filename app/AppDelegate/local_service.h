#pragma once

#include <QProcess>

// The local stand-in of the service, which lies beside the program and ends with it.
class LocalService {
 public:
  ~LocalService();

  // Unless the settings name a service, or MIRVO_SERVICE is set, be it to nothing.
  void start();

 private:
  void keepRunning(int port);

  QProcess mProcess;
};
