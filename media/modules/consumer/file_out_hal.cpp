/*
 * Writes decoded pictures or sound to a file in place of a device. OpenDevice opens the file named
 * for the media type, and until that succeeds OutputBuffer refuses everything. Frames are then
 * written by type, pictures with the size given at opening, while buffers without a frame go out
 * as plain bytes.
 */
#include "media/modules/consumer/file_out_hal.h"

extern "C" {
#include <libavutil/frame.h>
}

#include "common/osal/zud_log.h"
#include "media/modules/consumer/raw_dump.h"
#include "media/rezav/config/config.h"

namespace {
constexpr int64_t kLatencyMs = 270;
constexpr int32_t kPlanar420Format = 19;

void LogFrame(const AVFrame& frame, MediaType type) {
  const auto plane = [&](int index) { return static_cast<const void*>(frame.data[index]); };
  ZudLogPrint(LOG_VERBOSE, kNoTag,
              "write %s, data[%p, %p, %p, %p],extended_data[%p] linesize[%d, %d, %d, %d]",
              MediaTypeName(type), plane(0), plane(1), plane(2), plane(3),
              static_cast<const void*>(frame.extended_data[0]), frame.linesize[0],
              frame.linesize[1], frame.linesize[2], frame.linesize[3]);
}
}  // namespace

void* CFileOutHAL::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IVideoOutputHAL, IAudioOutputHAL>(this, id);
  return answer ? answer : CHAL::QueryInterface(id);
}

int32_t CFileOutHAL::SetupDevice() {
  ZudLogPrint(LOG_VERBOSE, kNoTag, "CFileOutHAL::SetupDevice, save nothing");
  return ME_OK;
}

int32_t CFileOutHAL::OpenFile(MediaType type) {
  // Follows the latest attempt, so a failed one makes OutputBuffer refuse again.
  mbOpened = mpWriter->Open(Query<IConfigHAL>(mpCreator)->GetDumpFileName(type)) == ME_OK;
  if (mbOpened) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "Cant createFile for writer");
  return ME_NOT_CONSTRUCTED;
}

int32_t CFileOutHAL::OpenDevice(const VideoTrackInfo* description) {
  if (!description) return ME_FAILED;
  // Planar 4:2:0 has one byte of luma per pixel, so the width is also the length of a row without
  // padding.
  mPictureRowBytes = description->codec.width;
  mPictureRows = description->codec.height;
  ZudAssert(description->dec_process.omx_pixfmt == kPlanar420Format,
            "info->dec_process.omx_pixfmt == OMX_COLOR_FormatYUV420Planar");
  return OpenFile(MEDIA_VIDEO);
}

int32_t CFileOutHAL::OpenDevice(const AudioCodecInfo*) { return OpenFile(MEDIA_AUDIO); }

int32_t CFileOutHAL::OutputBuffer(CGBuffer& buffer) {
  if (!mbOpened) return ME_FAILED;
  const AVFrame* frame = buffer.GetContent<AVFrame>();
  // Without an AVFrame there are no planes or padding to deal with.
  if (!frame) return mpWriter->Write(buffer.PureDataPtr(), buffer.PureDataSize());

  LogFrame(*frame, buffer.GetMediaType());
  if (buffer.GetMediaType() == MEDIA_VIDEO) {
    WritePicture(*mpWriter, *frame, mPictureRowBytes, mPictureRows);
  } else if (buffer.GetMediaType() == MEDIA_AUDIO) {
    WriteSamples(*mpWriter, *frame);
  } else {
    ZudCheck(false, "Should not be here.");
    ZudLogPrint(LOG_ERROR, kNoTag, "Save Buffer to file no audio/video");
  }
  return ME_OK;
}

// A fixed figure in milliseconds, whatever has been written.
int64_t CFileOutHAL::GetLatency() { return kLatencyMs; }
