/*
 * Makes and frees the content that pipes carry, and gives access to it. Blocks, packets and frames
 * sit behind shared pointers, and a CGBuffer holds one of them in a variant. SetContent derives
 * the data type from the alternative, and PureData is the one source for both byte getters. The
 * buffer type is a gate: unless it is ETYPE_BUFFER_DATA, there are no bytes to get and
 * ReleaseContent does nothing.
 */
#include "media/rezav/base/records.h"

extern "C" {
#include <libavcodec/packet.h>
#include <libavutil/frame.h>
}

#include <algorithm>

#include "common/osal/zud_log.h"

namespace {
constexpr size_t kPadding = 128;
}  // namespace

void MemoryBlock::SetData(const uint8_t* source, size_t size) {
  mSize = source ? size : 0;
  // Zeroes everything first, the padding included: 3 bytes make 131, while size() stays 3. The
  // source must not lie in this block, as it would be overwritten before the copy.
  mPadded.assign(mSize + kPadding, 0);
  std::copy_n(source, mSize, mPadded.begin());
}

sp<AVPacket> NewPacket() {
  return {av_packet_alloc(), [](AVPacket* packet) { av_packet_free(&packet); }};
}

sp<AVFrame> NewFrame() { return NewHardwareFrame(nullptr); }

sp<AVFrame> NewHardwareFrame(sp<void> picture) {
  AVFrame* frame = av_frame_alloc();
  frame->opaque = picture.get();
  // The deleter owns the picture, because opaque is a bare pointer that keeps nothing alive.
  return {frame, [picture = std::move(picture)](AVFrame* last) { av_frame_free(&last); }};
}

void CGBuffer::Reset() {
  mBufferType = ETYPE_BUFFER_NONE;
  mContent = {};
  flags = 0;
  identity = -1;
}

void CGBuffer::SetContent(Content content) {
  // Indexed by the alternative's place in Content, so both orders must change together. A
  // MemoryBlock is at 3; an empty content counts as a packet, and a subtitle as a frame.
  static constexpr BufferDataType kTypes[] = {
      ETYPE_BUFFER_DATA_FFMPEGPKT, ETYPE_BUFFER_DATA_FFMPEGPKT, ETYPE_BUFFER_DATA_FFMPEGFRM,
      ETYPE_BUFFER_DATA_MEMORY, ETYPE_BUFFER_DATA_FFMPEGFRM};
  mDataType = kTypes[content.index()];
  mContent = std::move(content);
}

void CGBuffer::SetMemoryContent(const uint8_t* data, size_t size) {
  SetContent(std::make_shared<MemoryBlock>(data, size));
}

int32_t CGBuffer::ReleaseContent() {
  if (mBufferType != ETYPE_BUFFER_DATA) return ME_OK;
  // The buffer type stays ETYPE_BUFFER_DATA after a release, so a second release of the same
  // record meets this assertion.
  ZudAssert(Address() != nullptr, "0");
  mContent = {};
  return ME_OK;
}

CGBuffer::Bytes CGBuffer::PureData() const {
  if (mBufferType != ETYPE_BUFFER_DATA) return {};
  if (const auto* packet = GetContent<AVPacket>())
    return {packet->data, static_cast<size_t>(packet->size)};
  if (auto* block = GetContent<MemoryBlock>()) return {block->data(), block->size()};
  ZudAssert(mDataType != ETYPE_BUFFER_DATA_FFMPEGPKT && mDataType != ETYPE_BUFFER_DATA_MEMORY, "0");
  return {};
}

int32_t CGBuffer::PureDataSize() const { return static_cast<int32_t>(PureData().size); }
uint8_t* CGBuffer::PureDataPtr() const { return PureData().data; }

const void* CGBuffer::Address() const {
  struct {
    const void* operator()(std::monostate) const { return nullptr; }
    // Each shared pointer converts to sp<void>, so this one overload serves all the alternatives
    // but the empty one.
    const void* operator()(const sp<void>& content) const { return content.get(); }
  } address;
  return std::visit(address, mContent);
}

void CGBuffer::Dump(const char* caller) const {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "----%s Buffer Dump(Identify:%d):", caller, identify);
  ZudLogPrint(LOG_VERBOSE, kNoTag,
              " Count(%d), owner(%s), bufferType(%d), mediaType(%d), dataType(%d), "
              "dataPtr(%ld)----\n",
              count, mpSource ? mpSource->GetObjectName() : "", mBufferType, mMediaType, mDataType,
              reinterpret_cast<long>(Address()));
}

void VideoCodecInfo::Dump() const {
  ZudLogPrint(LOG_INFO, kNoTag, "VideoCodecInfo Dump: w:h, %d:%d, codecType:%d, extraSize:%d\n",
              width, height, codecType, extraSize);
}
