/*
 * Derives the names under which content is stored from its URL: from a path marker, a query
 * parameter, a hash or, without a URL, from random numbers. The first two can fail and then leave
 * `id` alone, so a caller can try one after the other and end with the hash.
 */
#include "media/libnetcache/url/file_id.h"

#include <atomic>
#include <cstdint>
#include <cstring>
#include <random>

#include "common/osal/file_name.h"
#include "media/libnetcache/tools/mv_string.h"
#include "media/libnetcache/url/mv_url.h"

namespace {
constexpr size_t npos = std::string_view::npos;
constexpr size_t kMaxFileId = 255;

// The gate for ids taken from a URL: `id` is written only when the text can serve as a file name.
bool Accept(std::string_view found, std::string* id) {
  if (!IsFileName(found)) return false;
  *id = found;
  return true;
}

// With seed 0. Words go into the two halves in turn.
uint64_t MurmurHash64B(std::string_view bytes) {
  constexpr uint32_t m = 0x5bd1e995;
  uint32_t halves[] = {static_cast<uint32_t>(bytes.size()), 0};
  for (size_t i = 0; bytes.size() >= 4; ++i, bytes.remove_prefix(4)) {
    uint32_t word;
    memcpy(&word, bytes.data(), sizeof(word));
    word *= m;
    // Even words go into the first half and odd ones into the second. The products wrap at 32
    // bits, as the hash requires.
    halves[i % 2] = halves[i % 2] * m ^ (word ^ word >> 24) * m;
  }
  auto [h1, h2] = halves;
  if (!bytes.empty()) {
    uint32_t tail = 0;
    // One to three bytes are left here; the zeroed word supplies the others. Like the words above,
    // it is read in the machine's byte order, on which the id therefore depends.
    memcpy(&tail, bytes.data(), bytes.size());
    h2 = (h2 ^ tail) * m;
  }
  h1 = (h1 ^ h2 >> 18) * m;
  h2 = (h2 ^ h1 >> 22) * m;
  h1 = (h1 ^ h2 >> 17) * m;
  h2 = (h2 ^ h1 >> 19) * m;
  return uint64_t{h1} << 32 | h2;
}

std::string_view VidOf(std::string_view url) {
  constexpr std::string_view kMarker = "vid=";
  // A video id ends in "==", which the stored names lack.
  constexpr size_t kPadding = 2;
  const size_t marker = url.find(kMarker);
  if (marker == npos) return kNoVid;
  const std::string_view rest = url.substr(marker + kMarker.size());
  const size_t length = rest.find('&');
  // "vid=abcd==&x=1" gives "abcd": six characters stand before the '&', and two are dropped.
  return length == npos || length < kPadding ? rest : rest.substr(0, length - kPadding);
}
}  // namespace

bool mv_file_id_from_path(std::string_view url, std::string* id) {
  constexpr std::string_view kMarker = "/fileid/";
  // Only the search ignores case. The id is cut from the original URL at the same position and
  // keeps its case.
  const size_t marker = mv_string_to_lower(url).find(kMarker);
  if (marker == npos) return false;
  // At most 255 characters are looked at, so a longer id is cut there before it is checked.
  const std::string_view rest = url.substr(marker + kMarker.size(), kMaxFileId);
  return Accept(rest.substr(0, rest.find_first_of("/?")), id);
}

bool mv_file_id_from_query(std::string_view url, std::string* id) {
  std::string text(url), value;
  return mv_url_find_param(text, "mvfile_id", &value, false) > 0 && Accept(value, id);
}

std::string mv_file_id_from_hash(std::string_view url) {
  return std::to_string(MurmurHash64B(url));
}

std::string mv_make_fallback_file_id() {
  static std::atomic<uint32_t> counter{0};
  std::random_device random;
  const auto draw = [&random] { return std::to_string(random() >> 1); };
  // The atomic counter keeps ids of one process apart even if both draws repeat; the draws do so
  // between processes.
  return draw() + '-' + draw() + '-' + std::to_string(++counter);
}

std::string mv_vid_key(std::string_view url) {
  constexpr std::string_view kStreamType = "&streamtypecode=";
  std::string key(VidOf(url));
  // Without the stream type the key is the bare id, with no dash.
  if (url.find(kStreamType) != npos) key.append("-").append(mv_url_value_after(url, kStreamType));
  return key;
}
