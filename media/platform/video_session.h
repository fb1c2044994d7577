#pragma once

// The system's decompression session for H.264 and H.265, and for whatever codec follows them in
// one stream. Here libavcodec does the work and counts as the hardware.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "media/platform/pixel_buffer.h"

struct AVCodecContext;

enum VideoSessionStatus : int32_t {
  VIDEO_SESSION_OK = 0,
  VIDEO_SESSION_BAD_PARAMETER = -12902,
  VIDEO_SESSION_INVALID = -12903,  // make a new one
  VIDEO_SESSION_NO_MEMORY = -12904,
  VIDEO_SESSION_NO_DECODER = -12906,
  VIDEO_SESSION_BAD_DATA = -12909,
};

// A codec and its parameter sets, which come without start codes.
class VideoFormatDescription {
 public:
  using Set = std::span<const uint8_t>;

  // Nothing when a set is empty.
  static std::optional<VideoFormatDescription> CreateFromH264ParameterSets(Set sps, Set pps);
  static std::optional<VideoFormatDescription> CreateFromHEVCParameterSets(Set vps, Set sps,
                                                                           Set pps);
  // Of any codec. Its units are the stream's packets as they are.
  static VideoFormatDescription CreateFromStream(std::shared_ptr<const AVCodecContext> stream);

 private:
  friend class DecompressionSession;

  static std::optional<VideoFormatDescription> Create(int32_t codecId,
                                                      std::initializer_list<Set> sequence, Set pps);

  int32_t mCodecId = 0;
  // With start codes. A session takes a new PPS from the stream, but no new VPS or SPS.
  std::vector<uint8_t> mSequenceSets;
  std::vector<uint8_t> mPictureSet;
  std::shared_ptr<const AVCodecContext> mStream;  // in place of the sets
};

// The units of one picture, each behind its length in four bytes. The data is only lent.
struct AccessUnit {
  static constexpr size_t kLengthSize = 4;

  std::span<const uint8_t> data;
  int64_t pts;
  bool isShown = true;                      // else later pictures need it, and it does not come out
  std::span<const uint8_t> extradata = {};  // that a stream's packet brings along
};

// For one thread at a time. Pictures come as 'y420' in the order in which they are shown, so some
// are held back until later units, or drain(), bring them out.
class DecompressionSession {
 public:
  // Runs within the session's calls. With a status other than 0 there is no picture.
  using OutputCallback =
      std::function<void(int32_t status, std::shared_ptr<PixelBuffer> picture, int64_t pts)>;

  static int32_t Create(const VideoFormatDescription& format, int32_t threads,
                        OutputCallback output, std::unique_ptr<DecompressionSession>* session);
  ~DecompressionSession() { Invalidate(); }

  bool CanAcceptFormatDescription(const VideoFormatDescription& format) const;
  int32_t DecodeFrame(const AccessUnit& unit);
  // Pictures are delivered by the calls alone, whatever the threads do meanwhile.
  void WaitForAsynchronousFrames() const {}

  // Both end a run of pictures; the next unit should be a key frame. This one delivers those that
  // are held back.
  void drain();
  // This one discards them.
  void flush();
  // Drains. From then on DecodeFrame answers VIDEO_SESSION_INVALID.
  void Invalidate();

 private:
  static std::shared_ptr<AVCodecContext> MakeContext(const VideoFormatDescription& format);
  DecompressionSession(VideoFormatDescription format, OutputCallback output,
                       std::shared_ptr<AVCodecContext> codec);

  void Deliver(const AVFrame& frame);

  const VideoFormatDescription mFormat;
  const OutputCallback mOutput;
  std::shared_ptr<AVCodecContext> mCodec;  // null once the session is invalid
  PixelBufferFiller mFiller;
};
