// The texts of a play-link report.

#include "common/osal/service_settings.h"
#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "player/playerengine/statistics/playlink/text_forms.h"
#include "sdk/values/safe_value.h"

namespace {

// A line break, 58 dashes and another line break.
const QString kSeparator = '\n' + QString(58, QChar(0x2014)) + '\n';

QString field(const QString& name, const QString& value) { return name + " : " + value; }

// Which link of the chain has failed.
QString linkClass(const MXPlaylinkErrorObject& entry) {
  // The caller has made sure that there is an error. Codes from 20000 to 30000, both included, are
  // settled by number alone: 25000 is "UPS", while 30001 goes on to the extra data.
  const int64_t code = MVHD_asLongLong(entry.error()->errorCode);
  if (code >= 20000 && code <= 30000) return "UPS";
  QVariantMap extra = entry.error()->extInfoData;
  // The error in use may come without extra data; then that of the play error is tried.
  if (extra.isEmpty() && entry.playErrorInfo) extra = entry.playErrorInfo->extInfoData;
  if (extra.isEmpty()) return "信息缺失";
  // Asked before the address, so an entry marked this way is "RTMPE" even without a URL.
  if (MVHD_asLongLong(extra.value("isRtmpe")) == 1) return "RTMPE";
  const QString url = MVHD_asString(extra.value("URL"));
  if (url.isEmpty()) return "URL缺失";
  const QString scheduler = QString::fromStdString(ValueOf(service_keys::kCdnSchedulingHost));
  // The test for an empty host is needed because every text contains the empty one: without it,
  // each address would be classed as "K" when no host is set.
  return !scheduler.isEmpty() && url.contains(scheduler) ? "K" : "CDN";
}

// Shows chosen nodes of the answer rather than the whole of it; the play error 48001 adds five
// more, "stream" among them.
QString answerText(const MXPlaylinkErrorObject& entry) {
  if (!entry.currentUPSInfo || entry.currentUPSInfo->dic.isEmpty()) return "";
  QStringList nodes = {"ups", "vip", "controller", "playlog", "network", "HLPDomain", "user"};
  const bool hadNoAddress = entry.playErrorInfo && entry.playErrorInfo->errorCode == "48001";
  if (hadNoAddress) nodes += {"show", "videos", "video", "dvd", "stream"};
  QVariantMap shown;
  for (const QString& node : nodes) {
    // A node that is missing is still listed, with an empty text, so that its absence can be seen
    // in the report.
    shown[node] = MXPlaylinkManager::convertNilObject(entry.currentUPSInfo->dic.value(node));
  }
  return textForm(shown);
}

// Each string becomes a section of its own when combineDetailDesc joins the list. Without play
// information the blank record stands in, so the headings stay and their values are empty.
QStringList exchangeSections(const MXPlaylinkErrorObject& entry) {
  const MXPlaylinkErrorInfo none;
  const MXPlaylinkErrorInfo& exchange = entry.currentUPSInfo ? *entry.currentUPSInfo : none;
  return {"UPS INFO",
          field("vid", exchange.vid),
          field("UPS dic", answerText(entry)),
          field("UPS error", exchange.error ? exchange.error->description() : ""),
          field("UPS request", requestText(exchange.request)),
          field("UPS response", responseText(exchange.response))};
}

QStringList errorSections(const MXPlaylinkErrorObject& entry) {
  const QBErrorBaseInfo none;
  const QBErrorBaseInfo& error = entry.error() ? *entry.error() : none;
  QVariant dictionary;
  if (entry.playErrorInfo) dictionary = entry.playErrorInfo->toDictionary();
  // Assigned second on purpose of order: when both records exist, the request error's dictionary
  // replaces the play error's.
  if (entry.requestErrorInfo) dictionary = entry.requestErrorInfo->toDictionary();
  QVariant measures;
  if (entry.statisticsInfo) measures = entry.statisticsInfo->toMeasureValueSet().dict;
  return {"ERROR INFO",
          field("errorCode", error.errorCode),
          field("errorMsg", error.errorMsg),
          field("videoFormat", error.videoFormat),
          field("mediaType", QString::number(error.mediaType)),
          field("sourceIdentity", error.sourceIdentity),
          field("errorInfo", textForm(dictionary)),
          field("statisticsInfo", textForm(measures))};
}

// Each stall already carries separators from combineImpairmentInfo, so two dashed lines follow one
// another between stalls.
QString impairmentSection(const QStringList& stalls) {
  const QString head = "* IMPAIRMENT LIST BEGIN *";
  if (stalls.isEmpty()) return head + "* IMPAIRMENT Count 0. *";
  return head + QString("IMPAIRMENT Count %1.[Max 3]").arg(stalls.size()) + kSeparator +
         stalls.join(kSeparator) + kSeparator + "* IMPAIRMENT LIST END. *";
}

}  // namespace

QString MXPlaylinkManager::convertNilString(const QVariant& value) {
  return presentText(MVHD_asString(value));
}

QVariant MXPlaylinkManager::convertNilObject(const QVariant& value) {
  return isPresent(value) ? value : QString("");
}

// Gives link, code and message, as in "UPS-25000-m", with "_有卡顿" added after a stall. The stalls
// are the manager's, not the entry's, so the outcome depends on when it is called.
QString MXPlaylinkManager::combineCode(const MXPlaylinkErrorObject& entry) const {
  const QString stalls = impairmentInfoMutableArray.isEmpty() ? "" : "_有卡顿";
  const QBErrorBaseInfo* error = entry.error();
  if (!error) return "无错误码-no_errorCode-no_errorMsg" + stalls;
  // linkClass would read an empty code as a number, so that case is settled first; the empty code
  // then leaves two hyphens, as in "无错误码--m".
  const QString link = error->errorCode.isEmpty() ? "无错误码" : linkClass(entry);
  return link + '-' + error->errorCode + '-' + error->errorMsg + stalls;
}

// Made into text when the stall arrives, so the date is that of the stall and not of the report.
QString MXPlaylinkManager::combineImpairmentInfo(const QBMediaBaseInfo& info,
                                                 const QBImpairmentStatisticsInfo& statistics) {
  const QStringList lines = {
      "impairment info",
      "Date:" + dateText(QDateTime::currentDateTime()),
      field("mediaType", QString::number(info.mediaType)),
      field("videoFormat", info.videoFormat),
      field("sourceIdentity", info.sourceIdentity),
      field("extInfoData", info.extInfoData.isEmpty() ? "" : textForm(info.extInfoData)),
      field("statisticsInfo", textForm(statistics.toMeasureValueSet().dict))};
  return kSeparator + lines.join('\n') + kSeparator;
}

// Joins the entry, its play information, its errors and the manager's stalls into one text.
// Nothing is masked here: both reports pass it through withoutSecrets before it leaves.
QString MXPlaylinkManager::combineDetailDesc(const MXPlaylinkErrorObject& entry) const {
  const QVariantMap extra = entry.playErrorInfo ? entry.playErrorInfo->extInfoData : QVariantMap();
  QString first;
  // These two are shown when the play error has them, in the same section as the date and directly
  // before it.
  for (const char* key : {"last_CDNURL", "isRetry_1111"}) {
    if (extra.contains(key)) first += field(key, textForm(extra.value(key)));
  }
  QStringList sections = {first + field("errorDate", dateText(entry.errorDate)),
                          field("currentZTDID", MXEMirvoAnalytics::currentZTDID())};
  sections << exchangeSections(entry) << errorSections(entry)
           << impairmentSection(impairmentInfoMutableArray);
  return kSeparator + sections.join(kSeparator) + kSeparator;
}
