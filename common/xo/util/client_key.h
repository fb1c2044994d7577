#pragma once

#include <filesystem>
#include <string>

// The one call into the signing library, whose keys the play-information service asks for.
namespace xo::utils {

/// What make_client_key answers when the library is not there.
inline constexpr char kNoSigningLibrary[] = "eree";

struct signed_values {
  std::string clientCode;
  std::string clientIp;
  std::string timeStamp;
  std::string deviceId;
  std::string vid;
};

/// The key, or a short text that tells what went wrong. One caller at a time.
std::string make_client_key(const std::filesystem::path& libraryFolder,
                            const signed_values& values);
/// False for those texts.
bool is_client_key(const std::string& answer);

}  // namespace xo::utils
