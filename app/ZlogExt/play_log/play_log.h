#pragma once

#include <QObject>

#include <atomic>
#include <memory>

#include "sdk/kit/serial_queue.h"

class RollingFileLogger;

// The play log: one small file of playback steps that goes with crash and error reports. It is off
// until a remote switch turns it on. Make it on the main thread, before the first refresh of the
// online configuration; then any thread may call it.
class TRDManagerService : public QObject {
 public:
  static TRDManagerService* shareInstance();

  // Writes "module:content" a little later, unless one of them is null. Always true.
  bool log(const QString& module, int level, const QString& exception, const QString& content);
  // Secrets are blanked.
  void playlog(const QString& text) const;
  // Empty while there is no file.
  QString lastPlaylogPath() const;

  std::atomic<bool> playlogEnable = false;

 private:
  TRDManagerService();
  void refreshPrismoConfigSetting();

  const std::shared_ptr<RollingFileLogger> mPlayerFileLogger;
  kit::SerialQueue mQueue;
};
