#pragma once

#include <map>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "common/xo/runtime/module.h"
#include "daemon/channels/command_registry.h"

struct cJSON;

namespace mxget {

/// Where all channels hand in their lines. One that begins with "{" or "[" is JSON and goes to the
/// global context; any other goes to the handler of its first word.
class command_render : public xo::common::Module, public command_registry {
 public:
  using Module::init;
  virtual int init(std::vector<std::string>& options);
  /// Registers its own words and those of the global context.
  int start() override;
  using Module::stop;
  virtual int stop();
  int fini() override;

  int handle(const std::string& line, std::ostringstream& out) override;
  void register_command(const std::string& word, handler action) override;
  /// Writes an answer and a line end to standard output.
  virtual int handle_result(std::ostringstream& out);
  /// The words "help" and "module". Always -1.
  virtual int handle_command(std::vector<std::string>& words, std::ostringstream& out);
  /// -1 for a line that doesn't parse. The caller deletes `*reply`.
  virtual int handle_command_in_json(const std::string& line, cJSON** reply);

 private:
  int handle_json(const std::string& line, std::ostringstream& out);
  handler find(const std::string& word) const;
  void list_commands(std::ostringstream& out) const;

  mutable std::mutex mLock;  // the console already reads while later channels add their words
  std::map<std::string, handler> mHandlers;
};

}  // namespace mxget
