#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "daemon/config/config.h"

namespace mxget {

/// What the command line asks for beyond the settings.
struct startup_request {
  bool help = false;
  bool crash = false;
  uint16_t udpSourcePort = 0;     // is told the UDP channel's port
  std::vector<std::string> urls;  // of the options, the other arguments and the input file
};

/// Unknown options are named on standard error and otherwise ignored. Uses getopt, so it is for
/// one thread only and may reorder `argv`.
startup_request parse_command_line(int argc, char** argv, program_options& settings);
std::string usage_text();

}  // namespace mxget
