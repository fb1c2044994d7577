/*
 * Checks the counters with made-up times in place of the clock, so that the expected durations can
 * be worked out by hand. The cases cover overlapping downloads, a reset while one runs, slots
 * shared by ids and tags that are replaced.
 */
#include "media/libnetcache/base/mv_player_statistics.h"

#include <gtest/gtest.h>

TEST(PlayerStatistics, CountOverlappingDownloadsOnce) {
  MVPlayerStatistics players;
  players.downloadStarted(1, 100);
  players.downloadStarted(1, 110);
  players.downloadEnded(1, 120);
  // 100 to 130 counts once although two downloads overlap. Taking the time starts a new count at
  // 130, so the next result is 150 - 130 = 20.
  EXPECT_EQ(players.takeDownloadTimeUs(1, 130), 30);
  players.downloadEnded(1, 150);
  EXPECT_EQ(players.takeDownloadTimeUs(1, 900), 20);
  EXPECT_EQ(players.takeDownloadTimeUs(1, 950), 0);
}

TEST(PlayerStatistics, GoOnCountingAfterAResetDuringADownload) {
  MVPlayerStatistics players;
  players.downloadStarted(1, 100);
  players.reset(-1);
  players.downloadEnded(1, 120);
  players.downloadStarted(1, 200);
  players.downloadEnded(1, 205);
  // Only 200 to 205 is left; the late end of the download that ran across the reset adds nothing.
  EXPECT_EQ(players.takeDownloadTimeUs(1, 900), 5);
}

TEST(PlayerStatistics, ShareSlotsButNotRecords) {
  MVPlayerStatistics players;
  for (const int32_t player : {5, 6, -999}) {
    players.addBytes(player, 10);
    players.setSpeed(player, 2);
    players.setTaskLimit(player, 4);
  }
  // 133 is 5 + 128: the same slot, but a record of its own with the default limit.
  EXPECT_EQ(players.totalBytes(133), 10);
  EXPECT_EQ(players.taskLimit(133), 1);
  EXPECT_EQ(players.takePeriodBytes(-999), 0);
  EXPECT_EQ(players.taskLimit(-999), 1);

  players.reset(5);
  EXPECT_EQ(players.totalBytes(5), 0);
  EXPECT_EQ(players.speed(5), 2);
  EXPECT_EQ(players.totalBytes(6), 10);
  // Records go for all players, slots only for the one that is reset.
  EXPECT_EQ(players.taskLimit(6), 1);
}

TEST(PlayerStatistics, KeepATagThatWasHandedOut) {
  MVPlayerStatistics players;
  const std::string text(100, 'a');
  players.setTag(1, text);
  const char* tag = players.tag(1);
  players.setTag(1, "other");
  players.reset(1);
  EXPECT_EQ(players.tag(1), nullptr);
  EXPECT_EQ(tag, text);
}
