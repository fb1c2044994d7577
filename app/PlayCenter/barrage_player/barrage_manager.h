#pragma once

#include <QObject>

#include <functional>
#include <memory>

#include "app/PlayCenter/barrage_engine/barrage_descriptor.h"
#include "app/PlayCenter/barrage_models/data_store.h"
#include "app/PlayCenter/barrage_service/barrage_service.h"

class BarrageRenderer;

// Joins one video to the comment service and to the renderer: it fetches the comments by the
// minute, shows each at its second, and sends the viewer's. Main thread only.
class MVBarrageManager : public QObject {
 public:
  enum class Status { Idle = 0, Paused = 3, Ready = 4 };

  explicit MVBarrageManager(const std::optional<MVBarrageUser>& currentUser);
  ~MVBarrageManager() override;

  void setCurrentUser(const std::optional<MVBarrageUser>& user);
  void createDMWithVid(const QString& vid, const QList<MVBarrageAdvertisementInfo>& advertisements,
                       bool isLocalVideo);
  void startBarrage();
  void pauseBarrage();
  void resumeBarrage();
  void enableControl() { setViewVisible(true); }
  void disableControl() { setViewVisible(false); }
  void setIsDisplayDM(bool display);
  void setIsDisplayControl(bool display);
  void displayDMAtSecond(double second);
  void submitDM(const QString& contents, const QVariantMap& properties, const QString& dmfid);
  // With an error message, that is shown and nothing is sent.
  void sendDMWithContents(const QString& contents, const QVariantMap& properties,
                          const QString& dmfid, const QString& errorMsg);
  void destroyDM();
  void destoryVODData();
  void reset();
  void checkUserIdentity();

  // It stays the manager's, and is shown only once it has a parent.
  QWidget* barrageDisplayView() { return gpBarrageView(); }
  Status status() const;
  bool isDisplayDM() const { return mIsDisplayDM; }
  bool isDisplayControl() const { return mIsDisplayControl; }
  bool isBarrageSwitchOn() const;
  bool canShowBarrage() const { return mIsDisplayDM && isBarrageSwitchOn(); }
  bool isShowingDM() const { return !mIsPaused && canShowBarrage(); }
  bool isInLiveBarrage() const;

  // From {"m": text, "p": "milliseconds,direction,1,RRGGBB,", "t": position, "u": is the viewer's}.
  std::optional<BarrageDescriptor> createDanmukuWithDict(const QVariantMap& dict) const;
  static QColor colorWithHexStr(QStringView text);
  static int64_t minuteToRequestDMListAtSecond(int64_t second);

  // Gets the text of a comment that the service has not taken.
  std::function<void(const QString& contents)> onUnsent;

 private:
  QWidget* gpBarrageView();
  BarrageRenderer& renderer();
  MVBarrageService& dmService();
  void setViewVisible(bool visible);

  // barrage_manager_drawing.cpp
  void displayUserDMAtSecond(int64_t second);
  void showDMListInfoAtSecond(int64_t second);
  void renderBarrages(const BarragesByType& barrages);

  // barrage_manager_requests.cpp
  void queryDMConfigsInfo();
  void updateDefaultWatchingSettings(const QVariantMap& settings);
  void queryDMListInfoAtMinute(int64_t minute, const QString& adsId);
  bool hasDmDataAtMinute(int64_t minute) const;
  std::optional<MVUserBarrageGroupData> dmDataInCacheAtMinute(int64_t minute,
                                                              const QString& videoId);
  MVUserBarrageInfo localBarrageInfoBySelfWithContents(const QString& contents,
                                                       const QVariantMap& properties) const;
  void submitDmInfoAtSecond(int64_t second, const QString& contents, const QVariantMap& properties,
                            const QString& dmfid);
  void didSendDMWithResult(const BarrageError& error, int64_t sentTime);

  static QString currentUid();

  bool mIsDisplayDM = false;
  bool mIsDisplayControl = false;
  bool mIsPaused = false;
  bool mIsLocalVideo = false;
  std::unique_ptr<BarrageRenderer> mRenderer;
  std::unique_ptr<MVBarrageService> mDmService;  // Its completions end with it.
  MVBarrageRequestRetryTimesData mRetryData;
  MVBarrageDataStore mDmDataStore;
  QString mCurrentVid;
  std::optional<MVVideoBarrageProfile> mProfile;
  int64_t mCurSecondAt = 0;
};
