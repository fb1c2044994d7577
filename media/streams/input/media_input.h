#pragma once

// The one way in: every input is opened, read, sought and freed through here, so that sources of
// our own can stand beside FFmpeg's. One thread at a time uses a context. Results are FFmpeg's: 0
// or more, or a negative error.

#include <cstdint>
#include <memory>

struct AVDictionary;
struct AVFormatContext;
struct AVInputFormat;
struct AVPacket;

namespace streams {
class ByteStream;
class InputDriver;
}  // namespace streams

// In AVFormatContext::flags, above FFmpeg's own.
enum : int {
  AVFMT_FLAG_MIRVO_RTMPE = 0x400000,          // a slice playlist holds RTMPE slices
  AVFMT_FLAG_PROBE_RAISE_LIMITS = 0x800000,   // probe on while a stream lacks its parameters
  AVFMT_FLAG_STREAM_INFO_COPIED = 0x1000000,  // the streams are described already
  AVFMT_FLAG_PROBE_NO_LIMIT = 0x2000000,      // with RAISE_LIMITS: however long that takes
  AVFMT_FLAG_INSERT_EXTRADATA = 0x4000000,    // parameter sets lead each slice's first key frame
};

enum ContainerHint : int32_t {
  CONTAINER_HINT_NONE = 0,
  CONTAINER_HINT_MP4 = 1,
  CONTAINER_HINT_HLS = 3
};

// What the opener of an input and our demuxers tell each other. Each context has one as its opaque.
struct HlxFFmpegData {
  HlxFFmpegData();
  ~HlxFFmpegData();

  // From the opener.
  int32_t enableNetCache = 0;  // segments come through the network cache
  int32_t playerId = 0;
  int32_t dataSourceId = 0;
  int32_t containerHint = CONTAINER_HINT_NONE;
  int32_t seekMode = 0;
  int32_t hlsBufferTime = 0;
  int32_t hlsReloadPeriod = 0;  // seconds
  int32_t hlsForceUpdateTime = 0;
  int32_t hlsStartIndexControl = 0;
  int32_t subtitleInput = 0;
  bool isSlice = false;              // the opener is a slice playlist
  bool refusesFurtherFiles = false;  // the opener has set an io_open that is to stay
  bool isAlone = false;              // it is no playlist, and names no other file

  // From the demuxers.
  int32_t lastOpenResult = 0;    // of a segment
  int32_t network_io_error = 0;  // of the last read or seek in a segment
  int32_t currentSliceIndex = 0;
  const AVInputFormat* wrapperFormat = nullptr;
  const AVInputFormat* innerFormat = nullptr;
  int64_t wrapperHeaderLength = 0;
  bool beginsBeforeWrap = false;  // the time stamps are counted on behind their 33 bits

  // How long the stages of opening took, in milliseconds.
  int64_t ffmpegOpenTime = 0;  // all of ZudFormatOpenInput
  int64_t avioOpenTime = 0;
  int64_t probeTime = 0;
  int64_t readHeaderTime = 0;
  int64_t findStreamInfoTime = 0;

  // What the context stands on. Whoever puts bytes here before opening has those opened.
  std::unique_ptr<streams::ByteStream> bytes;
  std::unique_ptr<streams::InputDriver> driver;  // null under a demuxer of FFmpeg's
};

// Null when memory is short.
AVFormatContext* ZudFormatContextAlloc();
// Null for a context that ZudFormatContextAlloc did not make.
HlxFFmpegData* ZudFormatContextGetExtra(const AVFormatContext* context);
// Closes the input, if it is open. Takes null.
void ZudFormatContextFree(AVFormatContext* context);

struct FormatContextDeleter {
  void operator()(AVFormatContext* context) const { ZudFormatContextFree(context); }
};
using FormatContextPtr = std::unique_ptr<AVFormatContext, FormatContextDeleter>;

// Makes a context when the slot holds none. A failure frees the context and clears the slot; when
// the stage that failed is known, its code is stored in `phaseErrorCode`. Format and options may be
// null.
int ZudFormatOpenInput(AVFormatContext** context, const char* url, const AVInputFormat* format,
                       AVDictionary** options, int32_t* phaseErrorCode);
int ZudFormatFindStreamInfo(AVFormatContext* context, AVDictionary** options = nullptr);
// Where a transport stream goes on with other tracks, as at an advertisement, they come as the
// first ones.
int ZudReadFrame(AVFormatContext* context, AVPacket* packet);
// The arguments are those of av_seek_frame.
int ZudSeekFrame(AVFormatContext* context, int stream, int64_t timestamp, int flags);
