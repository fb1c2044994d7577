/*
 * Turns a play-information answer, or a finished download, into the record of the current video.
 * parseOnlineVideo() clears the old record, stops early on an answer without usable data, and
 * otherwise lets the private parse methods fill onlineVideoInfo before it posts the notification.
 * The card list outlives a change of video as long as the show stays the same. The stream getters
 * read what was parsed and have fallbacks for when there is nothing.
 */
#include "app/DownloadCenter/records/video_play_info.h"

#include "app/PlayCenter/video_tools/quality_tool.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

// A missing or non-numeric value comes back as an invalid variant, which toBool() reads as false.
QVariant numberOf(const QVariant& node, const char* key) {
  const QVariant value = MVHD_safeObjectForKey(node, key);
  return isNumber(value) ? value : QVariant();
}

QString textIn(const QVariant& node, const char* key) {
  return MVHD_asString(MVHD_safeObjectForKey(node, key));
}

// Maps each audio language to its qualities, in the order in which the streams name them. Two
// stream types with the same param count once. value() inserts nothing, so a language without an
// offered quality gets no entry.
QualityDic qualityLists(const QVariantList& streams) {
  static const QStringList kOffered{"3gphd", "flvhd", "mp4hd", "mp4hd2", "mp4hd3"};
  QualityDic lists;
  for (const QVariant& stream : streams) {
    const QString language = textIn(stream, "audio_lang");
    const QString type = textIn(stream, "stream_type");
    if (language.isNull() || !kOffered.contains(type)) continue;
    const QString param = VideoQualityTool::stream2QualityParam(type);
    if (!param.isEmpty() && !lists.value(language).contains(param)) lists[language] << param;
  }
  return lists;
}

bool isKnownLanguage(const QString& name) {
  static const QStringList kNames{"国语",     "粤语",     "川话",     "台湾",  "闽南", "英语",
                                  "日语",     "韩语",     "印度",     "俄语",  "法语", "德语",
                                  "意大利语", "西班牙语", "葡萄牙语", "泰国语"};
  return kNames.contains(name);
}

LangCodeDic defaultLangCodes() { return {{"国语", "default"}}; }

}  // namespace

VideoPlayInfo* VideoPlayInfo::sharedInstance() {
  static auto* info = new VideoPlayInfo;
  return info;
}

void VideoPlayInfo::resetVideoPlayInfo() {
  errorCode.clear();
  errorDescription.clear();
  onlineVideoInfo.reset();
  lang.clear();
  langDicByVid.clear();
  videoPlayInfoShowTitle.clear();
}

void VideoPlayInfo::parseOnlineVideo(const QString& json) {
  // Comes before the checks, so that an answer that fails leaves nothing of the previous video
  // behind.
  resetVideoPlayInfo();
  const QVariant node = MVHD_dictionaryValueForKey(toDictionary(json), "data");
  if (!node.isValid()) return;
  const QVariantMap data = node.toMap();
  if (const QVariant error = data["error"]; isDictionary(error)) {
    errorCode = MVHD_safeObjectForKey(error, "code");
    errorDescription = presentText(MVHD_stringValueForKey(error, "note"));
    // An error alone ends here, with onlineVideoInfo empty and no notification. With a video
    // beside it, the error is kept and parsing goes on.
    if (!isDictionary(data["video"])) return;
  }

  // The parse methods dereference this optional without a check, so it must hold a value before
  // the first of them runs.
  onlineVideoInfo.emplace();
  parseVideo(data["video"].toMap());
  parseShow(data["show"]);
  onlineVideoInfo->stream = MVHD_arrayValueForKey(data, "stream").toList();
  onlineVideoInfo->qualityDic = qualityLists(onlineVideoInfo->stream);
  if (isDictionary(data["dvd"])) parseLanguages(data["dvd"]);
  parseRights(data);
  // Posted last, so that receivers find the record complete.
  kit::Notifications::post(kVideoPlayInfoParsedNotification, data);
}

void VideoPlayInfo::parseVideo(const QVariantMap& video) {
  OnlineVideoItemObjInfo& info = *onlineVideoInfo;
  videoPlayInfoShowTitle = textIn(video, "title");
  info.img = textIn(video, "img_hd");
  info.during = textIn(video, "seconds");
  info.encodeid = textIn(video, "encodeid");
  info.numid = textOf(numberOf(video, "id"));
  info.categoryid = MVHD_asLongLong(numberOf(video, "category_id"));
  info.userid = MVHD_stringValueForKey(video, "userid");
  info.type = MVHD_arrayValueForKey(video, "type").toStringList();
  info.isChannelVipVideo = info.type.contains("channel_vip");
}

void VideoPlayInfo::parseShow(const QVariant& show) {
  OnlineVideoItemObjInfo& info = *onlineVideoInfo;
  info.showEncodeid = textIn(show, "encodeid");
  // Has to compare before the next line overwrites the old id. Cards are kept only while the show
  // stays the same.
  if (oldShowEncodeid.isNull() || oldShowEncodeid != info.showEncodeid) cardList.reset();
  oldShowEncodeid = info.showEncodeid;
  info.numSid = textOf(numberOf(show, "id"));
  // Without a number here, curShowDetailType keeps its initial 1.
  if (const QVariant type = numberOf(show, "video_type"); type.isValid()) {
    info.curShowDetailType = MVHD_asInt(type);
  }
  info.showcategory = MVHD_stringValueForKey(show, "showcategory");
}

void VideoPlayInfo::parseLanguages(const QVariant& dvd) {
  OnlineVideoItemObjInfo& info = *onlineVideoInfo;
  const QVariant entries = MVHD_arrayValueForKey(dvd, "audiolang");
  if (!entries.isValid()) info.langCodeDic = defaultLangCodes();
  for (const QVariant& entry : entries.toList()) {
    const QString name = MVHD_stringValueForKey(entry, "lang");
    const QString code = MVHD_stringValueForKey(entry, "langcode");
    const QString vid = MVHD_stringValueForKey(entry, "vid");
    if (name.isNull() || code.isNull() || vid.isNull()) continue;
    // Recorded even for a language that isn't known or is a repeat; langArray and langCodeDic take
    // neither.
    langDicByVid[vid] = name;
    if (!isKnownLanguage(name) || info.langArray.contains(name)) continue;
    info.langArray << name;
    // Gives 国语 a code even if the answer doesn't list it. With 粤语 as "yue" alone, the result is 国语
    // to "default" and 粤语 to "yue"; if 国语 is listed, its own code replaces "default" below.
    if (info.langCodeDic.isEmpty()) info.langCodeDic = defaultLangCodes();
    info.langCodeDic[name] = code;
  }
}

void VideoPlayInfo::parseRights(const QVariantMap& data) {
  OnlineVideoItemObjInfo& info = *onlineVideoInfo;
  const QVariant fee = data["fee"];
  info.trialTime = MVHD_stringValueForKey(data["trial"], "time");
  info.download_disable = numberOf(data["controller"], "download_disable").toBool();
  info.isPaid = numberOf(fee, "paid").toBool();
  info.ownChannelId = textOf(numberOf(fee, "own_channel_id"));
  info.paidType = MVHD_arrayValueForKey(fee, "paid_type").toList();
}

void VideoPlayInfo::parseLocalAllVideo(const VideoItem* video) {
  resetVideoPlayInfo();
  // Emptied ahead of the null check, so that a null video leaves no entries of an earlier task.
  if (localVideoList) localVideoList->listLocalCard.clear();
  if (!video) return;
  if (!localVideoList) localVideoList.emplace();
  localVideoList->parsePage(*video, 0);
  const TaskPtr task = video->task.lock();
  // A task that no longer exists leaves a null id, which makes the next parseShow() drop the
  // cards.
  oldShowEncodeid = task ? task->showid : QString();
}

QString VideoPlayInfo::getStreamLangCode(const QString& name) const {
  const LangCodeDic codes = onlineVideoInfo ? onlineVideoInfo->langCodeDic : LangCodeDic();
  // With 国语 to "default" as the only entry and `lang` empty, the name 国语 gives "default" and 粤语
  // falls back to "guoyu".
  return codes.value(lang.isEmpty() ? name : lang, "guoyu");
}

QVariantMap VideoPlayInfo::getProjVideoStream(const QString& quality,
                                              const QString& langName) const {
  if (!onlineVideoInfo) return {};
  return chooseStream(onlineVideoInfo->stream, quality, getStreamLangCode(langName));
}
