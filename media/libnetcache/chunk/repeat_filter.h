#pragma once

#include <cstdint>
#include <span>

// Joins the tries of an HTTP transfer, each of which starts at the first byte, to one body. A live
// playlist may change between two tries, so what comes again is compared. One thread at a time.
class RepeatFilter {
 public:
  void beginTry() { mSeen = {}; }
  // What no earlier try has brought; nothing once the body has changed.
  std::span<const uint8_t> take(std::span<const uint8_t> bytes);

  // This try differs from what was passed on.
  bool hasChanged() const { return mSeen.size == mPassed.size && mSeen.hash != mPassed.hash; }
  // This try has brought all that was passed on.
  bool hasCaughtUp() const { return mSeen == mPassed; }

 private:
  // FNV-1a of a body's first bytes.
  struct Digest {
    size_t size = 0;
    uint64_t hash = 0xcbf29ce484222325;

    void add(std::span<const uint8_t> bytes);
    bool operator==(const Digest&) const = default;
  };

  Digest mPassed;
  Digest mSeen;  // of this try; never longer than mPassed
};
