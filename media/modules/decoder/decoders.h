#pragma once

#include "media/rezav/module/registry.h"

extern const SModuleRegEntry kVTBVideoDecoderEntry;
extern const SModuleRegEntry kFFMpegVideoDecoderEntry;
extern const SModuleRegEntry kFFMpegAudioDecoderEntry;

// Offers the three to the decoder filters of all engines. Calling it again changes nothing.
void RegisterDecoders();

// Opens and closes the decoders that nearly every film needs. The first of a kind in a process
// fills tables for many milliseconds: do that before a viewer waits, on any thread.
void WarmUpDecoders();
