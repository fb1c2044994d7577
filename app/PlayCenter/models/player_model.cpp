/*
 * Holds what is known of the video being played. parseOnlineVideo keeps the latest answer in
 * upsDic and copies the lasting parts into upsMediaInfo. Getters that read upsDic thus know the
 * latest answer alone, while upsMediaInfo still has what earlier ones told, until resetPlayerModel
 * is called. The parse methods read through value, text and number, and the two take methods leave
 * a field alone when its value is missing.
 */
#include "app/PlayCenter/models/player_model.h"

#include <QFile>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr char kTaskHistory[] = "taskjson";

// Works on whole code points, since a format character beyond 16 bits would be missed as two
// surrogates. Line breaks go as well: between JSON tokens they mean nothing, and inside a text
// they would make the parsing fail.
QString withoutControlCharacters(const QString& text) {
  QList<uint> characters = text.toUcs4();
  characters.removeIf([](char32_t character) {
    const QChar::Category category = QChar::category(character);
    return category == QChar::Other_Control || category == QChar::Other_Format;
  });
  const std::u32string rest(characters.begin(), characters.end());
  return QString::fromStdU32String(rest);
}

QualityDic qualityLists(const QVariantMap& streamTypes) {
  static const QStringList kOffered = {"3gphd",   "flvhd",       "mp4hd",       "mp4hd2",
                                       "mp4hd3",  "hls4hd2_sdr", "hls4hd3_sdr", "cmaf4ld",
                                       "cmaf4sd", "cmaf4hd",     "cmaf4hd2",    "cmaf4hd3"};
  QualityDic lists;
  // A language gets an entry with its first usable quality, so one without any is absent, not
  // empty. Several stream types may give the same quality, which is listed once, in the order of
  // its first type.
  for (const auto [language, types] : streamTypes.asKeyValueRange()) {
    for (const QVariant& type : types.toList()) {
      if (!kOffered.contains(MVHD_asString(type))) continue;
      const QString param = VideoQualityTool::stream2QualityParam(type.toString());
      if (!param.isEmpty() && !lists.value(language).contains(param)) lists[language] << param;
    }
  }
  return lists;
}

QVariantList downloadTasks() {
  // The older place counts only while the new one has no file, so that a leftover there cannot
  // replace newer tasks.
  if (!QFile::exists(NUVFileHelper::applicationSupportFileAppendingFilename(kTaskHistory))) {
    const QString older = NUVFileHelper::homeDirectoryAppendingFilename(kTaskHistory);
    if (QFile::exists(older))
      NUVFileHelper::moveToApplicationSupportWithFilePath(older, kTaskHistory);
  }
  return NUVFileHelper::unarchivedObjectFromApplicationSupportWithFileName(kTaskHistory).toList();
}

}  // namespace

// Whether the play is wireless outlives the video; the other members return to their initial
// values.
void PlayerModel::resetPlayerModel() {
  const bool wireless = isWireless;
  *this = {};
  isWireless = wireless;
}

void PlayerModel::setCurrentLang(const QString& lang) {
  mCurrentLang = lang;
  // A null language clears the current one but leaves the request's "lang" as it was.
  if (!lang.isNull()) playParam["lang"] = lang;
}

// False means that there is nothing to play, but unless the text was null, upsDic has been
// replaced by then, and the error may have been taken. An error beside a "video" does not stop the
// parsing. An error code from an earlier answer stays when a later one has none, so success is
// told by the result and not by an empty code.
bool PlayerModel::parseOnlineVideo(const QString& json) {
  if (json.isNull()) return false;
  upsDic = toDictionary(withoutControlCharacters(json)).toMap();
  if (upsDic.isEmpty()) return false;
  const auto has = [this](const char* node) { return isDictionary(upsDic.value(node)); };

  // The code may come as a text or as a number; the second call covers the number.
  takeText(upsMediaInfo.errorCode, "error", "code");
  takeNumberAsText(upsMediaInfo.errorCode, "error", "code");
  takeText(upsMediaInfo.errorDescription, "error", "note");
  if (has("error") && !has("video")) return false;

  if (has("video")) parseVideo();
  if (has("show")) {
    parseShow();
  } else {
    // Cleared, unlike the other fields of the show, so that a video without a show does not seem
    // to belong to the one before.
    upsMediaInfo.showEncodeid = QString();
  }
  if (isArray(upsDic.value("stream"))) upsMediaInfo.stream = upsDic.value("stream").toList();
  if (has("dvd")) parseLangInfoByDvd();
  parseRights();
  return true;
}

void PlayerModel::parseVideo() {
  UpsMediaInfoModel& info = upsMediaInfo;
  takeText(info.videoPlayInfoShowTitle, "video", "title");
  if (const QVariant seconds = number("video", "seconds"); seconds.isValid())
    info.duration = MVHD_asDouble(seconds);
  takeText(info.encodeid, "video", "encodeid");
  takeNumberAsText(info.numid, "video", "id");
  if (videoCategoryid().isValid()) info.categoryid = MVHD_asLongLong(videoCategoryid());
  takeText(info.userid, "video", "userid");
  if (const QVariant type = value("video", "type"); isArray(type) && !type.toList().isEmpty()) {
    info.type = type.toStringList();
    // Once set, the flag stays until the model is reset, even if a later answer's types lack it.
    info.isChannelVipVideo |= info.type.contains("channel_vip");
  }
  // Replaced even when the answer has no "stream_types"; the qualities are then empty.
  info.qualityDic = qualityLists(value("video", "stream_types").toMap());
}

void PlayerModel::parseShow() {
  UpsMediaInfoModel& info = upsMediaInfo;
  // The later key wins: a huge picture replaces the big one, and an empty address replaces
  // nothing.
  for (const char* key : {"show_thumburl_big_jpg", "show_thumburl_huge"}) {
    if (const QString url = textOf(value("show", key)); !url.isEmpty()) info.img = url;
  }
  takeText(info.showEncodeid, "show", "encodeid");
  takeNumberAsText(info.numSid, "show", "id");
  if (videoShowVideoType().isValid()) info.curShowDetailType = MVHD_asInt(videoShowVideoType());
  info.showcategory = value("show", "showcategory");
}

// The three language tables are rebuilt together from one answer, so they do not mix the languages
// of two videos.
void PlayerModel::parseLangInfoByDvd() {
  UpsMediaInfoModel& info = upsMediaInfo;
  info.langDicByVid.clear();
  // A default for answers that do not list this language. An entry of that name with a known code
  // replaces it, since langArray does not hold the name yet.
  info.langCodeDic = {{"国语", "default"}};
  info.langArray.clear();
  for (const QVariant& entry : value("dvd", "audiolang").toList()) {
    const QString name = MVHD_stringValueForKey(entry, "lang");
    const QString code = MVHD_stringValueForKey(entry, "langcode");
    const QString vid = MVHD_stringValueForKey(entry, "vid");
    if (name.isNull() || code.isNull() || vid.isNull()) continue;
    // Stored before the code is checked: videoListSeq needs the ids of all versions, even of those
    // whose code is unknown. Below, the first entry of a name decides its code.
    info.langDicByVid[vid] = name;
    if (!VideoLangTool::allLangCodes().contains(code) || info.langArray.contains(name)) continue;
    info.langArray << name;
    info.langCodeDic[name] = code;
  }
  VideoLangTool::sharedInstance()->updateLangDicCode(info.langCodeDic);
}

void PlayerModel::parseRights() {
  UpsMediaInfoModel& info = upsMediaInfo;
  // As with the error code, the time is taken from a text or from a number.
  takeText(info.trialTime, "trial", "time");
  takeNumberAsText(info.trialTime, "trial", "time");
  if (const QVariant flag = number("controller", "download_disable"); flag.isValid())
    info.downloadDisable = booleanOf(flag);
  if (const QVariant flag = number("fee", "paid"); flag.isValid()) info.isPaid = booleanOf(flag);
  takeNumberAsText(info.ownChannelId, "fee", "own_channel_id");
  if (const QVariant types = value("fee", "paid_type"); isArray(types) && !types.toList().isEmpty())
    info.paidType = types.toList();
}

// Returns the first task that shares the request's playlist or show. Both keys are tried on one
// task before the next task is looked at, so an earlier task with the same show wins over a later
// one with the same playlist.
std::optional<QVariantMap> PlayerModel::parseDownloadVideo(const QVariantMap& request) const {
  for (const QVariant& task : downloadTasks()) {
    for (const char* key : {"fid", "showid"}) {
      const QString id = MVHD_asString(request.value(key));
      // Without this check, a request that lacks an id would match a task that lacks it too.
      if (!id.isEmpty() && id == MVHD_stringValueForKey(task, key)) return task.toMap();
    }
  }
  return {};
}

// A downloaded film has its subtitles as files beside it; other plays take them from the latest
// answer.
QList<OfferedSubtitle> PlayerModel::subtitlesOutside() const {
  return playType == PlayType::Downloaded
             ? downloadedSubtitles(MVHD_stringValueForKey(playParam, "filepath"))
             : subtitlesIn(upsDic);
}

QList<OfferedSubtitle> PlayerModel::subtitles() const {
  // Those outside come first, so subtitleLike prefers them to a track of the same name or
  // language.
  return subtitlesOutside() + subtitlesIn(tracks);
}

// The language chosen in the model goes before the parameter. Both are names such as "粤语", which
// the table turns into codes; a name that it lacks gives "guoyu".
QString PlayerModel::getStreamLangCode(const QString& lang) const {
  return upsMediaInfo.langCodeDic.value(mCurrentLang.isEmpty() ? lang : mCurrentLang, "guoyu");
}

QVariantMap PlayerModel::getProjVideoStream(const QString& quality, const QString& lang) const {
  return chooseStream(upsMediaInfo.stream, quality, getStreamLangCode(lang));
}

QVariantMap PlayerModel::nextVideo() const {
  if (isLocalPlayType()) return {{"type", "local"}};
  if (!isOnlinePlayType()) return {};
  QVariantMap next{{"type", "online"}};
  MVHD_setObject(next, videosNextVid(), "vid");
  return next;
}

QString PlayerModel::encodevid() const {
  const QString id = text("video", "encodeid");
  // Until an answer tells the id, the one that was asked for has to do.
  return id.isNull() ? MVHD_stringValueForKey(playParam, "vid") : id;
}

QString PlayerModel::videosNextVid() const {
  return MVHD_asString(MVHD_safeObjectForKey(value("videos", "next"), "encodevid"));
}

QVariant PlayerModel::videoListSeq(const QString& encodeid) const {
  if (encodeid.isEmpty()) return {};
  const QMap<QString, QString>& languages = upsMediaInfo.langDicByVid;
  for (const QVariant& entry : value("videos", "list").toList()) {
    const QString listed = MVHD_stringValueForKey(entry, "encodevid");
    // langDicByVid holds the versions of one video in its languages. If both ids are in it, they
    // are the same episode, though the list names just one of them.
    if (listed == encodeid || (languages.contains(encodeid) && languages.contains(listed)))
      return MVHD_safeObjectForKey(entry, "seq");
  }
  return {};
}

int32_t PlayerModel::videoSeq() const {
  return MVHD_asInt(videoListSeq(text("video", "encodeid")));
}

QString PlayerModel::videoAlbumid() const {
  // In order of preference: the album of the answer, then the request's playlist under either of
  // its keys.
  for (const QString& id : {textOf(number("album", "id")), MVHD_stringValueForKey(playParam, "fid"),
                            MVHD_stringValueForKey(playParam, "f")}) {
    if (!id.isNull()) return id;
  }
  return {};
}

std::optional<QStringList> PlayerModel::videoShowkind() const {
  const QVariant kinds = value("show", "showkind");
  if (!isArray(kinds) || kinds.toList().isEmpty()) return {};
  return kinds.toStringList();
}

QVariant PlayerModel::value(const char* node, const char* key) const {
  return MVHD_safeObjectForKey(upsDic.value(node), key);
}

QString PlayerModel::text(const char* node, const char* key) const {
  return MVHD_asString(value(node, key));
}

// A number written as a text does not count: "seconds":"7" gives an invalid value, and the field
// keeps what it had.
QVariant PlayerModel::number(const char* node, const char* key) const {
  const QVariant found = value(node, key);
  return isNumber(found) ? found : QVariant();
}

void PlayerModel::takeText(QString& field, const char* node, const char* key) const {
  // Null stands for a missing value; an empty text that is not null does replace the field.
  if (const QString found = text(node, key); !found.isNull()) field = found;
}

void PlayerModel::takeNumberAsText(QString& field, const char* node, const char* key) const {
  if (const QVariant found = number(node, key); found.isValid()) field = textOf(found);
}
