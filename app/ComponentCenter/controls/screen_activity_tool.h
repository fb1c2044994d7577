#pragma once

#include <QHash>
#include <QStringList>

// Keeps the display awake while anybody has a reason, by asking whatever may blank it: the
// desktop's screen saver, its session manager and the X server. Each forgets the request when the
// program ends. For the main thread.
class ScreenActivityTool {
 public:
  static ScreenActivityTool* sharedInstance();

  void startScreenActivity(const QString& key);
  // Ends all starts with this key.
  void stopScreenActivity(const QString& key);
  // True keeps the display awake, false lets it sleep again. A failure is logged.
  void enablePowerSave(bool keepAwake);

  QStringList keyArray;

 private:
  // False when nobody could be asked.
  bool holdAwake();
  bool letSleep();

  QHash<QString, quint32> mAssertionIds;  // by the service that gave it
  bool mXServerWaits = false;
};
