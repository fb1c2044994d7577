#pragma once

#include <functional>
#include <sstream>
#include <string>
#include <vector>

namespace mxget {

/// Where a channel hands the lines that it receives. Any thread may call.
class command_registry {
 public:
  /// Gets all words of a text command, the command's own first.
  using handler = std::function<int(std::vector<std::string>& words, std::ostringstream& out)>;

  /// Runs one command and appends its answer, which may be empty. Negative for a blank line and
  /// for JSON that doesn't parse.
  virtual int handle(const std::string& line, std::ostringstream& out) = 0;
  /// A word that has a handler keeps it.
  virtual void register_command(const std::string& word, handler action) = 0;

 protected:
  virtual ~command_registry() = default;
};

}  // namespace mxget
