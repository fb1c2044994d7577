#pragma once

#include <string>

namespace mxget {

struct OpenapiSecret {
  static std::string client_pid() { return "ZhlMzhgdMbu"; }
};

/// Reports the crash of the last run, if there was one, and prepares for one of this run. The
/// uploads run on threads of their own, which need nothing of this object.
class CrashInterface {
 public:
  CrashInterface(std::string appKey, std::string pageName, std::string version,
                 std::string macAddress, std::string processName);

  /// The version of the application that the program in this folder belongs to.
  static std::string clientVersion(const std::string& executableFolder);

  /// Once for each process, before its other threads start.
  void initCrashReport() const;
  /// Tells the statistics collector that there was a crash.
  void reportCrashData() const;
  /// Sends the report's text to the analytics collector.
  void crashRepoterToTinwhistle(const std::string& report, const std::string& processName,
                                const std::string& signalCode) const;

 private:
  const std::string mPageName;
  const std::string mClientVersion;
  const std::string mProcessName;
  const std::string mMacAddress;
  const std::string mAppKey;
};

}  // namespace mxget
