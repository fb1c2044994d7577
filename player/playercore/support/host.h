#pragma once

#include <QString>
#include <QVariant>

#include <functional>
#include <memory>

class MXCoreCastingPlayer;

// What the player's layers need from the application above them. Any entry may be empty: the
// switches then have their defaults, no play log is written, and nothing can be cast.
struct PlayerHost {
  // The remote switches, asked on any thread. A group is a map; invalid when there is none.
  std::function<QVariant(const QString& group)> getGroupConfigByGroupName;
  std::function<QString(const QString& group, const QString& key, const QString& defaultConfig)>
      getConfigByGroupName;

  // Writes a line of the play log, on any thread.
  std::function<void(const QString& tag, int level, const QString& exception,
                     const QString& content)>
      log;

  // On the main thread.
  std::function<std::shared_ptr<MXCoreCastingPlayer>()> makeCastingPlayer;

  // Any thread may call these two. A call that is under way ends with the entry it began with.
  static std::shared_ptr<const PlayerHost> current();
  static void change(const std::function<void(PlayerHost&)>& edit);
};
