#pragma once

#include <optional>

#include "app/DownloadCenter/records/cards_info.h"
#include "app/DownloadCenter/records/local_card_list.h"
#include "app/PlayCenter/models/media_info_model.h"
#include "app/PlayCenter/models/play_request.h"

// With the answer's data object.
inline constexpr char kVideoPlayInfoParsedNotification[] = "kVideoPlayInfoParsedNotification";

// What the service's play information tells about a video.
struct OnlineVideoItemObjInfo {
  QString encodeid;
  QString numid;
  int32_t curPlayType = 0;
  int32_t curShowDetailType = 1;
  QString showcategory;
  QStringList type;
  QString img;
  QString during;  // seconds
  int64_t categoryid = 0;
  QString showEncodeid;
  QString numSid;
  QVariantList stream;
  QualityDic qualityDic;
  LangCodeDic langCodeDic;
  QStringList langArray;
  QString trialTime;
  bool isPaid = false;
  bool download_disable = false;
  QVariantList paidType;
  bool isChannelVipVideo = false;
  QString ownChannelId;
  QString userid;
};

// An online video with the show or playlist that it belongs to. The shared record is that of the
// current video; each add-download window has one of its own.
class VideoPlayInfo {
 public:
  static constexpr int32_t kPlaylistDownload = 2;

  static VideoPlayInfo* sharedInstance();

  bool isOnlinePlayType() const {
    return playType >= PlayType::Online && playType < PlayType::Downloaded;
  }
  bool isLocalPlayType() const {
    return playType == PlayType::Downloaded || playType == PlayType::LocalFile;
  }

  // What tells of the show, the playlist and the cards stays.
  void resetVideoPlayInfo();
  // Takes a whole play-information answer.
  void parseOnlineVideo(const QString& json);
  // Lists the finished videos of that video's task; none for null.
  void parseLocalAllVideo(const VideoItem* video);

  // `name` counts only while `lang` is empty.
  QString getStreamLangCode(const QString& name) const;
  QVariantMap getProjVideoStream(const QString& quality, const QString& langName) const;

  PlayType playType = PlayType::None;
  QVariant errorCode;
  QString errorDescription;
  std::optional<OnlineVideoItemObjInfo> onlineVideoInfo;
  QString lang;
  QMap<QString, QString> langDicByVid;
  QString videoPlayInfoShowTitle;
  QString videoPlayInfoTitle;  // of the download task that was opened last
  std::optional<MPCardsInfo> cardList;
  QString oldShowEncodeid;  // whose cards these are
  std::optional<LocalCardList> localVideoList;
  QString fid;
  QString showTitle;
  QString category;
  bool paid = false;
  int32_t curDownloadType = 0;

 private:
  void parseVideo(const QVariantMap& video);
  void parseShow(const QVariant& show);
  void parseLanguages(const QVariant& dvd);
  void parseRights(const QVariantMap& data);
};
