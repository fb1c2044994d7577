/*
 * Computes CRC-32 and MD5 in init, update and final steps over a state that the caller holds, so
 * that data may come in pieces.
 */
#include "media/libnetcache/extcache/checksum.h"

#include <libdeflate.h>
#include <openssl/evp.h>

// The state is the inverted sum: with no data, final turns all ones into 0.
void mv_crc32_init(uint32_t& state) { state = ~uint32_t{0}; }

void mv_crc32_update(uint32_t& state, const void* data, size_t size) {
  // Given no buffer, the library would begin anew.
  if (size > 0) state = ~libdeflate_crc32(~state, data, size);
}

uint32_t mv_crc32_final(uint32_t state) { return ~state; }

void mv_md5_init(mv_md5_t& state) {
  state.reset(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  EVP_DigestInit_ex(state.get(), EVP_md5(), nullptr);
}

void mv_md5_update(mv_md5_t& state, const void* data, size_t size) {
  EVP_DigestUpdate(state.get(), data, size);
}

// Ends the state: mv_md5_init must come before more updates.
std::array<uint8_t, 16> mv_md5_final(mv_md5_t& state) {
  std::array<uint8_t, 16> digest{};
  EVP_DigestFinal_ex(state.get(), digest.data(), nullptr);
  return digest;
}
