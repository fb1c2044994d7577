#pragma once

#include <memory>

namespace xo::crypt {

/// The digest of RFC 1321, as the services' signatures need it. All outputs are 16 bytes.
class MD5 {
 public:
  static constexpr int kDigestSize = 16;

  /// One digest in the making. Belongs to one thread at a time.
  class MD5_CTX {
   public:
    MD5_CTX();
    ~MD5_CTX();

   private:
    friend MD5;
    struct State;
    std::unique_ptr<State> mState;
  };

  static void init(MD5_CTX* ctx);
  static void update(MD5_CTX* ctx, const unsigned char* data, unsigned len);
  /// Leaves the context as after init.
  static void final(unsigned char* out, MD5_CTX* ctx);

  /// Returns true.
  static bool digest(const unsigned char* data, int len, unsigned char* out);
  /// HMAC-MD5. Returns 16.
  static int endecrypt_md5_encode(const unsigned char* text, int text_len, const unsigned char* key,
                                  int key_len, unsigned char* out);
};

}  // namespace xo::crypt
