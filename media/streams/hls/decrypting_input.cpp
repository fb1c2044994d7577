/*
 * Decrypts a segment in AES-128 CBC while it is being read. Read collects encrypted bytes from
 * ReadSource, lets Decrypt turn whole blocks into plain ones, and hands those out before it
 * fetches more. mIv carries the chaining from one call to the next, so blocks must pass through
 * once and in order.
 */
#include "media/streams/hls/decrypting_input.h"

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/mem.h>
}

#include <algorithm>

namespace streams::hls {
namespace {
constexpr size_t kBlock = std::tuple_size_v<DecryptingInput::Block>;
constexpr size_t kReadSize = 32 << 10;
}  // namespace

void DecryptingInput::Free::operator()(AVAES* cipher) const { av_free(cipher); }

DecryptingInput::DecryptingInput(std::unique_ptr<URLContext> source, int64_t size, const Block& key,
                                 const Block& iv)
    : URLContext(*source),
      mSource(std::move(source)),
      mLeft(size),
      mCipher(av_aes_alloc()),
      mIv(iv) {
  streamed = true;
  if (mCipher) av_aes_init(mCipher.get(), key.data(), 8 * kBlock, 1);
}

int DecryptingInput::Read(std::span<uint8_t> buffer) {
  if (!mCipher) return AVERROR(ENOMEM);
  while (mPlain.empty()) {
    if (mEnded) return AVERROR_EOF;
    const size_t held = mEncrypted.size();
    mEncrypted.resize(held + kReadSize);
    const int count = ReadSource(std::span(mEncrypted).subspan(held));
    // Shrinks the buffer to what really arrived. After an error the bytes held from before remain,
    // so a later Read can go on from them.
    mEncrypted.resize(held + std::max(count, 0));
    mEnded = count == 0 || count == AVERROR_EOF;
    if (count < 0 && !mEnded) return count;
    Decrypt(mEnded);
  }
  const size_t count = std::min(buffer.size(), mPlain.size());
  std::copy_n(mPlain.begin(), count, buffer.begin());
  mPlain.erase(mPlain.begin(), mPlain.begin() + count);
  return static_cast<int>(count);
}

// Not beyond the segment: FFmpeg's HTTP takes the end of a range for a transfer that broke off.
int DecryptingInput::ReadSource(std::span<uint8_t> buffer) {
  if (mLeft == 0) return AVERROR_EOF;
  if (mLeft > 0) buffer = buffer.first(std::min<size_t>(buffer.size(), mLeft));
  const int count = mSource->Read(buffer);
  if (count > 0 && mLeft > 0) mLeft -= count;
  return count;
}

// The last block tells how many of its bytes only fill it up.
void DecryptingInput::Decrypt(bool isLast) {
  size_t blocks = mEncrypted.size() / kBlock;
  // The last block has padding to strip, so it waits until the end is known. Of 32 bytes only one
  // block is decrypted now. Of 40 bytes two are, since the 8 left over show that another block
  // follows.
  if (!isLast && blocks > 0 && mEncrypted.size() % kBlock == 0) --blocks;
  mPlain.resize(blocks * kBlock);
  av_aes_crypt(mCipher.get(), mPlain.data(), mEncrypted.data(), static_cast<int>(blocks),
               mIv.data(), 1);
  mEncrypted.erase(mEncrypted.begin(), mEncrypted.begin() + mPlain.size());
  if (isLast && !mPlain.empty() && mPlain.back() <= kBlock)
    mPlain.resize(mPlain.size() - mPlain.back());
}

}  // namespace streams::hls
