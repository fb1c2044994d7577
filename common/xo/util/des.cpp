#include "common/xo/util/des.h"

#include <cryptopp/des.h>

using CryptoPP::byte;

struct des_key_schedule::RoundKeys {
  explicit RoundKeys(const byte* key) : forward(key), backward(key) {}

  CryptoPP::DES::Encryption forward;
  CryptoPP::DES::Decryption backward;
};

void des_ky(const void* key, des_key_schedule& schedule) {
  schedule.keys = std::make_shared<des_key_schedule::RoundKeys>(static_cast<const byte*>(key));
}

void des_ec(const void* in, void* out, const des_key_schedule& schedule) {
  schedule.keys->forward.ProcessBlock(static_cast<const byte*>(in), static_cast<byte*>(out));
}

void des_dc(const void* in, void* out, const des_key_schedule& schedule) {
  schedule.keys->backward.ProcessBlock(static_cast<const byte*>(in), static_cast<byte*>(out));
}
