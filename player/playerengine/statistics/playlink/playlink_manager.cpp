/*
 * Keeps a list of recent play errors and makes one report when it grows long enough. New play
 * information opens an undated entry, and an error fills the last entry and dates it. At the limit
 * the manager stops recording, runs a ping test and perhaps a download, files the report, and
 * starts over with a single undated entry. Stalls are kept beside the list and go into the
 * report's code and detail.
 */
#include "player/playerengine/statistics/playlink/playlink_manager.h"

#include "player/playerengine/base/adaptors.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/monitor/record_values.h"
#include "player/playerengine/statistics/playlink/cdn_downloader.h"
#include "player/playerengine/statistics/playlink/crash_reporter.h"
#include "player/playerengine/statistics/playlink/network_doctor.h"
#include "player/playerengine/statistics/playlink/text_forms.h"
#include "sdk/values/safe_value.h"

namespace {

// The report text in impairmentSection says "[Max 3]" literally, so the two must change together.
constexpr qsizetype kMostImpairments = 3;

// Copies the record, so that the caller's pointer need not outlive the call; null becomes an empty
// optional.
template <class Record>
std::optional<Record> copyOf(const Record* record) {
  return record ? std::optional(*record) : std::nullopt;
}

QString errorCodeOf(const MXPlaylinkErrorObject& entry) {
  return entry.error() ? presentText(entry.error()->errorCode) : "";
}

// What stands before the entry's detail. `download` is null without a test download.
QString evidenceText(const QString& dns, const QStringList& pings, const QString& download) {
  const QString head = "HttpDNSResult: \n " + dns + " \n";
  const QString cdn =
      " MXCDNFileDownloader: " + (download.isNull() ? "no url." : download) + " \n ";
  // The last line is the look-up's, which is there even when no host could be pinged.
  if (pings.size() < 2) return head + "Network Ping Error. \n" + cdn + ' ' + pings.value(0);
  return head + (download.isNull() ? "" : " ") + "Network Ping: \n " + textForm(pings) + " \n" +
         cdn;
}

}  // namespace

int64_t playlinkSetting(const char* key, int64_t defaultValue) {
  return MXEVantor::integerConfig("play_link_config", key, defaultValue);
}

MXPlaylinkManager* MXPlaylinkManager::sharedInstance() {
  static auto* manager = new MXPlaylinkManager;
  return manager;
}

bool MXPlaylinkManager::playlinkVantorSwitcher() const { return playlinkSetting("turn", 1) > 0; }
bool MXPlaylinkManager::zlogVantorSwitcher() const { return playlinkSetting("zlog", 1) > 0; }

// The information is stored even during an upload, though no entry is opened then: finishReport
// picks it up for the new list.
void MXPlaylinkManager::playlinkUpdateUPSInfo(MXPlaylinkErrorInfo exchange) {
  if (!playlinkVantorSwitcher()) return;
  latestPlaylinkErrorInfo = std::make_shared<MXPlaylinkErrorInfo>(std::move(exchange));
  if (isUploading) return;
  // Must come before the append, because it also drops undated entries and would take the new one
  // with it. In this way a play that never failed leaves the list when the next one begins.
  removeUnusedPlaylink();
  impairmentInfoMutableArray.clear();
  errorArray.append({.currentUPSInfo = latestPlaylinkErrorInfo});
}

void MXPlaylinkManager::removeUnusedPlaylink() {
  // The setting is in milliseconds and is cut to whole seconds: 600000 gives 600, which is ten
  // minutes, and 1999 would give 1.
  const int64_t seconds = playlinkSetting("time_interval", 600000) / 1000;
  const QDateTime now = QDateTime::currentDateTimeUtc();
  errorArray.removeIf([&](const MXPlaylinkErrorObject& entry) {
    return !entry.errorDate.isValid() || entry.errorDate.msecsTo(now) > seconds * 1000;
  });
}

void MXPlaylinkManager::playlinkErrorReceived(const QBRequestErrInfo* requestError,
                                              const QBVideoPlayErrInfo* playError,
                                              const QBVideoPlayErrStatisticsInfo* statistics) {
  if (!playlinkVantorSwitcher() || isUploading || errorArray.isEmpty()) return;
  // The new error shares the play information of the last entry, so this is read before that entry
  // is taken off.
  const MXPlaylinkErrorObject entry{errorArray.last().currentUPSInfo, copyOf(requestError),
                                    copyOf(playError), copyOf(statistics),
                                    QDateTime::currentDateTimeUtc()};
  const MXPlaylinkErrorObject before = errorArray.takeLast();
  // A date means that this play has failed before. The undated entry of a first error is simply
  // replaced, while a dated one leaves its date behind. Three errors of one play thus make three
  // entries, of which the last alone has contents.
  const bool isRepeated = before.errorDate.isValid();
  if (isRepeated) errorArray.append({.errorDate = before.errorDate});  // it still counts
  errorArray.append(entry);

  // The cast decides the odd settings: 0 reports at the first error, while -1 becomes the largest
  // unsigned number and no list is ever that long.
  const auto limit = static_cast<uint64_t>(playlinkSetting("error_count", 3));
  if (static_cast<uint64_t>(errorArray.size()) < limit) return;
  // Set before the tests start, since finishReport clears it; set afterwards, it could stay true
  // for good.
  isUploading = true;
  uploadPlaylinkInfo();
  // Asked for when the error that reached the limit is its play's first and has a code. The local
  // entry is used because the list may have been reset by now.
  if (!isRepeated && !errorCodeOf(entry).isEmpty()) uploadZlogToAbird(errorCodeOf(entry));
}

void MXPlaylinkManager::playlinkImpairmentReceived(const QBMediaBaseInfo& info,
                                                   const QBImpairmentStatisticsInfo& statistics) {
  if (!playlinkVantorSwitcher() || isUploading) return;
  if (impairmentInfoMutableArray.size() >= kMostImpairments) {
    impairmentInfoMutableArray.removeFirst();
  }
  impairmentInfoMutableArray << combineImpairmentInfo(info, statistics);
}

const MXPlaylinkErrorObject* MXPlaylinkManager::currentPlaylinkErrorObject() const {
  return errorArray.isEmpty() ? nullptr : &errorArray.last();
}

QString MXPlaylinkManager::playlinkErrorInfoDetail() const {
  if (!playlinkVantorSwitcher()) return "disable";
  return errorArray.isEmpty() ? "" : combineDetailDesc(errorArray.last());
}

QString MXPlaylinkManager::playlinkErrorInfoCode() const {
  if (!playlinkVantorSwitcher()) return "disable";
  return errorArray.isEmpty() ? "" : combineCode(errorArray.last());
}

// Follows stream[0].segs[0].cdn_url in the play information. value(0) yields an invalid variant
// for an empty list, so a missing level needs no check of its own.
QString MXPlaylinkManager::playlinkCDNSegsInfo() const {
  const MXPlaylinkErrorObject* entry = currentPlaylinkErrorObject();
  if (!playlinkVantorSwitcher() || !entry || !entry->currentUPSInfo) return "";
  const auto first = [](const QVariant& node, const char* key) {
    return MVHD_arrayValueForKey(node, key).toList().value(0);
  };
  const QVariant segment = first(first(entry->currentUPSInfo->dic, "stream"), "segs");
  return convertNilString(MVHD_safeObjectForKey(segment, "cdn_url"));
}

void MXPlaylinkManager::uploadPlaylinkInfo() {
  if (!playlinkVantorSwitcher()) return;
  // A copy, since the callbacks run later; with an empty list, value(-1) gives a blank entry.
  const MXPlaylinkErrorObject entry = errorArray.value(errorArray.size() - 1);
  const QString dns = PNNetworkDoctor::getHttpDNSResultLog();
  PNNetworkDoctor::getNetworkFullTestResult([this, entry, dns](const QStringList& pings) {
    cdnSegsURLString = playlinkCDNSegsInfo();
    const auto finish = [this, entry, dns, pings](const QString& download) {
      finishReport(entry, evidenceText(dns, pings, download));
    };
    // The braces make a null text, which evidenceText shows as "no url.".
    if (cdnSegsURLString.isEmpty()) return finish({});
    std::make_shared<MXCDNFileDownloader>()->getCDNTest(cdnSegsURLString, finish);
  });
}

void MXPlaylinkManager::finishReport(const MXPlaylinkErrorObject& entry, const QString& evidence) {
  AdapterExceptionModule report = diagnosisReport("MIRVO_VOD_ERROR");
  report.exceptionId = dateText(entry.errorDate);
  // Must run before the stalls are cleared below, because both the code and the detail read them
  // from the manager.
  report.exceptionCode = combineCode(entry) + "_ping";
  report.exceptionArg2 = errorCodeOf(entry);
  report.exceptionArg3 = entry.currentUPSInfo ? entry.currentUPSInfo->vid : "";
  report.exceptionDetail = withoutSecrets(evidence + combineDetailDesc(entry) + " \n");
  MXEQBCrashReporter::riloReportAdapteHandler().adapterWithExceptionModule(report);

  // The one entry left has no date, so the next error replaces it and the count begins at 1 again.
  // The latest information is preferred, as another play may have begun during the tests.
  errorArray = {{latestPlaylinkErrorInfo ? latestPlaylinkErrorInfo : entry.currentUPSInfo}};
  impairmentInfoMutableArray.clear();
  isUploading = false;
}

void MXPlaylinkManager::uploadZlogToAbird(const QString& errorCode) const {
  if (!zlogVantorSwitcher()) return;
  // A null code is sent as "-", and the outcome of the upload is ignored.
  MXEZlogUploader().applyUpload("playLink", errorCode.isNull() ? "-" : errorCode, {}, [](bool) {});
}
