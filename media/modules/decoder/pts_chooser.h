#pragma once

#include <cstdint>
#include <vector>

// A picture has two time stamps: that of the packet that was fed last (the source's), and the one
// that the decoder hands back with it. Which series is in order depends on the container, so the
// first pictures of a stream decide. For one thread.
class PtsChooser {
 public:
  enum Mode : int32_t { MODE_UNDECIDED, MODE_SOURCE, MODE_FFMPEG };

  // Notes the stamps of one more picture, each in its own unit, until the mode is locked.
  Mode CheckPTSMode(int64_t sourcePts, int64_t decoderPts);
  // Whether the picture that was just noted is to carry the decoder's stamp.
  bool TrustsDecoder(int64_t decoderPts) const;
  void Reset() { *this = {}; }

 private:
  Mode mMode = MODE_UNDECIDED;
  std::vector<int64_t> mSourceHistory;
  std::vector<int64_t> mDecoderHistory;
};
