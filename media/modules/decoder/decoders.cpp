#include "media/modules/decoder/decoders.h"

void RegisterDecoders() {
  RegisterModule(KIND_DECODER, &kVTBVideoDecoderEntry);
  RegisterModule(KIND_DECODER, &kFFMpegVideoDecoderEntry);
  RegisterModule(KIND_DECODER, &kFFMpegAudioDecoderEntry);
}
