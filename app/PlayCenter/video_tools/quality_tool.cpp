/*
 * Keeps one table row for each quality and translates by finding a text in one column and reading
 * another column of that row. A stream type is first turned into a parameter, and the labels
 * follow from that. The row number doubles as the rank by which the lists are sorted. Parameters,
 * player labels and download labels therefore all sort by the same order.
 */
#include "app/PlayCenter/video_tools/quality_tool.h"

#include <algorithm>

namespace {

struct Quality {
  const char* param;
  const char* playerLabel;
  const char* downloadLabel;
  const char* title;
  // Separated by single spaces, which stream2QualityParam relies on when it splits them.
  const char* streamTypes;
};
using Column = const char* Quality::*;

// Rows rise in quality; moving one changes the sorting and the numbers from qualityParam2Index.
constexpr Quality kQualities[] = {
    {"flv", "标清 360P", "标清", "标清", "flv flvhd cmaf4sd"},
    {"mp4", "高清 540P", "高清", "高清", "mp4 mp4hd hd cmaf4hd"},
    {"hd2", "超清 720P", "超清", "超清", "hd2 mp4hd2 cmaf4hd2"},
    {"hd3", "蓝光 1080P", "1080P", "蓝光", "hd3 mp4hd3 cmaf4hd3"},
    {"hls4hd2_sdr", "HDR 720P", "", "HDR 720P", "hls4hd2_sdr"},
    {"hls4hd3_sdr", "HDR 1080P", "", "HDR 1080P", "hls4hd3_sdr"},
};

int indexOf(Column column, const QString& text) {
  // The HDR rows have an empty download label, so an empty text would otherwise match the first of
  // them.
  if (text.isEmpty()) return -1;
  const auto* found =
      std::ranges::find_if(kQualities, [&](const Quality& row) { return text == row.*column; });
  return found == std::end(kQualities) ? -1 : int(found - kQualities);
}

QString translate(const QString& text, Column from, Column to) {
  const int index = indexOf(from, text);
  return index < 0 ? "" : kQualities[index].*to;
}

QStringList sorted(QStringList texts, Column column, bool ascending) {
  // Descending order negates the rank instead of reversing the list, so equals stay in order. An
  // unknown text ranks -1: it comes first when ascending and, as 1, last when descending.
  std::ranges::stable_sort(
      texts, {}, [&](const QString& text) { return indexOf(column, text) * (ascending ? 1 : -1); });
  return texts;
}

}  // namespace

QString VideoQualityTool::stream2Quality(const QString& streamType) {
  const QString param = stream2QualityParam(streamType);
  // HDR rows lack a download label, so the player's stands in: "hls4hd2_sdr" gives "HDR 720P",
  // while "mp4hd2" gives "超清".
  return isHDR(param) ? qualityParam2Quality(param) : qualityParam2DownloadQuality(param);
}

QString VideoQualityTool::stream2QualityParam(const QString& streamType) {
  for (const Quality& row : kQualities) {
    // Compares whole words: "hd" is found in the "mp4" row and does not match "hd2".
    if (QString(row.streamTypes).split(' ').contains(streamType)) return row.param;
  }
  return "";
}

QString VideoQualityTool::quality2QualityParam(const QString& playerLabel) {
  return translate(playerLabel, &Quality::playerLabel, &Quality::param);
}

QString VideoQualityTool::qualityParam2Quality(const QString& param) {
  return translate(param, &Quality::param, &Quality::playerLabel);
}

QString VideoQualityTool::downloadQuality2QualityParam(const QString& downloadLabel) {
  return translate(downloadLabel, &Quality::downloadLabel, &Quality::param);
}

QString VideoQualityTool::qualityParam2DownloadQuality(const QString& param) {
  return translate(param, &Quality::param, &Quality::downloadLabel);
}

QString VideoQualityTool::qualityTitleForParam(const QString& param) {
  return translate(param, &Quality::param, &Quality::title);
}

int VideoQualityTool::qualityParam2Index(const QString& param) {
  return indexOf(&Quality::param, param);
}

bool VideoQualityTool::isHDR(const QString& param) {
  // An unknown parameter becomes the empty label, which is not HDR.
  return qualityIsVIPOnly(qualityParam2Quality(param));
}

bool VideoQualityTool::qualityIsVIPOnly(const QString& playerLabel) {
  // "HDR 4K" has no table row, so it matters only to callers that pass a label directly.
  return playerLabel == "HDR 720P" || playerLabel == "HDR 1080P" || playerLabel == "HDR 4K";
}

bool VideoQualityTool::qualityIsFree(const QString& playerLabel) {
  return playerLabel == "蓝光 1080P";
}

QStringList VideoQualityTool::sortQualityParam(QStringList params, bool asc) {
  return sorted(std::move(params), &Quality::param, asc);
}

QStringList VideoQualityTool::sortQuality(QStringList playerLabels, bool asc) {
  return sorted(std::move(playerLabels), &Quality::playerLabel, asc);
}

QStringList VideoQualityTool::sortDownloadQuality(QStringList downloadLabels, bool asc) {
  return sorted(std::move(downloadLabels), &Quality::downloadLabel, asc);
}

QString VideoQualityTool::maxDownloadQuality(const QStringList& downloadLabels) {
  // Ascending order puts the best label last, and an unknown one is returned only if no label is
  // known.
  return downloadLabels.isEmpty() ? "" : sortDownloadQuality(downloadLabels, true).last();
}

QString VideoQualityTool::filesizeToNSString(double bytes) {
  constexpr std::pair<double, char> kUnits[] = {{1 << 30, 'G'}, {1 << 20, 'M'}, {1 << 10, 'K'}};
  // Written as a negation so that NaN is caught along with zero and negative sizes.
  if (!(bytes > 0)) return "0";
  for (const auto& [size, letter] : kUnits) {
    // Units run from the largest down, so the first that fits is used: 1536 / 1024 gives "1.50K",
    // and 1023 falls through to "1023.00B".
    if (bytes >= size) return QString::number(bytes / size, 'f', 2) + letter;
  }
  return QString::number(bytes, 'f', 2) + 'B';
}
