/*
 * Turns starts, clicks, exposures, page visits and plays into calls on the tracking library's
 * default tracker. Starts, clicks and exposures pass through the longer
 * collectCOrvaCustomEventWithEventID, which builds and sends the hit, while plays fill theirs in
 * sendPlayEvent, which moves part of the play's map into the hit's own fields. Page visits build
 * no hit here: they go to the tracker under the page's address, so the start and the end must pass
 * the same one. The constructor sets the global properties, so they are in place before the shared
 * object can report anything.
 */
#include "app/ComponentCenter/analytics/analytics.h"

#include "app/ComponentCenter/network/open_api_params.h"
#include "sdk/support/device.h"
#include "sdk/tracking/tracking.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr const char* kStartEvents[] = {"1009", "1010"};
constexpr char kClickEvent[] = "2101";
constexpr char kExposureEvent[] = "2201";
constexpr char kPlayStartEvent[] = "12002";
constexpr char kPlayEndEvent[] = "12003";

ZTTracker& tracker() { return *ZTAnalytics::getInstance()->getDefaultTracker(); }

QVariantMap placeArguments(const QString& spm, const QString& scm,
                           const MirvoMacAnalytics::TrackInfo& trackInfo) {
  QVariantMap args;
  MVHD_safeSetObject(args, spm, "spm");
  MVHD_safeSetObject(args, scm, "scm");
  // An absent track info adds no key, while a present but empty map is still turned into text.
  if (trackInfo) MVHD_safeSetObject(args, toString(*trackInfo), "track_info");
  return args;
}

// The map comes by value because take() below removes what moves into the hit's fields, so that it
// is not sent twice. An end with vid "a", sessionid "b" and duration 90 sets the three arguments;
// a start with the same map sets two, and its duration stays among the args.
void sendPlayEvent(const QString& eventId, QVariantMap play) {
  if (MVHD_intValueForKey(play, "playtrigger") == -1) return;
  ZTOirginalCustomHitBuilder hit;
  hit.setEventId(eventId);
  // Read without being taken, so the origin stays among the args as well.
  const QString origin = MVHD_stringValueForKey(play, "dataOriginType");
  hit.setPageName(origin.isEmpty() ? "unknownpage" : origin);
  if (play.contains("vid")) hit.setArg1(textOf(play.take("vid")));
  if (play.contains("sessionid")) hit.setArg2(textOf(play.take("sessionid")));
  if (eventId == kPlayEndEvent && play.contains("duration"))
    hit.setArg3(textOf(play.take("duration")));
  if (!play.isEmpty()) hit.setArgs(play);
  tracker().send(hit.build());
}

}  // namespace

MirvoMacAnalytics* MirvoMacAnalytics::sharedInstance() {
  // Created on the first call and never deleted, so it can still be used while static objects are
  // destroyed at exit.
  static auto* analytics = new MirvoMacAnalytics;
  return analytics;
}

MirvoMacAnalytics::MirvoMacAnalytics() {
  const std::pair<const char*, std::string> properties[] = {
      {"cid", "mvmac"},
      {"peerid", SystemInfor::peerid()},
      {"rid", SystemInfor::randomID()},
      {"pid", OpenapiSecret::clientPid().toStdString()},
      {"mac", SystemInfor::address()},
      {"hardwaremodel", SystemInfor::deviceType()},
      {"hevc", "0"},  // Nothing decodes on the graphics card.
  };
  for (const auto& [key, value] : properties) {
    tracker().setGlobalProperty(key, QString::fromStdString(value));
  }
}

void MirvoMacAnalytics::reportStart() {
  // The null page name and the empty arguments leave these hits with nothing but their id.
  for (const char* event : kStartEvents) collectCOrvaCustomEventWithEventID(event, {}, {}, {}, {});
}

void MirvoMacAnalytics::reportExposure(const QString& pageName, const QString& spm,
                                       const QString& scm, const TrackInfo& trackInfo) {
  // The spm goes out twice, as the first argument and among the args; a click has the control's
  // name as its first argument instead.
  collectCOrvaCustomEventWithEventID(kExposureEvent, pageName, spm, {},
                                     placeArguments(spm, scm, trackInfo));
}

void MirvoMacAnalytics::reportControlClick(const QString& pageName, const QString& controlName,
                                           const QString& spm, const QString& scm,
                                           const TrackInfo& trackInfo) {
  collectCOrvaCustomEventWithEventID(kClickEvent, pageName, controlName, {},
                                     placeArguments(spm, scm, trackInfo));
}

void MirvoMacAnalytics::collectCOrvaCustomEventWithEventID(const QString& eventId,
                                                           const QString& pageName,
                                                           const QString& arg1, const QString& arg2,
                                                           const QVariantMap& args) {
  // The empty third argument is skipped by the longer overload.
  collectCOrvaCustomEventWithEventID(eventId, pageName, arg1, arg2, {}, args);
}

void MirvoMacAnalytics::collectCOrvaCustomEventWithEventID(const QString& eventId,
                                                           const QString& pageName,
                                                           const QString& arg1, const QString& arg2,
                                                           const QString& arg3,
                                                           const QVariantMap& args) {
  if (eventId.isEmpty()) return;
  ZTOirginalCustomHitBuilder hit;
  hit.setEventId(eventId);
  // Tests for null, not for empty: a page name of "" is still set, whereas the arguments below are
  // left out in both cases.
  if (!pageName.isNull()) hit.setPageName(pageName);
  if (!arg1.isEmpty()) hit.setArg1(arg1);
  if (!arg2.isEmpty()) hit.setArg2(arg2);
  if (!arg3.isEmpty()) hit.setArg3(arg3);
  if (!args.isEmpty()) hit.setArgs(args);
  tracker().send(hit.build());
}

void MirvoMacAnalytics::enterPage(const void* page, const QString& pageName) {
  tracker().pageAppear(page, pageName);
}

void MirvoMacAnalytics::leavePage(const void* page) { tracker().pageDisAppear(page); }

void MirvoMacAnalytics::collectSPMPageStart(const void* page, const QString& pageName,
                                            const QString& spm, const QVariantMap& extend) {
  if (!page || pageName.isEmpty()) return;
  QVariantMap properties;
  MVHD_safeSetObject(properties, spm, "spm-cnt");
  // Comes after the spm, so an "spm-cnt" in extend replaces the one given by the parameter.
  properties.insert(extend);
  tracker().pageAppear(page, pageName);
  if (!properties.isEmpty()) tracker().updatePageProperties(page, properties);
}

void MirvoMacAnalytics::collectSPMPageEnd(const void* page, const QString& pageName,
                                          const QVariantMap& nextPageProperties,
                                          const QVariantMap& extend) {
  // The name merely decides whether the end counts; the tracker is told the address alone.
  if (!page || pageName.isEmpty()) return;
  if (!nextPageProperties.isEmpty()) tracker().updateNextPageProperties(nextPageProperties);
  if (!extend.isEmpty()) tracker().updatePageProperties(page, extend);
  tracker().pageDisAppear(page);
}

void MirvoMacAnalytics::collectCOrvaPlayStartEventDic(const QVariantMap& play) {
  sendPlayEvent(kPlayStartEvent, play);
}

void MirvoMacAnalytics::collectCOrvaPlayEndEventDic(const QVariantMap& play) {
  sendPlayEvent(kPlayEndEvent, play);
}
