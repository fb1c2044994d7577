#pragma once

// How Dolby settings reach an audio decoder. Decoders ignore those that they do not know.

#include "media/rezav/base/records.h"

struct AVCodec;

constexpr const char* kFFMpegAudioDecoderTag = "module_ffmpeg_audio_decoder";

enum class DolbyOpening {
  kFirst,
  kNewParameters,  // without the dump file and the decoder type
};

// avcodec_open2, with the settings among the source's options.
int OpenWithDolbySettings(AVCodecContext& context, const AVCodec* decoder,
                          const AMessage& sourceParam, DolbyOpening opening);

// Hands the setting of a CMD_DOLBY command to a running decoder. False for any other command.
bool ApplyDolbyCmd(AVCodecContext* context, const SCmd& cmd);
// Keeps the setting in the context's coded side data, where the decoder looks while it runs.
void AddCodecSideData(AVCodecContext* context, const char* key, int32_t value);
