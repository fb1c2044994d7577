#pragma once

#include <filesystem>
#include <string>

namespace support {

// Runs a shell command in the folder and returns its standard output. Throws when it fails.
std::string runShell(const std::string& command, const std::filesystem::path& folder = ".");

}  // namespace support
