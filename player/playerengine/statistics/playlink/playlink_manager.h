#pragma once

#include <QStringList>

#include "player/playerengine/statistics/playlink/error_records.h"

// Follows plays from their play information through their errors and stalls. When errors pile up it
// tests the connection and leaves one report. Main thread only.
class MXPlaylinkManager {
 public:
  static MXPlaylinkManager* sharedInstance();

  // While it is off, nothing is recorded.
  bool playlinkVantorSwitcher() const;
  bool zlogVantorSwitcher() const;

  // Opens a new entry.
  void playlinkUpdateUPSInfo(MXPlaylinkErrorInfo exchange);
  // Any of them may be null.
  void playlinkErrorReceived(const QBRequestErrInfo* requestError,
                             const QBVideoPlayErrInfo* playError,
                             const QBVideoPlayErrStatisticsInfo* statistics);
  void playlinkImpairmentReceived(const QBMediaBaseInfo& info,
                                  const QBImpairmentStatisticsInfo& statistics);

  // Of the current entry; "disable" while the switch is off. The detail holds secrets.
  QString playlinkErrorInfoDetail() const;
  QString playlinkErrorInfoCode() const;
  // The address of the answer's first segment, or the empty text.
  QString playlinkCDNSegsInfo() const;
  // Null while the list is empty; good until the list changes.
  const MXPlaylinkErrorObject* currentPlaylinkErrorObject() const;
  void removeUnusedPlaylink();

  void uploadPlaylinkInfo();
  void uploadZlogToAbird(const QString& errorCode) const;

  static QString convertNilString(const QVariant& value);
  static QVariant convertNilObject(const QVariant& value);
  static QString combineImpairmentInfo(const QBMediaBaseInfo& info,
                                       const QBImpairmentStatisticsInfo& statistics);
  QString combineDetailDesc(const MXPlaylinkErrorObject& entry) const;
  QString combineCode(const MXPlaylinkErrorObject& entry) const;

  QList<MXPlaylinkErrorObject> errorArray;  // the oldest first
  std::shared_ptr<const MXPlaylinkErrorInfo> latestPlaylinkErrorInfo;
  bool isUploading = false;                // errors and stalls are ignored meanwhile
  QStringList impairmentInfoMutableArray;  // the last three
  QString cdnSegsURLString;

 private:
  void finishReport(const MXPlaylinkErrorObject& entry, const QString& evidence);
};

// A setting of the group "play_link_config".
int64_t playlinkSetting(const char* key, int64_t defaultValue);
