#include "daemon/source/playlist_codecs.h"

#include <algorithm>
#include <string>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/des.h"
#include "common/xo/util/text.h"
#include "daemon/source/source_mx_resource_base.h"

namespace mxget {
namespace {

constexpr int kBlockSize = 8;

// Returns how many bytes the last block lacked.
int each_block(const char* input, int length, char* output, const char* key, char filler,
               decltype(des_ec)& cipher) {
  if (!input || !output || !key || length <= 0) return -1;
  des_key_schedule schedule;
  des_ky(key, schedule);
  const int missing = (kBlockSize - length % kBlockSize) % kBlockSize;
  const std::string blocks = std::string(input, length).append(missing, filler);
  for (size_t at = 0; at < blocks.size(); at += kBlockSize) {
    cipher(blocks.data() + at, output + at, schedule);
  }
  return missing;
}

char* copy_key(const ServiceKey& setting, char* out) {
  std::string key = ValueOf(setting);
  key.resize(kBlockSize);
  std::copy_n(key.c_str(), kBlockSize + 1, out);
  return out;
}

uint32_t step_constant(const ServiceKey& setting) {
  return static_cast<uint32_t>(LeadingInt32(ValueOf(setting)));
}

}  // namespace

int des_encrypt(const char* input, int length, char* output, const char* key) {
  const int missing = each_block(input, length, output, key, '\0', des_ec);
  return missing < 0 ? -1 : length + missing;
}

int des_decrypt(const char* input, int length, char* output, const char* key) {
  return each_block(input, length, output, key, ' ', des_dc);
}

char* mvpn_key(int type, int selector, char* out) {
  using namespace service_keys;
  if (!out) return nullptr;
  if (type == 16) return copy_key(kPlaylistKeys16[selector == 0], out);
  if (type != 11 && type != 13) return nullptr;
  if (selector != 0 && selector != 1) return out;
  return copy_key((type == 11 ? kPlaylistKeys11 : kPlaylistKeys13)[selector == 0], out);
}

std::string source_mx_resource_base::get_cg_str(int seed) {
  constexpr uint32_t kModulus = 65536;
  const uint32_t multiplier = step_constant(service_keys::kFileIdMultiplier);
  const uint32_t addend = step_constant(service_keys::kFileIdAddend);
  std::string pool = ValueOf(service_keys::kFileIdAlphabet);
  std::string shuffled;
  for (auto step = static_cast<uint32_t>(seed) % kModulus; !pool.empty();) {
    step = (step * multiplier + addend) % kModulus;
    const size_t index = pool.size() * step / kModulus;
    shuffled += pool[index];
    pool.erase(index, 1);
  }
  return shuffled;
}

std::string source_mx_resource_base::decrypt_fileid(const std::string& alphabet,
                                                    const std::string& encoded) {
  const size_t lastMark = encoded.rfind('*');
  if (lastMark == encoded.npos) return encoded;
  std::vector<std::string> indices;
  xo::utils::split(encoded.substr(0, lastMark), indices, "*");
  std::string fileId;
  for (const std::string& text : indices) {
    const int index = LeadingInt32(text);
    if (index >= 0 && index < std::ssize(alphabet)) fileId += alphabet[index];
  }
  return fileId;
}

}  // namespace mxget
