#pragma once

#include <QList>

#include <optional>

#include "app/DB/records.h"

struct NUVPlayLogItemModel;

// A guest's play history and the subtitles of local files, in the application's database. Any
// thread may call. An id that is absent or empty matches no record.
class NUVRealmFetcher {
 public:
  static NUVRealmFetcher* sharedInstance();

  // At launch, before all else. Replaces a damaged file, and keeps one that only can't be opened.
  void setup();
  // Removes, on a thread of the pool, history that is older than 30 days or has no video.
  void cleanInvalidLocalRecords();

  // Replaces the video's record, and the show's if the item stands for the whole show.
  NUVLocalPlayRecord addOrUpdateLocalPlayerRecordWithPlayLogModel(const NUVPlayLogItemModel& item);
  // Removes the record that an add of the item would replace.
  void deleteLocalPlayerRecordWithPlayLogModel(const NUVPlayLogItemModel& item);
  // Newest first; a count of 0 or less means all.
  QList<NUVLocalPlayRecord> localRecordsWithCount(int32_t count);
  // The same for whole shows of the last 7 days. Nothing without a category.
  std::optional<QList<NUVLocalPlayRecord>> localShowRecordsWithCount(int32_t count,
                                                                     const QString& category);

  // The delay starts at 0 again.
  NUVLocalFilePlayRecord addOrUpdateLocalFilePlayWithTitle(const QString& title,
                                                           const QString& subtitlePath);
  // In milliseconds. Does nothing for a file without a record.
  void updateSubtitleOffset(float offset, const QString& title);
  // Null and 0 for a file without a record.
  QString subtitlesPathForFileTitle(const QString& title);
  int64_t subtitleOffsetForFilePath(const QString& title);

  // `film` is any name that no other film has. Nothing chosen for a film without a record.
  NUVFilmTrackRecord tracksOfFilm(const QString& film);
  void saveTracksOfFilm(const QString& film, const NUVFilmTrackRecord& tracks);
};
