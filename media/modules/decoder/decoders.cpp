#include "media/modules/decoder/decoders.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "media/rezav/base/codec_context.h"

void RegisterDecoders() {
  RegisterModule(KIND_DECODER, &kVTBVideoDecoderEntry);
  RegisterModule(KIND_DECODER, &kFFMpegVideoDecoderEntry);
  RegisterModule(KIND_DECODER, &kFFMpegAudioDecoderEntry);
}

void WarmUpDecoders() {
  for (const AVCodecID codec : {AV_CODEC_ID_H264, AV_CODEC_ID_AAC}) {
    if (const sp<AVCodecContext> context = NewCodecContext())
      avcodec_open2(context.get(), avcodec_find_decoder(codec), nullptr);
  }
}
