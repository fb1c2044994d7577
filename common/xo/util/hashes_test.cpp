#include "common/xo/util/hashes.h"

#include <gtest/gtest.h>

#include "common/xo/util/des.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/md5.h"
#include "tests/support/temp_folder.h"

using namespace xo::utils;
using xo::crypt::MD5;

namespace {
const unsigned char* Bytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }
std::string Hex(const void* data, int n) {
  return to_hex_string(static_cast<const char*>(data), n);
}
}  // namespace

TEST(Hashes, Md5GivesThePublishedDigests) {
  unsigned char out[MD5::kDigestSize];
  MD5::digest(nullptr, 0, out);
  EXPECT_EQ(Hex(out, 16), "D41D8CD98F00B204E9800998ECF8427E");
  MD5::MD5_CTX context;
  MD5::update(&context, Bytes("forgotten"), 9);
  MD5::init(&context);
  MD5::update(&context, Bytes("a"), 1);
  MD5::update(&context, Bytes("bc"), 2);
  MD5::final(out, &context);
  EXPECT_EQ(Hex(out, 16), "900150983CD24FB0D6963F7D28E17F72");
  MD5::endecrypt_md5_encode(Bytes("what do ya want for nothing?"), 28, Bytes("Jefe"), 4, out);
  EXPECT_EQ(Hex(out, 16), "750C783E6AB0B503EAA86E310A5DB738");
}

TEST(Hashes, DesGivesThePublishedBlockWhateverTheParityBits) {
  for (const char* keyText : {"133457799BBCDFF1", "123556789ABDDEF0"}) {
    char key[8], block[8];
    from_hex_string(keyText, key, 8);
    from_hex_string("0123456789ABCDEF", block, 8);
    des_key_schedule schedule;
    des_ky(key, schedule);
    des_ec(block, block, schedule);
    EXPECT_EQ(Hex(block, 8), "85E813540F0AB405");
    des_dc(block, block, schedule);
    EXPECT_EQ(Hex(block, 8), "0123456789ABCDEF");
  }
}

TEST(Hashes, ChecksumsGiveTheirCheckValues) {
  EXPECT_EQ(crc32c_another("123456789", 9), 0xCBF43926);
  EXPECT_EQ(~crc32c_le(crc32c_le(~0u, "1234", 4), "56789", 5), 0xE3069283);
  EXPECT_EQ(xo::ELFHash("flapenguin.me"), 0x03987915u);
}

TEST(Hashes, VideoIdsAreFoundOnlyInTheServicesPages) {
  const support::TempHome home;
  const support::ScopedVariable service("MIRVO_SERVICE", "https://v.example.org");
  EXPECT_EQ(xo::video_id_to_id("XNDAwMDAwMDA0"), 100'000'001u);  // "400000004"
  EXPECT_EQ(xo::video_id_to_id("abc"), xo::ELFHash("abc"));
  EXPECT_EQ(xo::video_url_to_id("http://v.example.org/v_page/id_XNDAwMDAwMDA0.html"), 100'000'001u);
  EXPECT_EQ(xo::video_url_to_id("http://v.example.com/v_page/id_XNDAwMDAwMDA0.html"), 0u);
  EXPECT_EQ(xo::video_url_to_id("http://v.example.org/v_page/id_XNDAw"), 0u);
}
