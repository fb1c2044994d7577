#pragma once

#include "media/rezav/module/registry.h"

extern const SModuleRegEntry kVTBVideoDecoderEntry;
extern const SModuleRegEntry kFFMpegVideoDecoderEntry;
extern const SModuleRegEntry kFFMpegAudioDecoderEntry;

// Offers the three to the decoder filters of all engines. Calling it again changes nothing.
void RegisterDecoders();
