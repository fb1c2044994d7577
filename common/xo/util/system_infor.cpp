#include <algorithm>
#include <fstream>
#include <random>
#include <sstream>

#include "common/osal/number_text.h"
#include "common/osal/product_folders.h"
#include "common/osal/product_version.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/md5.h"
#include "common/xo/util/support_helpers.h"

namespace {

// The machine id must not leave the machine, so the UUID is a keyed digest of it.
std::string MachineUuid() {
  std::string id;
  for (const char* path : {"/etc/machine-id", "/var/lib/dbus/machine-id"}) {
    if (id.empty()) std::ifstream(path) >> id;
  }
  if (id.empty()) return "Unknown-UUID";

  using xo::crypt::MD5;
  constexpr unsigned char kPurpose[] = "mirvo";
  unsigned char digest[MD5::kDigestSize];
  MD5::endecrypt_md5_encode(kPurpose, sizeof kPurpose - 1,
                            reinterpret_cast<const unsigned char*>(id.data()),
                            static_cast<int>(id.size()), digest);
  std::string uuid = xo::utils::to_hex_string(reinterpret_cast<char*>(digest), sizeof digest);
  for (const size_t at : {20, 16, 12, 8}) uuid.insert(at, 1, '-');
  return uuid;
}

// What the system tells of itself.
std::optional<std::string> ReleaseField(std::string_view key) {
  std::ifstream release("/etc/os-release");
  for (std::string line; std::getline(release, line);) {
    if (!line.starts_with(key)) continue;
    std::erase(line, '"');
    return line.substr(key.size());
  }
  return std::nullopt;
}

}  // namespace

std::string SystemInfor::UUID() {
  static const std::string uuid = MachineUuid();
  return uuid;
}

std::string SystemInfor::address() {
  const std::string digits = xo::utils::get_peerid_or_mac(/*peer_id=*/false);
  return digits.find_first_not_of('0') == digits.npos ? "" : digits;
}

std::string SystemInfor::peerid() { return xo::utils::get_peerid_or_mac(/*peer_id=*/true); }

std::string SystemInfor::appVersion() { return kProductVersion; }

std::string SystemInfor::ipTransferToLong(const std::string& address) {
  if (std::ranges::count(address, '.') != 3) return "0";
  uint64_t number = 0;
  std::istringstream parts(address + '.');
  for (std::string part; std::getline(parts, part, '.');) {
    number = number * 256 + static_cast<uint64_t>(LeadingInteger(part));
  }
  return std::to_string(number);
}

std::string SystemInfor::randomID() {
  constexpr int kLargest = 100;
  const std::filesystem::path path = FolderPath(ProductFolder::kWorking) / "rid";
  const int64_t kept = LeadingInteger(ReadWholeFile(path).value_or(""));
  if (kept >= 1 && kept <= kLargest) return std::to_string(kept);

  std::random_device source;
  const std::string drawn = std::to_string(std::uniform_int_distribution(1, kLargest)(source));
  // One that cannot be kept is drawn anew the next time.
  std::ignore = WriteWholeFile(path, drawn);
  return drawn;
}

std::string SystemInfor::osType() { return ReleaseField("NAME=").value_or("Linux"); }

std::string SystemInfor::osVersion() { return ReleaseField("VERSION_ID=").value_or("0.0.0"); }
