#pragma once

#include <string>

namespace mxget {

class download_context;

/// A play-info request's client key, and the values that it covers.
struct client_key {
  std::string key;
  std::string timeStamp;
  std::string clientIp;
  std::string peerId;
};

/// From the signing library; else the fallback key, and the task reports why. Blocks.
client_key choose_client_key(const download_context& task, const std::string& vid);

// A marker file exists during each call of the signing library. One that a crash has left behind
// keeps the daemon out of the library for seven days.
char creatUpsCkeySignFile();
char delUpsCkeySignFile();
/// Deletes a marker that is too old to count.
bool isUpsCkeySignFileExist();

/// 32 small hexadecimal digits.
std::string buffer_md5(const std::string& text);

}  // namespace mxget
