#pragma once

#include <map>
#include <string>

// Answers for the remote switch service. Called on the thread that loads the store, with no lock
// of the store held.
class RemoteSwitchSource {
 public:
  virtual ~RemoteSwitchSource() = default;

  // All keys of a namespace; empty when the service has no such namespace.
  virtual std::map<std::string, std::string> getConfigs(const std::string& nameSpace) = 0;
  // One value; empty when there is none.
  virtual std::string getInfo(const std::string& nameSpace, const std::string& key) = 0;
};
