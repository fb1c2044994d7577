/*
 * Answers whether a sound can be decoded in hardware or in software, from settings kept under one
 * key per codec and side. Query passes the codec, the side and a check of three limits to the code
 * shared by decoder families.
 */
#include "media/configcenter/manager/audio_decoder_capability.h"

#include "media/configcenter/manager/capability_text.h"
#include "media/configcenter/manager/decoder_family.h"

namespace {
// The first number is matched with codecIndex. An index that is not listed, such as 99, is
// answered by the default key.
constexpr DecoderKeys kCodecs[] = {
    {0, "hw_audio_dec_aac", "sw_audio_dec_aac"},
    {1, "hw_audio_dec_mp2", "sw_audio_dec_mp2"},
    {2, "hw_audio_dec_mp3", "sw_audio_dec_mp3"},
    {3, "hw_audio_dec_ac3", "sw_audio_dec_ac3"},
    {4, "hw_audio_dec_eac3", "sw_audio_dec_eac3"},
    {5, "hw_audio_dec_dts", "sw_audio_dec_dts"},
    {6, "hw_audio_dec_cook", "sw_audio_dec_cook"},
    {7, "hw_audio_dec_wma", "sw_audio_dec_wma"},
    {8, "hw_audio_dec_pcm", "sw_audio_dec_pcm"},
    {9, "hw_audio_dec_adpcm", "sw_audio_dec_adpcm"},
    {10, "hw_audio_dec_vorbis", "sw_audio_dec_vorbis"},
    {11, "hw_audio_dec_amr", "sw_audio_dec_amr"},
    {12, "hw_audio_dec_ape", "sw_audio_dec_ape"},
    {13, "hw_audio_dec_flac", "sw_audio_dec_flac"},
    {14, "hw_audio_dec_audio", "sw_audio_dec_audio"},
};
constexpr DecoderFamily kAudioDecoders = {kCodecs, "hw_audio_dec_default", "sw_audio_dec_default"};
}  // namespace

bool CAudioDecoderCapability::Query(IConfigManagerCenter& manager, void* /*argument*/) {
  return kAudioDecoders.canDecode(
      manager, codecIndex, software, [this](const CapabilityText& decoder) {
        // All three limits must hold. The text channel:2 lets 2 channels pass and refuses 6, while
        // the names it lacks fall back on the general limit.
        return decoder.allows("samplerate", samplerate) && decoder.allows("channel", channel) &&
               decoder.allows("bitrate", bitrate);
      });
}
