/*
 * Answers questions about media and tracks by passing them upstream, storing nothing itself. The
 * four getters share AskSourcer, which looks up the sourcer interface and calls the given member
 * on it, or returns null when the module before is missing or no sourcer.
 */
#include "media/rezav/module/decoder.h"

#include "common/osal/zud_log.h"
#include "media/rezav/module/sourcer.h"

namespace {
template <class Info>
Info AskSourcer(const sp<IModule>& upstream, Info (ICodecInfoSource::*question)()) {
  ICodecInfoSource* sourcer = Query<IModuleSourcer>(upstream.get());
  return sourcer ? (sourcer->*question)() : nullptr;
}
}  // namespace

void* CModuleDecoder::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IModuleDecoder>(this, id);
  return answer ? answer : CModule::QueryInterface(id);
}

sp<SMediaInfo> CModuleDecoder::GetMediaInfo() {
  return AskSourcer(mpUpModule, &ICodecInfoSource::GetMediaInfo);
}

AudioTrackInfo* CModuleDecoder::GetCurAudioInfo() {
  return AskSourcer(mpUpModule, &ICodecInfoSource::GetCurAudioInfo);
}

VideoTrackInfo* CModuleDecoder::GetCurVideoInfo() {
  return AskSourcer(mpUpModule, &ICodecInfoSource::GetCurVideoInfo);
}

SubtitleCodecInfo* CModuleDecoder::GetCurSubtitleInfo() {
  return AskSourcer(mpUpModule, &ICodecInfoSource::GetCurSubtitleInfo);
}

// A decoder that is to be called this way must override it; the base leaves the buffer untouched.
int32_t CModuleDecoder::ConsumeByProcesser(CGBuffer&) {
  ZudAssert(false, "0");
  return ME_NO_MODULE;
}
