#pragma once

#include <QHash>
#include <QSet>

#include "player/playercore/contracts/player_items.h"

class MXEMirvoPlayModel;

// What the core plays: one language of a video, in all qualities that are offered.
class MXCorePlayerItemImp : public MXCorePlayerItem {
 public:
  // The model has made its choice. `from` is in seconds.
  MXCorePlayerItemImp(const MXEMirvoPlayModel& model, double from);

  // What is not in their table is "flv".
  static QString engineQuality(uint64_t number);
  static uint64_t coreQuality(const QString& name);

  bool isH265URL(uint64_t number) const override { return mH265Qualities.contains(number); }
  MXCoreURLItems videoURLsWithQuality(uint64_t number) const override;
  MXCoreURLItems topVideoURLsWithQuality(uint64_t number) const override;

 private:
  QHash<uint64_t, MXCoreURLItems> mURLs;
  QSet<uint64_t> mH265Qualities;
};

struct MXEngineVideoURLProcess {
  // Whether the address asks for a master playlist, by "sm=1".
  static bool p_isM3u8UrlHasParamsm(const QString& url);
};
