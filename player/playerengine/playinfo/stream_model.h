#pragma once

#include <QStringList>
#include <QVariant>

#include <optional>

#include "player/playercore/contracts/player_items.h"

// The names of the qualities that can be chosen, from the lowest up.
const QStringList& risingQualities();
// Null for a type that cannot be played.
QString qualityOfStreamType(const QString& streamType);
bool isMembersQuality(const QString& quality);

// What a player may be given of an address from an answer: a web address as it is, and in a local
// play also one of RTMP, and a file by its absolute path. Otherwise null.
QString playableAddress(const QString& address, bool isLocalPlay);
// A finite number of an answer that is not below 0; otherwise 0.
double amountIn(const QVariant& node, const QString& key);

// One usable stream of an answer: one language in one quality.
struct MXEUpsNodeStreamModel {
  struct Segment {
    QString cdn_url;
    QString fileid;
    int64_t size = 0;
    double milliseconds = 0;
  };

  // Nothing for a stream that cannot be played.
  static std::optional<MXEUpsNodeStreamModel> read(const QVariant& node, double videoSeconds,
                                                   bool isLocalPlay);

  bool isPreferredTo(const MXEUpsNodeStreamModel& other) const;
  // New ones at each call, since the core changes them.
  MXCoreURLItems urlItems() const;

  QString stream_type;
  QString quality;
  QString audio_lang;
  QString subtitle_lang;  // "none": the picture has no subtitles
  QString m3u8_url;
  QList<Segment> segs;      // none when it plays as HLS
  double milliseconds = 0;  // of the HLS playlist; 0 when it is not known
};
