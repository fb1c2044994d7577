#pragma once

#include <array>

#include "media/streams/input/protocols.h"

struct AVAES;

namespace streams::hls {

// The bytes of a segment that is encrypted with AES-128. FFmpeg's own protocol for this takes a
// transfer that breaks off for the segment's end.
class DecryptingInput : public URLContext {
 public:
  using Block = std::array<uint8_t, 16>;

  // `size` is that of the encrypted segment; below 0 it lasts until the source ends.
  DecryptingInput(std::unique_ptr<URLContext> source, int64_t size, const Block& key,
                  const Block& iv);

  int Read(std::span<uint8_t> buffer) override;

 private:
  struct Free {
    void operator()(AVAES* cipher) const;
  };

  int ReadSource(std::span<uint8_t> buffer);
  void Decrypt(bool isLast);

  const std::unique_ptr<URLContext> mSource;
  int64_t mLeft;  // of its size
  const std::unique_ptr<AVAES, Free> mCipher;
  Block mIv;
  std::vector<uint8_t> mEncrypted;
  std::vector<uint8_t> mPlain;
  bool mEnded = false;
};

}  // namespace streams::hls
