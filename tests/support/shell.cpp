/*
 * Runs a command through popen, gathers its standard output in blocks and turns a status other
 * than zero into an exception.
 */
#include "tests/support/shell.h"

#include <cstdio>
#include <stdexcept>

namespace support {

std::string runShell(const std::string& command, const std::filesystem::path& folder) {
  // With && a failing cd also fails the whole call, instead of running the command in the wrong
  // folder.
  FILE* const pipe = popen(("cd '" + folder.string() + "' && " + command).c_str(), "re");
  if (!pipe) throw std::runtime_error("cannot run: " + command);
  std::string output;
  char block[65536];
  while (const size_t size = fread(block, 1, sizeof(block), pipe)) output.append(block, size);
  if (pclose(pipe) != 0) throw std::runtime_error("failed: " + command);
  return output;
}

}  // namespace support
