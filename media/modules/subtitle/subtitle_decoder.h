#pragma once

#include "media/modules/decoder/decoder_loop.h"
#include "media/modules/subtitle/subtitle_common.h"
#include "media/rezav/module/registry.h"

// Turns subtitle packets into the records of decoded_subtitle.h. The stream's header, if it has
// one, goes first, marked EFLAG_SUBTITLE_HEADER; the consumer sets the marker of one that it has
// read, and any other is sent again.
class CModuleFFMpegSubtitleDecoder : public CDecoderLoop {
 public:
  static const SModuleRegEntry kEntry;
  static int32_t ParseModule(const ModuleRequest& request);

  explicit CModuleFFMpegSubtitleDecoder(const ModuleRequest& request);
  int32_t Construct();

  void OnRun() override;
  int32_t OnReleaseFromPipe(PipeRecord& record) override;

 private:
  int32_t SetupContext();
  int32_t OpenDecoder();
  int32_t ForceStop() override;
  void FlushCodec() override;
  void ReleaseCodec() override;

  int32_t ProcessBuffer() override;
  int32_t DecodeSubtitle();
  void PostHeader();
  int32_t PostSubtitle(sp<AVSubtitle> subtitle, int64_t pts, int32_t flags);
  void FinalDataProcess(const CGBuffer& buffer);

  const SubtitleCodecInfo* mpSubtitleInfo = nullptr;
  sp<AVCodecContext> mpDecoder;  // our own: the sourcer may replace its input
  std::atomic<bool> mbHeaderOwed{true};
};
