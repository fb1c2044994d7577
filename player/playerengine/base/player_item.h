#pragma once

#include <QString>

#include <optional>

#include "player/playercore/contracts/player_items.h"

// What is being played, as the modules see it. An item that has no such thing answers nothing; one
// that has it, but not now, answers a null text.
class MXEnginePlayerItem {
 public:
  virtual ~MXEnginePlayerItem() = default;

  virtual QString title() const { return {}; }
  virtual std::optional<QString> videoId() const { return {}; }
  virtual std::optional<QString> showId() const { return {}; }
  virtual std::optional<QString> preloadInfo() const { return {}; }
  virtual std::optional<QString> dolby_type() const { return {}; }
  virtual std::optional<MXCoreURLItems> videoURLsWithQuality(const QString& /*name*/) const {
    return {};
  }
};
