/*
 * Checks the text of a block directly, and the files through the asynchronous save, which
 * saveMarked turns into a step that can be waited for.
 */
#include "player/playerengine/statistics/recorders/stake_manager.h"

#include <gmock/gmock.h>

#include <QFile>
#include <QFileInfo>
#include <QTest>

#include "tests/support/temp_folder.h"

namespace {

using testing::HasSubstr;
using testing::Not;

std::string contentOf(const QString& path) {
  QFile file(path);
  // An absent or unreadable file counts as empty, so that waiting can begin before the first
  // write.
  return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : "";
}

// Saves a block that can be told from the others, and waits until it is written.
bool saveMarked(MXEStakeManager& stakes, const QString& mark) {
  stakes.updateExtraInfo({{"mark", mark}});
  stakes.save();
  const std::string line = "mark=" + mark.toStdString() + ",\n";
  return QTest::qWaitFor([&] { return contentOf(stakes.logPath()).find(line) != line.npos; },
                         30'000);
}

TEST(StakeManager, ABlockHasItsLinesSpansAndFigures) {
  MXEStakeManager stakes;
  // Only milestone 3 is reached, so every span lacks at least one of its ends and is 0.
  stakes.stake(3);
  stakes.stake("one", 0.25);
  stakes.stake("two", 2);
  stakes.corvaplayerStakeInfo({{"HLSInfo", "x"}, {"D_PIPE_Create", 7}});
  const std::string block = stakes.makeStakeInfo().toStdString();
  EXPECT_THAT(block, testing::StartsWith("kq==one: 250.000000，\nkq==two: 2000.000000"));
  EXPECT_THAT(block, HasSubstr("player_init_2_play_api=0,\n"));
  // HLSInfo is among the figures that are removed, so D_PIPE_Create alone follows the last span.
  EXPECT_THAT(block, testing::EndsWith("first_ad_frame=0,\nD_PIPE_Create=7,\n\n=====\n"));
  EXPECT_THAT(stakes.makeStakeInfo().toStdString(), Not(HasSubstr("kq==")));
}

TEST(StakeManager, ItsFilesStaySmallAndKeepTheLatestBlocks) {
  const support::TempHome home;
  MXEStakeManager stakes;
  const QString path = stakes.logPath();
  // The value is cut to 10,000 characters in each block, so 350 blocks make some 3.5 MB, more than
  // three times the limit of 1,048,576 bytes.
  stakes.updateExtraInfo({{"huge", QString(5'000'000, 'x')}});
  for (int i = 0; i < 350; ++i) stakes.save();
  ASSERT_TRUE(saveMarked(stakes, "first"));
  ASSERT_TRUE(saveMarked(stakes, "second"));
  EXPECT_THAT(contentOf(path), HasSubstr("mark=first"));
  for (const QString& file : {path, path + ".old"}) {
    EXPECT_LT(QFileInfo(file).size(), 1'100'000);
    EXPECT_TRUE(contentOf(file).ends_with("\n=====\n"));
  }
  stakes.removeStakeFile();
  EXPECT_FALSE(QFile::exists(path) || QFile::exists(path + ".old"));
}

}  // namespace
