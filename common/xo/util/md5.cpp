#include "common/xo/util/md5.h"

#define CRYPTOPP_ENABLE_NAMESPACE_WEAK 1
#include <cryptopp/hmac.h>
#include <cryptopp/md5.h>

#include <algorithm>

namespace xo::crypt {

using Hash = CryptoPP::Weak::MD5;

struct MD5::MD5_CTX::State : Hash {};

MD5::MD5_CTX::MD5_CTX() : mState(std::make_unique<State>()) {}
MD5::MD5_CTX::~MD5_CTX() = default;

void MD5::init(MD5_CTX* ctx) { ctx->mState->Restart(); }

void MD5::update(MD5_CTX* ctx, const unsigned char* data, unsigned len) {
  ctx->mState->Update(data, len);
}

void MD5::final(unsigned char* out, MD5_CTX* ctx) { ctx->mState->Final(out); }

bool MD5::digest(const unsigned char* data, int len, unsigned char* out) {
  Hash().CalculateDigest(out, data, std::max(len, 0));
  return true;
}

int MD5::endecrypt_md5_encode(const unsigned char* text, int text_len, const unsigned char* key,
                              int key_len, unsigned char* out) {
  CryptoPP::HMAC<Hash>(key, std::max(key_len, 0)).CalculateDigest(out, text, std::max(text_len, 0));
  return kDigestSize;
}

}  // namespace xo::crypt
