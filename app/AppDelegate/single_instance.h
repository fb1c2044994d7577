#pragma once

#include <QFile>
#include <QLocalServer>

#include <functional>

// Keeps to one running application for each data folder: a later start hands its files over.
class SingleInstance {
 public:
  enum class Outcome { kFirst, kHandedOver, kNoAnswer };
  using Receiver = std::function<void(const QStringList& files)>;

  // As the first, it passes what later starts bring to `receiver`, from the event loop.
  Outcome claim(const QStringList& files, Receiver receiver);
  // Later starts then wait for this process to end, and take its place.
  void stopListening() { mServer.close(); }

 private:
  void listen(Receiver receiver);

  QFile mLock;  // held until the process ends, in whatever way
  QLocalServer mServer;
};
