#pragma once

#include <QObject>
#include <QVariant>

#include <cstdint>
#include <memory>
#include <utility>

class MXEnginePlayerItem;

// What modules may read of the core player. A dictionary is empty when there is none.
class MXEngineCoreReadings {
 public:
  virtual ~MXEngineCoreReadings() = default;

  virtual uint64_t scheme() const { return 0; }
  virtual uint64_t quality() const { return 0; }
  virtual bool isFeedMode() const { return false; }
  virtual bool isShuttleOn() const { return false; }
  // Seconds up to where the play ends.
  virtual double tailDuration() const { return 0; }
  // Keeps the native statistics, for the next of these three.
  virtual void getPlayerInfoBeforeDestroy() {}
  virtual QVariantMap getVideoInformation() const { return {}; }
  virtual QVariantMap getVideoDownloadInfo() const { return {}; }
  virtual QVariantMap getVideoFlowInfo() const { return {}; }
};

// The play as modules see it. Times are seconds. Main thread only.
class MXEnginePlayState : public QObject {
  Q_OBJECT

 public:
  enum StreamType { kPlainStream = 0, kRtmpeStream = 2, kPeerStream = 3, kFreeFlowStream = 4 };

  // Never null.
  virtual MXEngineCoreReadings* player() = 0;

  bool isLoading() const { return mIsLoading; }
  void setIsLoading(bool loading);
  bool isSeeking() const { return mIsSeeking; }
  void setIsSeeking(bool seeking);
  bool isPausing() const { return mIsPausing; }
  void setIsPausing(bool pausing);

  // True for the first reader of a play only.
  bool firstPlay() { return std::exchange(mFirstPlay, false); }
  void setFirstPlay(bool first) { mFirstPlay = first; }

  QString vid;
  QString showId;
  QString quality;
  QVariantMap upsInfo;  // the answer's data object
  std::shared_ptr<const MXEnginePlayerItem> playItem;
  QString currentKeyUrl;
  QString currentFileId;
  bool isLivePlay = false;
  bool isLocalPlay = false;
  bool isAdOnline = false;
  double currentTime = 0;
  double seekGoalTime = 0;
  int64_t dropFrameCounts = 0;

  // Of ways to play that this engine does not have.
  int videoStreamType = kPlainStream;
  uint64_t sourceType = 0;
  bool isTimeShifting = false;
  bool isPlayAndDownload = false;
  bool isAutoQuality = false;
  bool isFeedPlayWithVid = false;
  bool feedUseShuttle = false;
  double clickBackTime = 0;  // since 1970
  int64_t playCodeOnClickBack = 0;
  double loading2backtime = 0;
  int64_t offlineAdTimeOutStatus = 0;
  QString currentSliceId;
  QString currentServerMd5;
  QString seekUserActionRecord;

 signals:
  void isLoadingChanged(bool loading);
  void isSeekingChanged(bool seeking);
  void isPausingChanged(bool pausing);

 private:
  bool mIsLoading = false;
  bool mIsSeeking = false;
  bool mIsPausing = false;
  bool mFirstPlay = false;
};
