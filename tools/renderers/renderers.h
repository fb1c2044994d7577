#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "multiscreen/upnp/upnp.h"

// Finds the renderers of a network, and plays an address on one of them.
namespace renderers {

struct Options {
  upnp::Network network = {};
  std::chrono::seconds searchTime{6};
  std::string address = {};  // to play; then the search ends when the renderer is found
  std::string udn = {};
};

// None for arguments that make no sense.
std::optional<Options> parseOptions(const std::vector<std::string>& arguments);

// Prints each renderer's device text once and, while playing, "state NAME" at each change. Returns
// what went wrong, if anything did. Uses the process's control point: one run at a time.
using Print = std::function<void(const std::string& line)>;
std::optional<std::string> run(const Options& options, const Print& print);

}  // namespace renderers
