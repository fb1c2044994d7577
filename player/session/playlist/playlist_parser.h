#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <vector>

#include "player/session/playlist/playlist_item.h"

namespace MirvoPlayerNS {

// Which URLs go through the network cache, for all sessions of the process.
inline std::atomic<int> gDisableNetcache = 0;  // the current source's text asks for none
inline std::atomic<int> gNetcacheRtmp = 1;
inline std::atomic<int> gNetcacheRtmpe = 1;
inline std::atomic<int> gNetcacheAd = 1;
inline std::atomic<int> gNetcacheM3u8 = 1;     // live HLS
inline std::atomic<int> gNetcacheHttpFlv = 0;  // live FLV

constexpr std::string_view kDisableNetcacheParam = "disable_netcache";

// Reads the text that describes a viewing. Any thread.
class PlaylistParser {
 public:
  static bool isPlaylistText(const char* text);
  // Appends advertisements and first slice in their order, then the movie. Answers how many, or -1
  // for a text that leaves the movie's text empty. `preload` leaves out the slices before the
  // movie's start time.
  static int ParseMirvoPlayList(const char* text, PlaylistItems& items, bool preload, int liveType);

  // The "mvstream://" URL of a slice, or the URL itself when it bypasses the network cache.
  static std::string EncodeMvsScheme(const std::string& url, bool isAd, int scheme, int streamType,
                                     int liveType, int hd = -1, int sliceId = 0, int duration = -1,
                                     bool singleSlice = false);
  // Also removes the spaces around `url`.
  static int getSchemeType(std::string& url);
  static int getStreamType(std::string_view url);
  static bool PlaylistItemIsAD(const PlaylistItemInfo* item);
  static int nextItemSerial();

  // Sets `url`, `scheme` and `streamType`.
  static void describeUrl(std::string url, PlaylistItemInfo& item);
  static std::string withoutDisableNetcache(std::string url);
  // The URLs in a movie's text, in order.
  static std::vector<std::string> sliceUrls(std::string_view movieText);
};

}  // namespace MirvoPlayerNS
