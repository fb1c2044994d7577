/*
 * Turns one stream node of a decoded answer into a usable MXEUpsNodeStreamModel, or into nothing.
 * read() matches the stream type to a quality in a fixed table, passes the addresses through
 * playableAddress, and settles whether the stream plays from its segments or from its HLS
 * playlist. urlItems() later makes the player's items from that choice. The order of the table
 * carries meaning: its rows rank the qualities, and the types within a row rank the streams of one
 * quality.
 */
#include "player/playerengine/playinfo/stream_model.h"

#include <QDir>

#include <algorithm>
#include <array>

#include "common/osal/url_scheme.h"
#include "sdk/values/safe_value.h"

namespace {

struct Quality {
  QString name;
  QStringList streamTypes;  // the first is preferred
  bool isForMembers = false;
};

// The rows run from the lowest quality up, and a row's position is its rank. A stream type belongs
// in one row, because qualityOfStreamType takes the first row that contains it.
const QList<Quality>& qualities() {
  static const QList<Quality> table = {
      {"3gphd", {"3gphd"}},
      {"flv", {"flvhd", "flv", "cmaf4sd"}},
      {"mp4", {"mp4hd", "mp4", "hd", "cmaf4hd", "mp5hd"}},
      {"hd2", {"mp4hd2", "hd2", "cmaf4hd2", "mp5hd2"}},
      {"hd3", {"mp4hd3", "hd3", "cmaf4hd3", "mp5hd3"}},
      {"hls4hd2_sdr", {"hls4hd2_sdr"}, true},
      {"hls4hd3_sdr", {"hls4hd3_sdr"}, true},
  };
  return table;
}

// A missing key passes, so a node is turned away only when it states something other than what is
// expected.
bool isAbsentOr(const QVariant& node, const QString& key, const QString& expected) {
  const QVariant value = MVHD_safeObjectForKey(node, key);
  return !value.isValid() || textOf(value) == expected;
}

// Nothing unless every segment has an address. One that must not be played stays null.
std::optional<QList<MXEUpsNodeStreamModel::Segment>> readSegments(const QVariant& stream,
                                                                  bool isLocalPlay) {
  QList<MXEUpsNodeStreamModel::Segment> segments;
  for (const QVariant& node : MVHD_arrayValueForKey(stream, "segs").toList()) {
    const QString address = MVHD_asString(MVHD_safeObjectForKey(node, "cdn_url"));
    // One segment without an address discards the whole list, since the film would have a gap. The
    // caller can then still fall back to the playlist.
    if (address.isEmpty()) return {};
    const double video = amountIn(node, "total_milliseconds_video");
    // A forbidden address is kept as a null cdn_url rather than dropped, so that read() can tell
    // it from a missing one and refuse the stream.
    segments.append({playableAddress(address, isLocalPlay),
                     textOf(MVHD_safeObjectForKey(node, "fileid")),
                     static_cast<int64_t>(amountIn(node, "size")),
                     video > 0 ? video : amountIn(node, "total_milliseconds_audio")});
  }
  if (segments.isEmpty()) return {};
  return segments;
}

}  // namespace

const QStringList& risingQualities() {
  static const QStringList names = [] {
    QStringList list;
    for (const Quality& quality : qualities()) list << quality.name;
    return list;
  }();
  return names;
}

QString qualityOfStreamType(const QString& streamType) {
  for (const Quality& quality : qualities()) {
    if (quality.streamTypes.contains(streamType)) return quality.name;
  }
  return {};
}

bool isMembersQuality(const QString& quality) {
  // The names were made from the table in row order, so an index into one fits the other. An
  // unknown name has rank -1 and counts as not for members.
  const qsizetype rank = risingQualities().indexOf(quality);
  return rank >= 0 && qualities()[rank].isForMembers;
}

QString playableAddress(const QString& given, bool isLocalPlay) {
  const QString address = QString::fromStdString(WithLowerScheme(given.toStdString()));
  const auto hasScheme = [&address](const char* scheme) { return address.startsWith(scheme); };
  // A stream that the viewer names is no path, but the service sends films over HTTP alone.
  if (std::ranges::any_of(std::array{"http://", "https://"}, hasScheme) ||
      (isLocalPlay &&
       std::ranges::any_of(std::array{"rtmp://", "rtmpe://", "rtsp://"}, hasScheme))) {
    // The native player takes its addresses as lines of a playlist.
    const auto isControl = [](QChar c) { return c.category() == QChar::Other_Control; };
    return std::ranges::any_of(address, isControl) ? QString() : address;
  }
  if (!isLocalPlay || address.isEmpty()) return {};
  const QString scheme = "file://";
  return QDir::current().absoluteFilePath(address.startsWith(scheme) ? address.mid(scheme.size())
                                                                     : address);
}

double amountIn(const QVariant& node, const QString& key) {
  constexpr double kLargest = 1e15;
  const double amount = MVHD_asDouble(MVHD_safeObjectForKey(node, key));
  // NaN fails the first comparison and infinity the second, so both give 0. The upper bound also
  // keeps the cast of a segment's size to int64_t within range.
  return amount > 0 && amount < kLargest ? amount : 0;
}

std::optional<MXEUpsNodeStreamModel> MXEUpsNodeStreamModel::read(const QVariant& node,
                                                                 double videoSeconds,
                                                                 bool isLocalPlay) {
  MXEUpsNodeStreamModel stream;
  stream.stream_type = textOf(MVHD_safeObjectForKey(node, "stream_type"));
  stream.quality = qualityOfStreamType(stream.stream_type);
  if (stream.quality.isNull() || !isAbsentOr(node, "transfer_mode", "http") ||
      !isAbsentOr(node, "drm_type", "default")) {
    return {};
  }
  stream.audio_lang = textOf(MVHD_safeObjectForKey(node, "audio_lang"));
  stream.subtitle_lang =
      textOf(MVHD_safeObjectForKey(MVHD_safeObjectForKey(node, "stream_ext"), "subtitle_lang"));
  if (stream.subtitle_lang.isEmpty()) stream.subtitle_lang = "none";

  const QString playlist = MVHD_asString(MVHD_safeObjectForKey(node, "m3u8_url"));
  stream.m3u8_url = playableAddress(playlist, isLocalPlay);
  // An HLS or CMAF type plays from its playlist even when it has segments too. Without a playlist
  // it may still play from segments.
  const bool prefersHls = !playlist.isEmpty() && (stream.stream_type.startsWith("hls") ||
                                                  stream.stream_type.startsWith("cmaf"));
  const auto segments = readSegments(node, isLocalPlay);
  const auto isForbidden = [](const Segment& segment) { return segment.cdn_url.isNull(); };
  // A forbidden segment refuses the stream even if its playlist could be played, and the next line
  // does the same for a forbidden playlist beside good segments.
  if (segments && std::ranges::any_of(*segments, isForbidden)) return {};
  if (!playlist.isEmpty() && stream.m3u8_url.isNull()) return {};

  if (segments && !prefersHls) {
    stream.segs = *segments;
    return stream;
  }
  if (playlist.isEmpty()) return {};
  const double length = amountIn(node, "milliseconds_video");
  // The answer's own length goes first. Failing that, the film's length is turned from seconds
  // into milliseconds, so 90 gives 90000.
  stream.milliseconds = length > 0 ? length : videoSeconds * 1000;
  return stream;
}

// Both streams must have the same known quality, as read() sets it: the rank is used as an index
// unchecked. In "mp4", "mp4hd" at 0 is preferred to "hd" at 2.
bool MXEUpsNodeStreamModel::isPreferredTo(const MXEUpsNodeStreamModel& other) const {
  const QStringList& types = qualities()[risingQualities().indexOf(quality)].streamTypes;
  return types.indexOf(stream_type) < types.indexOf(other.stream_type);
}

MXCoreURLItems MXEUpsNodeStreamModel::urlItems() const {
  MXCoreURLItems items;
  // A stream without segments is presented as a single segment that spans the playlist, so one
  // loop serves both kinds.
  const QList<Segment> whole = {{m3u8_url, {}, 0, milliseconds}};
  for (const Segment& segment : segs.isEmpty() ? whole : segs) {
    // itemid is the list's size before the item is added, so it counts from 0. Items made from
    // segments also carry the playlist's address if the answer gave one.
    items << std::make_shared<MXCoreURLItem>(MXCoreURLItem{.url = segment.cdn_url,
                                                           .itemid = items.size(),
                                                           .seconds = segment.milliseconds / 1000,
                                                           .milliseconds = segment.milliseconds,
                                                           .size = segment.size,
                                                           .m3u8URL = m3u8_url,
                                                           .cdnUrl = segment.cdn_url,
                                                           .fileId = segment.fileid,
                                                           .subtitleType = subtitle_lang});
  }
  return items;
}
