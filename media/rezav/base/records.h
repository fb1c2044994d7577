#pragma once

#include <any>
#include <cstdint>
#include <deque>
#include <memory>
#include <variant>
#include <vector>

#include "common/foundation/a_message.h"
#include "common/foundation/zud_heap.h"
#include "common/osal/zud_types.h"
#include "media/rezav/base/codes.h"
#include "media/rezav/base/object.h"

struct AVCodecContext;
struct AVFrame;
struct AVPacket;
struct AVSubtitle;

// A command: down, to the thread of an active object.
struct SCmd {
  explicit SCmd(int32_t commandCode = 0) : code(commandCode) {}

  void SetNeedReply() { flags |= kNeedReply; }
  void ClearNeedReply() { flags &= ~kNeedReply; }
  bool NeedReply() const { return (flags & kNeedReply) != 0; }

  // The pointer arguments. Null when they are missing or of another type.
  template <class T>
  T* First() const {
    return Argument<T>(first);
  }
  template <class T>
  T* Second() const {
    return Argument<T>(second);
  }

  MediaType mediaType = MEDIA_NONE;
  int32_t flags = 0;
  bool merge = false;  // the latest of several waiting ones is enough
  int32_t code;
  std::any first{};
  std::any second{};
  AMessage param{};

 private:
  static constexpr int32_t kNeedReply = 1;

  template <class T>
  static T* Argument(const std::any& argument) {
    T* const* held = std::any_cast<T*>(&argument);
    return held ? *held : nullptr;
  }
};

// A command as it travels through filter pipes.
struct SFilterCmd : SCmd {
  explicit SFilterCmd(SCmd cmd = SCmd(), int32_t extraValue = 0)
      : SCmd(std::move(cmd)), value(extraValue) {}

  int32_t value;
};

// A message: up, from modules to the engine and the application.
struct SMsg {
  explicit SMsg(int32_t messageCode = 0) : code(messageCode) {}

  void Reset() { *this = SMsg(); }
  void SetSync() { flags |= kSync; }
  void ClearSync() { flags &= ~kSync; }
  bool IsSync() const { return (flags & kSync) != 0; }

  int32_t flags = 0;
  int32_t code;
  int32_t identity = -1;        // the engine's session; -1 until it is stamped
  IObject* p_extra = nullptr;   // the filter that passed it on
  IObject* cp_extra = nullptr;  // the module that it concerns
  IObject* sender = nullptr;    // the module that sent it; it may be gone, so only compare it
  AMessage param{};

 private:
  static constexpr int32_t kSync = 1;
};

// Takes reports to the player interface, on any thread. The engine's configuration holds a pointer
// to one as "app msg report proc", and its context, a void*, as "app msg report context".
using AppMsgProc = void(void* context, SMsg& message);

enum BufferType : int32_t {
  ETYPE_BUFFER_NONE,
  ETYPE_BUFFER_DATA,
  ETYPE_BUFFER_EOS,
  ETYPE_BUFFER_HANDLE
};

enum BufferDataType : int32_t {
  ETYPE_BUFFER_DATA_FFMPEGPKT = 0,
  ETYPE_BUFFER_DATA_FFMPEGFRM = 1,
  ETYPE_BUFFER_DATA_MEMORY = 2,
  ETYPE_BUFFER_DATA_HARDWARE = 5,  // a frame whose opaque names a picture of the hardware
};

enum BufferFlag : int32_t {
  EFLAG_KEY_FRAME = 0x1,
  EFLAG_REQUEST_ADAPT = 0x2,
  EFLAG_PASS_ADAPT = 0x4,
  EFLAG_SUBTITLE_HEADER = 0x8,
  EFLAG_PLAYLIST_DISCONTINUITY = 0x10,
  EFLAG_NEW_PARAMETERS = 0x20,  // the extra may hold them, as an sp<AVCodecContext>
  EFLAG_SLICE_BEGIN = 0x40,
  EFLAG_SLICE_END = 0x80,
  EFLAG_SLICE_TYPE = 0x400,
};

// Bytes with the zeros behind them that FFmpeg's readers need.
class MemoryBlock {
 public:
  MemoryBlock(const uint8_t* source, size_t size) { SetData(source, size); }
  // Copies the bytes in place of the present ones. Without a source there are none.
  void SetData(const uint8_t* source, size_t size);
  uint8_t* data() { return mPadded.data(); }
  size_t size() const { return mSize; }

  int64_t mark = -1;  // for whoever fills the block; -1 for none

 private:
  size_t mSize = 0;
  std::vector<uint8_t> mPadded;
};

sp<AVPacket> NewPacket();
sp<AVFrame> NewFrame();
// A frame that keeps `picture` and names it as its opaque.
sp<AVFrame> NewHardwareFrame(sp<void> picture);

// A record of a pipe. Copies share the content; it goes with the last of them, on any thread.
class CGBuffer {
 public:
  using Content =
      std::variant<std::monostate, sp<AVPacket>, sp<AVFrame>, sp<MemoryBlock>, sp<AVSubtitle>>;

  // Makes it an empty record. Copies keep the content.
  void Reset();

  void SetBufferType(BufferType type) { mBufferType = type; }
  BufferType GetBufferType() const { return mBufferType; }
  void SetMediaType(MediaType type) { mMediaType = type; }
  MediaType GetMediaType() const { return mMediaType; }
  void SetSource(IObject* source) { mpSource = source; }
  IObject* GetSource() const { return mpSource; }
  void SetMarker(bool marker) { mbMarker = marker; }
  bool GetMarker() const { return mbMarker; }
  void SetExtra(std::any extra) { mExtra = std::move(extra); }
  const std::any& GetExtra() const { return mExtra; }

  // Sets the data type too. Only hardware frames need SetDataType after it.
  void SetContent(Content content);
  void SetMemoryContent(const uint8_t* data, size_t size);
  void SetDataType(BufferDataType type) { mDataType = type; }
  BufferDataType GetDataType() const { return mDataType; }
  // The content as the given type, else null.
  template <class T>
  T* GetContent() const {
    const auto* held = std::get_if<sp<T>>(&mContent);
    return held ? held->get() : nullptr;
  }
  bool HasContent() const { return Address() != nullptr; }
  // Lets go of the content of a data buffer; other buffers have none.
  int32_t ReleaseContent();

  // The bytes of a packet or memory block; nothing for anything else.
  int32_t PureDataSize() const;
  uint8_t* PureDataPtr() const;

  void Dump(const char* caller) const;

  int32_t identify = 0;
  int32_t count = 0;  // number within its track
  int32_t flags = 0;
  int64_t pts = 0;
  int32_t parameter = 0;  // playlist index; the end code of an end of stream
  int32_t sliceIndex = -1;
  int32_t identity = -1;  // the gear it was loaded in

 private:
  struct Bytes {
    uint8_t* data = nullptr;
    size_t size = 0;
  };
  Bytes PureData() const;
  const void* Address() const;

  bool mbMarker = false;  // the sound was already processed
  BufferType mBufferType = ETYPE_BUFFER_NONE;
  MediaType mMediaType = MEDIA_NONE;
  BufferDataType mDataType = ETYPE_BUFFER_DATA_FFMPEGPKT;
  Content mContent;
  IObject* mpSource = nullptr;
  std::any mExtra;
};

// Codec descriptions. Extradata belongs to the heap of the inventory or of the engine configuration
// that it was allocated from.
struct VideoCodecInfo {
  void Dump() const;

  int32_t width = 0;
  int32_t height = 0;
  int32_t codecType = -1;  // the framework's number
  int32_t codecId = 0;     // FFmpeg's
  uint8_t* extradata = nullptr;
  int32_t extraSize = 0;  // negative: there are no parameter sets
  bool annexB = false;
  ZudRational frameRate{};
  ZudRational timeBase{};
  ZudRational sampleAspectRatio{};
  int32_t rotation = 0;  // see FrameDescriptor
  int32_t profile = 0;
  int32_t level = 0;
  int32_t colorPrimaries = 0;
  int32_t colorTransfer = 0;
  int32_t colorSpace = 0;
  int32_t colorRange = 0;
  bool positionByTime = false;  // its time stamps may drift from the time that has passed
  // The sourcer's, if it has one. Some codecs need its tag, bit depth or pixel format.
  AVCodecContext* streamContext = nullptr;
};

// The picture size that a video decoder puts out.
struct CodecInfoExt {
  bool resize = false;
  bool scaledOutput = false;
  int32_t scaledWidth = 0;
  int32_t scaledHeight = 0;
  int32_t outputWidth = 0;
  int32_t outputHeight = 0;
};

// How a video decoder works.
struct CodecInfoTail {
  AVCodecContext* context = nullptr;
  int32_t mode = 0;
  int32_t omx_pixfmt = -1;
};

struct AudioCodecInfo {
  int32_t codecType = -1;
  int32_t codecId = 0;
  uint32_t codecTag = 0;
  int32_t channels = 0;
  int32_t sampleRate = 0;
  int32_t sampleFormat = 0;
  int32_t bitRate = 0;
  int32_t bitsPerCodedSample = 0;
  int32_t blockAlign = 0;
  int32_t profile = 0;
  uint8_t* extradata = nullptr;
  int32_t extraSize = 0;
  bool valid = true;
  AVCodecContext* streamContext = nullptr;
  // Set by the decoder.
  AVCodecContext* context = nullptr;
  int32_t outputSampleFormat = 0;
  bool outputReady = false;
};

struct SubtitleCodecInfo {
  int32_t stream = -1;
  int32_t codecType = -1;
  int32_t codecId = 0;
  uint32_t codecTag = 0;
  uint8_t* extradata = nullptr;
  int32_t extraSize = 0;
  AVCodecContext* streamContext = nullptr;
};

struct AudioTrackInfo {
  int32_t stream = -1;
  AudioCodecInfo codec{};
};

struct VideoTrackInfo {
  int32_t stream = -1;
  VideoCodecInfo codec{};
  CodecInfoExt ext{};
  CodecInfoTail dec_process{};
};

// The tracks of a source. Decoders point to them, so that more may be added but none may move.
struct SMediaInfo {
  // For the extradata of its tracks; null when too much was asked for.
  uint8_t* AllocExtra(size_t size) { return HeapNew(heap, size); }

  std::unique_ptr<ZudHeap> heap = std::make_unique<ZudHeap>();
  std::deque<AudioTrackInfo> audio{};
  std::deque<VideoTrackInfo> video{};
  std::deque<SubtitleCodecInfo> subtitle{};
  std::vector<std::string> subtitleFonts{};  // font files that come with the subtitles
};
