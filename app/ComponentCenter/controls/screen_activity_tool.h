#pragma once

#include <QStringList>

// Keeps the display awake while anybody has a reason, by asking the desktop's screen saver on the
// session bus. The desktop forgets the request when the program ends. For the main thread.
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
  quint32 mAssertionId = 0;
};
