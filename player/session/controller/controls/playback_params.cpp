// Parameters that the application sets by number, as text.

#include <algorithm>
#include <optional>

#include "common/osal/saturated.h"
#include "media/component/manager/subtitle_manager.h"
#include "media/configcenter/store/config_center.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// Applications pass these numbers, so a value must not change once it is in use.
enum PlaybackParam : int {
  kPositionInterval = 6,
  kSubtitleStyle = 18,
  kSubtitlePaths = 19,
  kSubtitleLoad = 600,
  kFilmSubtitles = 602,
};

// These go to the core player as one integer.
constexpr struct {
  // A row without limits lets every 32-bit value through. Type 82 takes 0 to 12, so 13 is dropped.
  int type;
  int key;
  int min = INT32_MIN;
  int max = INT32_MAX;
} kIntegerParams[] = {
    {14, KEY_PARAMETER_SUBTITLE_SWITCH},
    {80, kKeyDolbyDap, 0, 1},
    {81, kKeyDolbyEndpoint, 1, 2},
    {82, kKeyDolbyDialog, 0, 12},
    {151, kKeyAbrCurrentGear},
    {601, KEY_PARAMETER_SUBTITLE_OFFSET},
    {603, KEY_PARAMETER_FILM_SOUND_TRACK},
};

// A count, then the number and path of each that is given.
Param subtitlePathList(const std::vector<std::string>& paths) {
  // The count leaves out empty paths and must match the pairs that follow. The number is the place
  // in the list, not among those given: for an empty first path and "/b.srt" the list is 1, 2,
  // "/b.srt".
  Param list = makeParam(static_cast<int>(std::ssize(paths) - std::ranges::count(paths, "")));
  for (int i = 0; i < std::ssize(paths); ++i) {
    if (paths[i].empty()) continue;
    list.addInt32(i + 1);
    list.addString(paths[i]);
  }
  return list;
}

// From the second character after the key on.
std::optional<std::string_view> textBehind(std::string_view key, std::string_view text) {
  const size_t at = text.find(key);
  if (at == text.npos) return std::nullopt;
  // Skips the key and one separator: for the key fontName, "fontName=Arial" gives "Arial". The min
  // keeps substr from throwing when the text ends right after the key.
  return text.substr(std::min(text.size(), at + key.size() + 1));
}

// Of a film in one file that file's, of another the text that lists its files.
std::string addressOf(const PlaylistItemInfo& movie) {
  // More than one duration means a film in several files, whose url is itself the list.
  if (movie.durations.size() > 1) return movie.url;
  const std::vector<std::string_view> lines = splitText(movie.url, '\n');
  const auto found = std::ranges::find_if(
      lines, [](std::string_view line) { return !line.empty() && !line.starts_with('#'); });
  return found == lines.end() ? "" : std::string(*found);
}

}  // namespace

void MirvoPlayer::setPlaybackParam(int type, const char* value) {
  // A null becomes an empty text here, because the code further on reads the first character
  // without asking.
  value = orEmpty(value);
  logInfo("MirvoPlayer::setPlaybackParam type %d, value %s", type, value);
  const OperationLock lock(*this);
  if (isReleasing(__func__)) return;
  // Before playing, the text is put in the config center under its number. From playing on it goes
  // to the core player through sendPlaybackParam.
  if (mState < MIRVOPLAYER_STATE_PLAYING) {
    logInfo("set param to config center");
    return ConfigCenter::getInstance()->setConfigString(type, value);
  }
  logInfo("set param to corvaplayer, state:%d", mState);
  sendPlaybackParam(type, value);
}

void MirvoPlayer::sendPlaybackParam(int type, const char* value) {
  const int number = LeadingInt32(value);
  for (const auto& row : kIntegerParams) {
    if (row.type != type) continue;
    // A number outside the limits is dropped without a word. The return below still applies, so a
    // known type never reaches the switch.
    if (number >= row.min && number <= row.max) setParameter(row.key, makeParam(number));
    return;
  }
  switch (type) {
    case kPositionInterval:
      logInfo("setPlaybackParam get position update interval %s", value);
      // Values outside 100'000 to 1'000'000 are ignored and the former interval stays.
      if (number >= 100'000 && number <= 1'000'000) mSettings.mPositionUpdateInterval = number;
      break;
    case kSubtitleStyle:
      setParameter(KEY_PARAMETER_SUBTITLE_STYLE, subtitleStyleList(value));
      break;
    case kSubtitlePaths:
      // Each path ends at the next ';': "subtitlePath1=/a.srt;subtitlePath2=/b.srt" becomes 2, 1,
      // "/a.srt", 2, "/b.srt". A key that is not there yields an empty path, which the list leaves
      // out.
      setParameter(kKeySubtitlePaths,
                   subtitlePathList({parseSourceParamS("subtitlePath1", value),
                                     parseSourceParamS("subtitlePath2", value)}));
      break;
    case kSubtitleLoad:
      // Nothing follows the path, which may hold a ';' itself.
      setParameter(kKeySubtitleLoad,
                   subtitlePathList({std::string(textBehind("subtitlePath", value).value_or(""))}));
      break;
    case kFilmSubtitles:
      setParameter(KEY_PARAMETER_FILM_SUBTITLE_TRACK, makeParam(number, addressOf(mMoviePlayItem)));
      break;
    case kPropertyFastModeSize:
      logInfo("setPlaybackParam enable netcache ext fast mode: %s", value);
      if (*value) CorvaPlayer::setNetCacheProperty(kPropertyFastModeSize, value);
      break;
    default:
      logInfo("MirvoPlayer::setPlaybackParam unknown type");
  }
}

// An empty text takes the style back.
Param MirvoPlayer::subtitleStyleList(const char* text) {
  if (!*text) return makeParam(0);
  const auto number = [&](const char* key) {
    return static_cast<uint32_t>(LeadingInteger(parseSourceParamS(key, text)));
  };
  // The 1 announces that a style record follows, where the 0 above stands alone.
  Param list = makeParam(1);
  list.addRecord(SubtitleStyle{parseSourceParamS("fontName", text), number("fontSize"),
                               number("textColor"), number("bgColor")});
  return list;
}

// A missing key and an empty value both give an empty text, and only the log tells them apart.
std::string MirvoPlayer::parseSourceParamS(const char* key, const char* text) {
  if (!key || !text) return "";
  const std::optional<std::string_view> rest = textBehind(key, text);
  if (!rest) {
    logTagged("[REZURE]:parseSourceParamS none value for key(%s)!", key);
    return "";
  }
  // With no ';' left, find gives npos and the value runs to the end of the text.
  const std::string value(rest->substr(0, rest->find(';')));
  logInfo("[REZURE]:MirvoPlayer parseSourceParamS %s=%s \n", key, value.c_str());
  return value;
}

int MirvoPlayer::parseSourceParamI(const char* key, const char* text) {
  const std::string value = parseSourceParamS(key, text);
  // -1 stands for a missing key and for an empty value, so a caller cannot tell either from a
  // given -1.
  const int number = value.empty() ? -1 : LeadingInt32(value);
  logInfo("[REZURE]:MirvoPlayer parseSourceParamI %s=%d \n", orEmpty(key), number);
  return number;
}

void MirvoPlayer::setTimeout(int type, int value) {
  logDebug("in set_timeout type = %d, val = %d", type, value);
  logDebug("unknow type = %d, val = %d", type, value);
}

// Once there is a picture, the viewer would rather wait than get an error.
void MirvoPlayer::setDoubleTimeouts() {
  // Held to the end because the table below refers to the lists in mSettings and does not copy
  // them.
  const std::scoped_lock lock(mLock);
  const std::tuple<int, const char*, const std::vector<int>&> lists[] = {
      {1, "ZPLAYER_PROPERTY_TYPE_K_SERVER_TIMEOUT", mSettings.mKServerTimeouts},
      {2, "ZPLAYER_PROPERTY_TYPE_CDN_CONNECT_TIMEOUT", mSettings.mCdnConnectTimeouts},
      {3, "ZPLAYER_PROPERTY_TYPE_CDN_READ_TIMEOUT", mSettings.mCdnReadTimeouts}};
  for (const auto& [property, name, seconds] : lists) {
    // An empty list leaves the property as it is instead of setting it to an empty text.
    if (seconds.empty()) continue;
    std::string text;
    // Multiplied in 64 bits and then limited, as doubling a large int would overflow. 5 and 10
    // become "10,20,", with a comma after the last as well.
    for (const int value : seconds) text += reportValue(Saturated(value * int64_t{2})) + ",";
    logInfo("MirvoPlayer::setDoubleTimeouts %s %s", name, text.c_str());
    CorvaPlayer::setNetCacheProperty(property, text);
  }
}

}  // namespace MirvoPlayerNS
