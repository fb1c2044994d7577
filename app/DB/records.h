#pragma once

#include <QByteArray>
#include <QString>

#include <cstdint>

// Plain copies of the database's rows. A null text or byte array is a null there.

// A played online video, in a guest's history.
struct NUVLocalPlayRecord {
  QString showName;
  QString showImage;
  QString rcTitle;
  QString showSubtitle;
  QString lang;
  QString showid;
  QString videoTitle;
  QString fid;
  QString videoid;
  QString category;
  QString quality;
  int32_t totalEpisode = 0;
  int32_t watchPercentage = 0;
  int32_t playPoint = 0;     // milliseconds
  int32_t playDuration = 0;  // seconds
  int32_t showSeq = 0;
  int32_t showVidoeStage = 0;
  int64_t lastUpdateTimestamp = 0;  // seconds since 1970
  int32_t tp = 0;                   // 1: it stands for the whole show
  QByteArray playParam;             // JSON
};

// What the player remembers of a local file.
struct NUVLocalFilePlayRecord {
  QString fileTitle;
  QString subtitlesPath;
  int64_t lastUpdateTimestamp = 0;  // seconds since 1970
  int64_t subtitleOffsetTime = 0;   // milliseconds
};

// What the viewer has chosen of a film's own tracks. Tracks are counted from 0.
struct NUVFilmTrackRecord {
  static constexpr int32_t kNone = -1;

  int32_t soundTrack = kNone;
  int32_t subtitleTrack = kNone;
  int32_t subtitlesOff = 0;
  int64_t subtitleOffsetTime = 0;  // milliseconds; of subtitles that are no chosen file
  QString offeredSubtitles = {};   // the name, when they come with the film but not inside it
};

// The first pages of a content channel.
struct RLMCMSData {
  QString channel;
  QByteArray jsonData;
  int64_t updateTimeStamp = 0;  // seconds since 1970
  int32_t savedPage = 0;        // the last page that jsonData holds
};
