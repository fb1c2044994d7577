#pragma once

#include <optional>

#include "app/PlayCenter/models/film_subtitles.h"
#include "app/PlayCenter/models/media_info_model.h"
#include "app/PlayCenter/models/play_request.h"
#include "media/player_types/film_tracks.h"

// The play in progress: its request, its choices and its play information. Main thread only.
class PlayerModel {
 public:
  // Leaves only `isWireless`.
  void resetPlayerModel();
  bool isOnlinePlayType() const {
    return playType >= PlayType::Online && playType < PlayType::Downloaded;
  }
  bool isLocalPlayType() const {
    return playType == PlayType::Downloaded || playType == PlayType::LocalFile;
  }

  // A language's name. It also becomes the "lang" of the play parameters.
  void setCurrentLang(const QString& lang);
  QString currentLang() const { return mCurrentLang; }

  // Takes the data object of a play-information answer. False when it tells of no video.
  bool parseOnlineVideo(const QString& json);
  // The download task with the request's "fid" or "showid".
  std::optional<QVariantMap> parseDownloadVideo(const QVariantMap& request) const;

  // `lang` counts only while there is no current language.
  QString getStreamLangCode(const QString& lang) const;
  QVariantMap getProjVideoStream(const QString& quality, const QString& lang) const;
  QVariantMap nextVideo() const;

  // Of the answer. What is missing or of another kind is the null text or an invalid value.
  QString encodevid() const;
  QString videoTitle() const { return text("video", "title"); }
  QString videoCtype() const { return text("video", "videoCtype"); }
  QString videoUserid() const { return text("video", "userid"); }
  QVariant videoCategoryid() const { return number("video", "category_id"); }
  QString videosNextVid() const;
  // Also for the id of another language than the list's.
  QVariant videoListSeq(const QString& encodeid) const;
  int32_t videoSeq() const;
  int32_t totalUpdatedSeqCount() const { return 0; }
  QString videoAlbumid() const;
  QVariant videoAlbumTotal() const { return number("album", "total"); }
  QString videoShowid() const { return text("show", "encodeid"); }
  QVariant videoShowTitle() const { return value("show", "title"); }
  QVariant videoShowTotal() const { return number("show", "episode_total"); }
  QVariant videoShowVideoType() const { return number("show", "video_type"); }
  QString videoShowCategory() const { return text("show", "showcategory"); }
  std::optional<QStringList> videoShowkind() const;
  QString videoShowCopyright() const { return text("show", "copyright"); }
  QVariant videoShowStage() const { return number("show", "stage"); }
  // What the service offers, what lies beside a downloaded film, and what is inside a file.
  QList<OfferedSubtitle> subtitles() const;
  // The same without what is inside.
  QList<OfferedSubtitle> subtitlesOutside() const;
  // Where the service names languages, each has a stream of its own.
  bool offersFilmSound() const { return upsMediaInfo.langArray.isEmpty() && !tracks.empty(); }

  PlayType playType = PlayType::None;
  // The request as it came. Only its "lang" follows the play.
  QVariantMap playParam;
  QVariantMap upsDic;
  UpsMediaInfoModel upsMediaInfo;
  std::vector<FilmTrack> tracks;  // inside the file that plays
  QString currentQuality;
  QString wantedLang;       // a code, which the film may lack
  bool isWireless = false;  // cast to another device

 private:
  QVariant value(const char* node, const char* key) const;
  QString text(const char* node, const char* key) const;
  QVariant number(const char* node, const char* key) const;
  // These leave the field as it is when the answer has no such value.
  void takeText(QString& field, const char* node, const char* key) const;
  void takeNumberAsText(QString& field, const char* node, const char* key) const;
  void parseVideo();
  void parseShow();
  void parseLangInfoByDvd();
  void parseRights();

  QString mCurrentLang;
};
