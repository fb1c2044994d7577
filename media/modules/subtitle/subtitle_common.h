#pragma once

#include <cstdint>
#include <memory>

struct AVCodecContext;
class ZudGeneralConfig;

// Items that the unit and its modules hand each other.
constexpr const char* kTrackIndexItem = "subtitle track index";
constexpr const char* kContextItem = "subtitle context";
constexpr const char* kSwitchItem = "subtitle switch onoff";
constexpr const char* kResetStyleItem = "subtitle reset style";
constexpr const char* kStyleItem = "subtitle set style";  // a const SubtitleStyle*, until answered
constexpr const char* kUrlItem = "subtitle url";
constexpr const char* kOffsetItem = "subtitle offset time";

struct CodecContextDeleter {
  void operator()(AVCodecContext* context) const;
};
using CodecContextPtr = std::unique_ptr<AVCodecContext, CodecContextDeleter>;

// Whether the engine's source is live.
bool ParserHeaders(ZudGeneralConfig* config, const char* tag);
