#pragma once

#include <QStringList>
#include <QVariantMap>

#include <cstdint>
#include <optional>

struct NUVLocalPlayRecord;

// One entry of the play history: from the service, the local database or the video now playing.
// A text that it lacks is null.
struct NUVPlayLogItemModel {
  static NUVPlayLogItemModel initWithLocalPlayRecord(const NUVLocalPlayRecord& record);
  // From an entry of the service's list. What is missing or of another kind stays empty.
  static NUVPlayLogItemModel initWithDictionary(const QVariantMap& entry);

  // A history holds one entry for a video, and one that stands for a whole show. This is the place
  // of the one that the item replaces, and that its deletion removes; -1 when there is none.
  qsizetype entryIn(const QList<NUVPlayLogItemModel>& history) const;
  // Where playing goes on, in seconds: at the start when the video was watched to its end.
  int64_t resumePoint() const;
  // The share of `duration` that `currentTime` has reached, in percent; it can pass 100.
  int32_t watchPercentage() const;

  QString showName;
  QString videoTitle;
  QString img;
  QString subtitle;
  QString rcTitle;
  QString videoid;
  QString showid;
  QString albumid;
  QString langName;     // a language code
  QString currentTime;  // milliseconds, in decimal
  int64_t point = 0;    // seconds
  int32_t totolEpisode = 0;
  int32_t duration = 0;  // seconds
  int32_t showSeq = 0;
  int32_t showVidoeStage = 0;
  int64_t lastUpdateTimestamp = 0;  // seconds since 1970
  QString quality;
  std::optional<QStringList> showKind;
  int64_t tp = 0;  // 1: it stands for the whole show
  QString cg;
  int64_t playpercent = 0;
  QVariantMap playParam;
  // Of the show that is playing. They keep their ids when a show gets a new one with its new name.
  QStringList episodes;
};

// The service's answer with a user's history.
struct NUVPlayLogDataModel {
  // Nothing, and a text in `mappingError`, when "results" is there but no list of objects.
  static std::optional<NUVPlayLogDataModel> initWithDictionary(const QVariantMap& answer,
                                                               QString* mappingError = nullptr);

  int64_t error = 0;
  QList<NUVPlayLogItemModel> results;
};
