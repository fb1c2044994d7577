// What the network cache knows of a player's download.

#include "media/libnetcache/tools/mv_codes.h"
#include "media/libnetcache/tools/mv_stat_info.h"
#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {
namespace {

// Takes "...;PrepareStage:5" off the text's end.
void cutStage(std::string& text, InstanceInfo& info) {
  // The order here decides when a text holds both markers: the first one found ends the search,
  // wherever the other stands.
  constexpr std::pair<int, std::string_view> kMarkers[] = {{1, "PrepareStage:"},
                                                           {2, "LoadingStage:"}};
  for (const auto& [kind, marker] : kMarkers) {
    const size_t at = text.find(marker);
    if (at == std::string::npos) continue;
    info.stageKind = kind;
    // A marker at the very end of the text sets the kind but leaves the value at its default of
    // -1.
    if (const auto value = text.substr(at + marker.size()); !value.empty())
      info.stageValue = LeadingInt32(value);
    // Everything from the character before the marker is dropped, which takes the separating ";"
    // along. In "7;3;PrepareStage:5" the marker is at 4, so erase(3) leaves "7;3". A marker at 0
    // has no separator and empties the text.
    text.erase(at > 0 ? at - 1 : 0);
    return;
  }
}

}  // namespace

// Replaces whatever para.str held. The value is read with the default for `absent`, which is 0.
void MirvoPlayer::fillAdIncome(int id, Para& para) {
  const int64_t income = cacheBytes(id, MV_PLAYER_TOTAL_BYTES);
  para.str = "adIncome=" + reportValue(income);
  logInfo("Ad complete, id(%d), income(%" PRId64 ")", id, income);
}

// Prefers the live statistics of the cache and falls back to the stored text for this id. `key`
// appears in the log only and does not change the result.
std::shared_ptr<InstanceInfo> MirvoPlayer::getCorvaPlayerInstanceInfo(int id, int key) {
  logInfo("MirvoPlayer::getCorvaPlayerInstanceInfo enter, key %d", key);
  const Item* item = getPlaylistItemByID(id);
  if (!item) {
    logTagged("MirvoPlayer::getCorvaPlayerInstanceInfo get item failed for id(%d)", id);
    return nullptr;
  }
  logInfo("get VPM str from getInstanceInfo, download_id:%d", item->playerid);
  // Without a running source the cache answers 0 and fills in nothing.
  MVDownloadStatInfo download;
  if (CorvaPlayer::getDownloadStatInfo(item->playerid, download) == 0 &&
      !download.url.str().empty()) {
    return parseCorvaPlayerInstanceInfo(mv_stat_text(download));
  }
  // An id without a stored text gets an empty entry through operator[], and the parser answers
  // null for it.
  const std::string& closing = mReports.mVpmInfos[id];
  logInfo("get VPM str in mVpmInfos: %s", closing.c_str());
  return parseCorvaPlayerInstanceInfo(closing);
}

// Callers get an empty text where the lookup gave null, so they need no check of their own.
std::string MirvoPlayer::traceContext(int id, int key) {
  const auto info = getCorvaPlayerInstanceInfo(id, key);
  return info ? info->context : "";
}

// Takes its own copy because cutStage shortens it. From "7;3;x;PrepareStage:5" come stage kind 1,
// stage value 5, context "7;3;x", action 7 and type 3.
std::shared_ptr<InstanceInfo> MirvoPlayer::parseCorvaPlayerInstanceInfo(std::string text) {
  logInfo("MirvoPlayer::parseCorvaPlayerInstanceInfo enter: size(%zu) %s", text.size(),
          text.c_str());
  if (text.empty()) {
    logInfo("MirvoPlayer::parseCorvaPlayerInstanceInfo str size==0");
    return nullptr;
  }
  auto info = std::make_shared<InstanceInfo>();
  cutStage(text, *info);
  // A text that was nothing but a stage still yields a result, with the stage filled in and the
  // context empty.
  if (text.empty()) return info;
  logInfo("str after stage parse %s, %d/%d", text.c_str(), info->stageKind, info->stageValue);
  info->context = text;
  const size_t first = text.find(';');
  if (first == std::string::npos) {
    logInfo("parseCorvaPlayerInstanceInfo find action_id ';' failed, exit");
    return info;
  }
  info->actionId = LeadingInt32(text);
  logInfo("action_id: %d", info->actionId);
  // The second number counts only when another ";" closes it. For "7;3" the action is 7 and the
  // type stays 0.
  if (text.find(';', first + 1) == std::string::npos) {
    logInfo("parseCorvaPlayerInstanceInfo find url_type ';' failed, exit");
    return info;
  }
  info->urlType = LeadingInt32(text.substr(first + 1));
  logInfo("url_type: %d", info->urlType);
  return info;
}

}  // namespace MirvoPlayerNS
