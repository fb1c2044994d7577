#include "player/playercore/native/playlist_text.h"

#include "player/playercore/native/software_statics.h"
#include "player/playercore/native/software_utility.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/log_manager.h"

namespace {

constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayerPlayList"};
constexpr double kLongAdvertisement = 60;
// A start this close to the end of a first slice this short goes to the second slice instead.
constexpr double kSnapDistance = 3;
constexpr double kShortSlice = 180;

QString wholeSeconds(double seconds) { return QString::number(truncatedInt32(seconds)); }
QString milliseconds(double seconds) { return QString::number(truncatedInt32(seconds * 1000)); }

// A line break in a URL would add items of its own.
QString entry(const QString& information, QString url) {
  if (!url.startsWith("#EXT-RAW-MASTER-START")) url.replace('\r', "%0D").replace('\n', "%0A");
  return "#EXTINF:" + information + '\n' + url + '\n';
}

QString playlist(const MXCoreURLItems& counted, bool isDiscontinuous, const QString& entries) {
  double total = 0;
  for (const auto& item : counted) total += item->seconds;
  return "#PLSEXTM3U\n#EXT-X-TARGETDURATION:" + milliseconds(total) + "\n#EXT-X-VERSION:2\n" +
         (isDiscontinuous ? "#EXT-X-DISCONTINUITY\n" : "") + entries + "#EXT-X-ENDLIST\n";
}

QString preRolls(const MXCoreURLItems& advertisements, bool areVip, int64_t startTime) {
  QString entries;
  for (const auto& advertisement : advertisements) {
    QString information =
        wholeSeconds(advertisement->seconds) + (areVip ? " PRE_VIPAD" : " PRE_AD");
    if (!areVip && advertisement->seconds > kLongAdvertisement) information += " 0";
    if (entries.isEmpty() && startTime > 0) information += " START_TIME " + milliseconds(startTime);
    entries += entry(information, advertisement->url);
  }
  return entries;
}

int32_t snappedStart(const MXCoreSchemePlayerItem& item) {
  const QString disableSkipHead =
      mxc_stringForKey(MXCoreSoftwarePlayerStatics::vantorConfig(), "disable_skip_head");
  const double first = item.videoURLs.first()->seconds;
  int32_t start = truncatedInt32(item.startTime);
  const bool isNearItsEnd = first > start && first < kShortSlice && first - start <= kSnapDistance;
  if (isNearItsEnd && disableSkipHead != "1" && !item.isRtmp) start = truncatedInt32(first + 1);
  logLine(QString("startTime=%1, seconds=%2, playItem.startTime=%3, playItem.isRtmp=%4, "
                  "disableSkipHead= %5")
              .arg(QString::number(start), fixedText(first), QString::number(item.startTime),
                   QString::number(item.isRtmp),
                   disableSkipHead.isNull() ? "(null)" : disableSkipHead));
  return start;
}

}  // namespace

QString MXCoreSoftwarePlayerBuildPlayList(const MXCoreSchemePlayerItem& item, bool isLivePlaying) {
  if (item.videoURLs.isEmpty()) return {};
  const QString hd = QString(" HD %1").arg(MXCoreSoftwareUtility::hdFlagFromQuality(item.quality));
  QString entries = preRolls(item.preAdURLs, false, item.adStartTime) +
                    preRolls(item.preVipAdURLs, true, item.adStartTime);
  if (!item.fastPlayUrl.isEmpty()) {
    entries += entry("0 FIRST_SLICE" + hd + " START_TIME 0", item.fastPlayUrl);
  }

  QString tags = hd;  // of the first slice only
  if (!isLivePlaying && item.startTime > 0) {
    tags.prepend(" START_TIME " + milliseconds(snappedStart(item)));
  }
  bool hasCredits = false;
  for (const auto& slice : item.videoURLs) {
    entries += entry(fixedText(slice->seconds) + std::exchange(tags, {}), slice->url);
    hasCredits |= slice->itemType == "head" || slice->itemType == "tail";
  }
  return playlist(item.videoURLs, hasCredits, entries);
}

QString midRollPlaylist(const MXCoreURLItems& advertisements) {
  if (advertisements.isEmpty()) return {};
  QString entries;
  for (const auto& advertisement : advertisements) {
    entries += entry(wholeSeconds(advertisement->seconds) + " MID_AD", advertisement->url);
  }
  return playlist(advertisements, true, entries);
}

QString urlListPlaylist(const QStringList& urls) {
  if (urls.isEmpty()) return {};
  QString entries;
  for (const QString& url : urls) entries += entry(fixedText(0), url);
  return playlist({}, false, entries);
}
