#pragma once

#include <QString>

#include <atomic>

#include "sdk/kit/serial_queue.h"

struct AdapterExceptionModule;

// Sends a viewer's complaint with all that the diagnosis knows. Main thread only.
class MXPlaylinkFeedbackManager {
 public:
  static MXPlaylinkFeedbackManager* sharedInstance();

  bool playlinkVantorSwitcher() const;
  // Returns at once. A request does not wait for an earlier one.
  void playlinkUpload(const QString& prefix, const QString& extendInfo);
  // Of the four texts as they are now.
  void uploadPlaylinkInfo();

  // Of the last request.
  QString namePrefix;
  QString infoString;
  QString playErrorCode;
  QString playErrorString;
  std::atomic<bool> isUploading = false;

 private:
  void send(AdapterExceptionModule report, const QString& detail);

  kit::SerialQueue mSender;
};
