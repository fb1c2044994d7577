#pragma once

#include <mutex>
#include <optional>
#include <string>

namespace mxget {

/// Who sends the analytics events.
struct QBRestConfiguration {
  std::string appkey = {};
  std::string channel = {};
  std::string usernick = {};
  std::optional<std::string> appVersion = {};  // none: that of the device's description
};

/// The configuration of the process. Any thread may call.
class QBRestConfigData {
 public:
  static QBRestConfigData& defaultInstance() {
    static QBRestConfigData& instance = *new QBRestConfigData;  // senders outlive main
    return instance;
  }

  QBRestConfiguration values() const {
    const std::scoped_lock lock(mLock);
    return mValues;
  }
  void values(const QBRestConfiguration& values) {
    const std::scoped_lock lock(mLock);
    mValues = values;
  }

 private:
  mutable std::mutex mLock;
  QBRestConfiguration mValues;
};

}  // namespace mxget
