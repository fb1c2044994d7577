#pragma once

#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {

// What differs between the kinds of advertisement.
struct MirvoPlayer::AdKind {
  int type;
  const char* name;
  PlaylistItems MirvoPlayer::*items;
  int AdMembers::*totalDuration;
  int startCode;
  int endCode;
  void (MirvoPlayer::*onStart)(const AdStart&, const Para&);
  void (MirvoPlayer::*onComplete)(int id, int index);
  // Null for the pre-ads, which are prepared like a movie.
  void (MirvoPlayer::*onPrepared)(int id, int index);
  // Null for the post-ads, which have neither a watch nor seeks.
  void (MirvoPlayer::*onPrepareStarted)(int id);
};

// The report of an advertisement's start, behind the key for its codec.
inline std::string adStatistics(const char* codecKey, const PlaylistItemInfo& ad) {
  return ReportText()
      .add(codecKey, ad.videoCode)
      .add("adFileFormat=", ad.streamType)
      .add("adUrl=", ad.url)
      .add("adDecodingType=", ad.hardwareDecode)
      .str();
}

}  // namespace MirvoPlayerNS
