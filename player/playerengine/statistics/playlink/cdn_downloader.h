#pragma once

#include <QElapsedTimer>

#include <chrono>
#include <functional>
#include <memory>

#include "sdk/http/http_client.h"

// Downloads the first five megabytes of a segment, and tells as text how that went. One serves one
// test, and keeps itself alive meanwhile: make it with std::make_shared. Main thread only.
class MXCDNFileDownloader : public std::enable_shared_from_this<MXCDNFileDownloader> {
 public:
  // `completion` runs once; without an address, at once.
  void getCDNTest(const QString& url, std::function<void(const QString& result)> completion);

  // A test that has not ended by then fails; no other diagnosis can begin meanwhile.
  static inline std::chrono::milliseconds longestTest = std::chrono::seconds(30);

 private:
  void didWriteData(const http::Progress& progress);
  void finish(const QString& lastText);

  bool isSended = false;
  QString resultString;
  http::Operation task;
  std::function<void(const QString&)> finishHandle;
  QElapsedTimer beginTime;
};
