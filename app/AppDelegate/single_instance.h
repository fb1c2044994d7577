#pragma once

#include <QFile>
#include <QLocalServer>

#include <functional>

// Keeps to one running application for each data folder. A later start hands its files over, or
// takes the place of one that is another program or knows another service.
class SingleInstance {
 public:
  enum class Outcome { kFirst, kHandedOver, kNoAnswer };
  // To a start that would take the place; after kAsks, when the viewer has decided, one more.
  enum class Reply { kAsks, kStays, kLeaves };
  using Receiver = std::function<void(const QStringList& files)>;
  using Successor = std::function<void(const std::function<void(Reply)>& reply)>;

  // As the first, it passes what later starts bring to `receiver`, and has `successor` reply to
  // those that would take the place, both from the event loop.
  Outcome claim(const QStringList& files, Receiver receiver, Successor successor);
  // Later starts then wait for this process to end, and take its place.
  void stopListening() { mServer.close(); }

 private:
  void listen(const QString& kind, const Receiver& receiver, const Successor& successor);

  QFile mLock;  // held until the process ends, in whatever way
  QLocalServer mServer;
};
