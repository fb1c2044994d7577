#include "app/PlayCenter/manager/view_records.h"

#include "app/ComponentCenter/analytics/analytics.h"
#include "app/PlayCenter/models/player_model.h"
#include "player/playerengine/engine/engine_player.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

using Fields = std::initializer_list<std::pair<const char*, QString>>;

// A null text is left out.
void add(QVariantMap& record, Fields fields) {
  for (const auto& [key, value] : fields) MVHD_safeSetObject(record, value, key);
}

QString flag(bool value) { return value ? "1" : "0"; }

QString requested(const ViewedPlay& play, const char* key) {
  return MVHD_stringValueForKey(play.request, key);
}

// Empty for a play that the viewer chose.
QString reasonOf(const ViewedPlay& play) {
  static const QMap<QString, QString> kReasons = {{play_sources::kAutoShow, "lianbo-plist"},
                                                  {play_sources::kAutoPlaylist, "lianbo-clip"},
                                                  {play_sources::kAutoDownload, "lianbo-download"}};
  return kReasons.value(requested(play, "vvSource"), "");
}

QVariantMap commonFields(const ViewedPlay& play, const QString& chain) {
  const MXEnginePlayer& engine = play.engine;
  const PlayerModel& model = play.model;
  const bool continuous = !reasonOf(play).isEmpty();
  QVariantMap record;
  for (const char* key : {"spm-url", "spm-cnt", "scm"}) add(record, {{key, requested(play, key)}});
  for (const char* key : {"hf", "nuvChannel", "REQID", "is_pread", "is_show", "render", "rapid"})
    record[key] = "";
  MVHD_setObject(record, MVHD_safeObjectForKey(play.request, "track_info"), "track_info");
  if (continuous && !chain.isEmpty()) record["LUCSessionID"] = chain;
  add(record, {
                  {"vid", engine.vid()},
                  {"sessionid", engine.sessionid()},
                  {"play_codes", QString::number(play.playCodes)},
                  {"vvreason", reasonOf(play)},
                  {"shid", model.videoShowid()},
                  {"sid", model.videoShowid()},
                  {"fid", model.videoAlbumid()},
                  {"cp", model.videoShowCopyright()},
                  {"vl", QString::number(engine.duration(), 'f', 2)},
                  {"cf", engine.quality()},
                  {"pb", "10"},
                  {"vdoid", model.videoUserid()},
                  {"displaymode", flag(play.fullScreen)},
                  {"lang", engine.langcode()},
                  {"ctp", flag(continuous)},
                  {"stg", textOf(model.videoShowStage())},
                  {"ep", randomStr()},
                  {"dataOrigin", requested(play, "spm-url").split('.').value(2)},
                  {"dataOriginType", requested(play, "pagename")},
                  {"replay", flag(play.isRetry)},
                  {"isRetry", flag(play.isRetry)},
                  {"ccode", "03020101"},
                  {"ztdid", ZTDevice::ztdid()},
                  {"play_style", "1"},
                  {"playtrigger", continuous ? "3" : "1"},
              });
  return record;
}

}  // namespace

QVariantMap creatVVStartLogParam(const ViewedPlay& play, QString& LUCSessionID) {
  if (reasonOf(play).isEmpty()) LUCSessionID = randomStr();
  QVariantMap record = commonFields(play, LUCSessionID);
  add(record, {
                  {"play_types", play.engine.isLocalPlay() ? "local" : "net"},
                  {"video_ctype", play.model.videoCtype()},
                  {"chid", textOf(play.model.videoCategoryid())},
                  {"svt", textOf(play.model.videoShowVideoType())},
              });
  MirvoMacAnalytics::sharedInstance()->collectCOrvaPlayStartEventDic(record);
  return record;
}

QVariantMap creatVVEndLogParam(const ViewedPlay& play, const QString& LUCSessionID) {
  const double point = MVHD_doubleValueForKey(play.request, "point");
  QVariantMap record = commonFields(play, LUCSessionID);
  for (const char* key : {"spt", "pc", "code"}) record[key] = "";
  add(record, {
                  {"duration", requested(play, "duration")},
                  {"play_types", "net"},
                  {"type", "end"},
                  {"startplaytime", QString::number(point / kMillisecondsPerSecond, 'f', 2)},
                  {"full", flag(play.fullScreen)},
                  {"cause", requested(play, "casue")},
                  {"isAuto", "0"},
                  {"is_initial", flag(point != 0)},
              });
  MirvoMacAnalytics::sharedInstance()->collectCOrvaPlayEndEventDic(record);
  return record;
}
