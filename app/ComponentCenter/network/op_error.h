#pragma once

#include <QObject>
#include <QPointer>
#include <QString>

#include <cstdint>
#include <functional>

// A play error, as the playback manager describes it to the error view.
struct OPError {
  int64_t code = 0;  // the error page's category
  int64_t playerCode = 0;
  int64_t level2ErrorCode = 0;
  QString message;
  bool customView = false;
  bool customAction = false;
  QPointer<QObject> target;
  std::function<void()> action;  // to be called only while `target` lives
};
