#pragma once

#include <cstdint>
#include <map>
#include <numeric>
#include <string>
#include <vector>

namespace MirvoPlayerNS {

// A backup advertisement takes the kind of the one it replaces; no item is kItemBackupAd.
enum PlaylistItemType : int32_t {
  kItemNone = -1,
  kItemMovie = 0,
  kItemSwitchTarget = 1,
  kItemCachedMovie = 2,
  kItemAdjective = 3,  // the next video of an interactive one
  kItemPreAd = 4,
  kItemPreVipAd = 5,
  kItemBackupAd = 6,
  kItemMidAd = 7,
  kItemPostAd = 8,
  kItemPostVipAd = 9,
  kItemFirstSlice = 11,
};

enum SchemeCode : int32_t {
  kSchemeUnknown,
  kSchemeLocal,
  kSchemeHttp,
  kSchemeHttps,
  kSchemeRtmp,
  kSchemeRtmpe,
  kSchemeRawMaster,  // the text is a master playlist
  kSchemeRtsp,
};

enum StreamTypeCode : int32_t {
  kStreamUnknown = -1,
  kStreamMp4 = 0,
  kStreamHls = 1,
  kStreamFlv = 3,
};

// One thing that a core player plays. Ids are those of core players, -1 for none.
struct PlaylistItemInfo {
  void reset() { *this = {}; }
  int32_t firstDuration() const { return durations.empty() ? 0 : durations.front(); }
  int64_t totalSeconds() const {
    return std::accumulate(durations.begin(), durations.end(), int64_t{0});
  }
  bool isRtmp() const { return scheme == kSchemeRtmp || scheme == kSchemeRtmpe; }
  // As reports write it: 1 software, 2 hardware.
  int decodingType() const { return hardwareDecode != 0 ? 2 : 1; }

  int32_t index = -1;  // among all items of its text
  int32_t playerid = -1;
  int32_t prevId = -1;
  int32_t nextId = -1;
  int32_t type = kItemNone;
  int32_t startTime = 0;   // ms
  int32_t countDown = -1;  // seconds
  int32_t isPlaylist = 0;  // whether the two URLs are whole playlist texts
  int32_t scheme = kSchemeUnknown;
  int32_t streamType = kStreamUnknown;
  int32_t prepareTimeout = 69'000'000;   // µs
  int32_t loadingTimeout = 138'000'000;  // µs
  int32_t liveType = 0;                  // 0 on demand, 1 live, 2 live with frame pursuit
  int32_t hd = -1;                       // quality
  std::vector<int32_t> durations;        // of the slices, in seconds
  std::string url;                       // as it was given
  std::string targetUrl;                 // as the core player gets it
  std::string videoCode;
  int32_t extLoadResult = -1;  // whether it plays from the cache
  std::string seiInfo;         // the live stream's SEI at which an adjective video takes over
  std::string nextUrl;

  std::string defaultAudioTrack;  // empty: the film's own default
  std::string subtitlePath1;
  std::string subtitlePath2;
  std::string subtitleFontPath;
  std::string subtitleDefaultFont;
  std::string subtitleLibPath;
  bool subtitleNativeRender = true;
  bool accurateSeek = false;
  bool looping = false;
  bool autoSwitch = false;
  bool feedMode = false;
  bool hasTcConfigPath = false;
  bool audioOnly = false;
  std::string tcConfigPath;
  int32_t hardwareDecode = 0;
  int32_t renderType = 0;
  int32_t aacHardwareDecode = 0;
  int32_t renderUseNewMetal = 0;
  int32_t hdrVersion = 0;
  int32_t renderHalfFiltered = 0;
  std::map<int32_t, std::string> cdnIps;  // by slice index
};

using PlaylistItems = std::vector<PlaylistItemInfo>;

}  // namespace MirvoPlayerNS
