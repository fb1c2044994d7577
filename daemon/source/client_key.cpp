#include "daemon/source/client_key.h"

#include <chrono>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "common/osal/ascii_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/client_key.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/files.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/md5.h"
#include "common/xo/util/paths.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;

constexpr std::chrono::days kMarkerLife(7);

fs::path marker_path() {
  return fs::path(xo::utils::get_user_meta_path(0, true)) / "vizudir/UCSFD.log";
}

// False when the library must not be entered.
bool ask_library(task_host& host, const std::string& vid, client_key& signature) {
  // One request's marker must not look like a crash to another.
  static std::mutex signing;
  const std::scoped_lock lock(signing);
  if (isUpsCkeySignFileExist()) return false;
  creatUpsCkeySignFile();
  signature.key = host.get_ups_ckey(vid, signature.timeStamp, signature.clientIp, signature.peerId);
  delUpsCkeySignFile();
  return true;
}

}  // namespace

client_key choose_client_key(const download_context& task, const std::string& vid) {
  client_key signature{"", std::to_string(std::time(nullptr)), xo::utils::get_local_ip(),
                       xo::utils::get_peerid_or_mac(true)};
  if (ask_library(task.host(), vid, signature)) {
    const std::string& key = signature.key;
    if (xo::utils::is_client_key(key)) return signature;
    task.report_ckey_err(key.empty() ? "empty" : key, vid);
  }
  signature.key = ValueOf(service_keys::kFallbackClientKey);
  return signature;
}

char creatUpsCkeySignFile() {
  const fs::path marker = marker_path();
  xo::utils::ensure_directory_path(marker.parent_path());
  std::ofstream{marker}.close();
  return 1;
}

char delUpsCkeySignFile() { return xo::utils::filesystem_remove(marker_path().string()); }

bool isUpsCkeySignFileExist() {
  std::error_code missing;
  const auto written = fs::last_write_time(marker_path(), missing);
  if (missing) return false;
  if (fs::file_time_type::clock::now() - written <= kMarkerLife) return true;
  delUpsCkeySignFile();
  return false;
}

std::string buffer_md5(const std::string& text) {
  using xo::crypt::MD5;
  unsigned char digest[MD5::kDigestSize];
  MD5::digest(reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()),
              digest);
  return LowerCase(xo::utils::to_hex_string(reinterpret_cast<char*>(digest), sizeof digest));
}

}  // namespace mxget
