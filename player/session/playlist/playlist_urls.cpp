#include "media/libnetcache/url/mv_scheme_parser.h"
#include "player/session/base/session_log.h"
#include "player/session/base/session_utils.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {
namespace {

constexpr const char* kTag = "PlaylistParser";

bool bypassesCache(int scheme, int streamType, bool live) {
  if (gDisableNetcache || scheme == kSchemeLocal || scheme == kSchemeRawMaster) return true;
  if (scheme == kSchemeRtsp) return true;  // which the cache doesn't speak
  if (scheme == kSchemeRtmpe && !gNetcacheRtmpe) return true;
  if (scheme == kSchemeRtmp && !gNetcacheRtmp) return true;
  if (streamType == kStreamHls) return !live || !gNetcacheM3u8;
  return streamType == kStreamFlv && scheme == kSchemeHttp && live && !gNetcacheHttpFlv;
}

}  // namespace

std::string PlaylistParser::EncodeMvsScheme(const std::string& url, bool isAd, int scheme,
                                            int streamType, int liveType, int hd, int sliceId,
                                            int duration, bool singleSlice) {
  if (bypassesCache(scheme, streamType, liveType != 0)) return url;
  playerLog(kLogDebug, kTag, "EncodeMvsScheme %d", sliceId);
  MVSchemeParser::Attributes attributes = {{"ads", intToString(isAd)}, {"hd", intToString(hd)}};
  if (!isAd) attributes.emplace_back("sliceid", intToString(sliceId));
  if (duration > 0) attributes.emplace_back("duration", intToString(duration));
  attributes.emplace_back("singleslice", intToString(singleSlice));
  return MVSchemeParser::encode(url, attributes);
}

int PlaylistParser::getSchemeType(std::string& url) {
  constexpr std::pair<std::string_view, SchemeCode> kSchemes[] = {
      {"/", kSchemeLocal},      {"http://", kSchemeHttp},   {"https://", kSchemeHttps},
      {"rtmp://", kSchemeRtmp}, {"rtmpe://", kSchemeRtmpe}, {"rtsp://", kSchemeRtsp}};
  if (trimSpaces(url).empty()) playerLog(kLogInfo, kTag, "getSchemeType get null input");
  for (const auto& [start, scheme] : kSchemes) {
    if (url.starts_with(start)) return scheme;
  }
  return kSchemeUnknown;
}

int PlaylistParser::getStreamType(std::string_view url) {
  constexpr std::pair<std::string_view, StreamTypeCode> kMarks[] = {
      {".mp4", kStreamMp4}, {".flv", kStreamFlv}, {"mv_live_type=bk", kStreamFlv},
      {"m3u8", kStreamHls}, {".m3u", kStreamHls}, {".ts", kStreamHls}};
  if (url.empty()) playerLog(kLogInfo, kTag, "getStreamType get null input");
  for (const auto& [mark, type] : kMarks) {
    if (contains(url, mark)) return type;
  }
  return kStreamUnknown;
}

bool PlaylistParser::PlaylistItemIsAD(const PlaylistItemInfo* item) {
  if (!item) playerLog(kLogInfo, kTag, "PlaylistItemIsAD get invalid input");
  return item && item->type >= kItemPreAd && item->type <= kItemPostVipAd;
}

void PlaylistParser::describeUrl(std::string url, PlaylistItemInfo& item) {
  item.scheme = getSchemeType(url);
  item.streamType = getStreamType(url);
  item.url = std::move(url);
}

std::string PlaylistParser::withoutDisableNetcache(std::string url) {
  const size_t start = url.find(kDisableNetcacheParam);
  if (start == url.npos) return url;
  const size_t next = url.find('&', start);
  if (next != url.npos) return url.erase(start, next + 1 - start);
  return url.erase(start > 0 ? start - 1 : 0);
}

std::vector<std::string> PlaylistParser::sliceUrls(std::string_view movieText) {
  const auto lines = splitText(movieText, '\n');
  std::vector<std::string> urls;
  for (size_t i = 0; i + 1 < lines.size(); ++i) {
    if (contains(lines[i], "#EXTINF")) urls.emplace_back(lines[++i]);
  }
  return urls;
}

}  // namespace MirvoPlayerNS
