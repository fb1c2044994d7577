#pragma once

#include <QString>

// What the daemon tells, each as a JSON object whose values are texts. The calls come on any thread
// and under the controller's lock: queue the text and return.
class DownloadEvents {
 public:
  // "ec", "cmd", and "tag", "tid", "em", "download_context_count", or a connect's "time_stamp"
  virtual void callBackResponse(const QString& json) = 0;
  // "tasks", each with "tid", "duration", "url", "format", "date", "filesize", "finish_filesize"
  virtual void callBackLoadTaskResponse(const QString& json) = 0;
  // "tid", "sn", "duration", "filesize", "format"
  virtual void callBackFileInfoReady(const QString& json) = 0;
  // "tid", "state"
  virtual void callBackStateChanged(const QString& json) = 0;
  // "tid", "filesize", "finish_filesize"
  virtual void callBackProgressChanged(const QString& json) = 0;
  // "tid", "err", "echi", "eclo"
  virtual void callBackErrInfo(const QString& json) = 0;
  // "tid", "itype", "addr", "bconnect", "refused", "status"
  virtual void callBackConnectInfo(const QString& json) = 0;

 protected:
  ~DownloadEvents() = default;
};
