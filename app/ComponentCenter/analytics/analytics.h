#pragma once

#include <QVariantMap>

#include <optional>

// The application's one entry to user tracking. A null text is left out of its event.
// Main thread only.
class MirvoMacAnalytics {
 public:
  using TrackInfo = std::optional<QVariantMap>;

  static MirvoMacAnalytics* sharedInstance();

  void reportStart();
  void reportExposure(const QString& pageName, const QString& spm, const QString& scm = {},
                      const TrackInfo& trackInfo = {});
  void reportControlClick(const QString& pageName, const QString& controlName, const QString& spm,
                          const QString& scm = {}, const TrackInfo& trackInfo = {});
  // Without an id nothing is sent.
  void collectCOrvaCustomEventWithEventID(const QString& eventId, const QString& pageName,
                                          const QString& arg1, const QString& arg2,
                                          const QVariantMap& args);
  void collectCOrvaCustomEventWithEventID(const QString& eventId, const QString& pageName,
                                          const QString& arg1, const QString& arg2,
                                          const QString& arg3, const QVariantMap& args);

  // A page is known by the address of its object.
  void enterPage(const void* page, const QString& pageName);
  void leavePage(const void* page);
  // These two need a page and its name.
  void collectSPMPageStart(const void* page, const QString& pageName, const QString& spm,
                           const QVariantMap& extend);
  void collectSPMPageEnd(const void* page, const QString& pageName,
                         const QVariantMap& nextPageProperties, const QVariantMap& extend);

  // A play whose "playtrigger" is -1 is not reported.
  void collectCOrvaPlayStartEventDic(const QVariantMap& play);
  void collectCOrvaPlayEndEventDic(const QVariantMap& play);

 private:
  MirvoMacAnalytics();
};
