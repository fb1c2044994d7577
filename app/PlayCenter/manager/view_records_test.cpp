#include <gtest/gtest.h>

#include "app/PlayCenter/manager/view_records.h"
#include "app/PlayCenter/models/player_model.h"
#include "player/playerengine/engine/engine_player.h"

TEST(ViewRecords, PlaysThatFollowByThemselvesCarryTheChosenOnesId) {
  const MXEnginePlayer engine(MXEngineConfigurationItem{});
  const PlayerModel model;
  const QVariantMap chosen{{"spm-url", "a.b"}};
  const QVariantMap following{
      {"vvSource", play_sources::kAutoShow}, {"spm-url", "a.b.c.d"}, {"point", 1500}};
  QString chain;

  const QVariantMap first = creatVVStartLogParam({chosen, engine, model, 200, false, false}, chain);
  const QString id = chain;
  EXPECT_FALSE(id.isEmpty() || first.contains("LUCSessionID") || first.contains("dataOrigin"));
  EXPECT_EQ(first["playtrigger"], "1");

  EXPECT_EQ(
      creatVVStartLogParam({following, engine, model, 200, false, false}, chain)["LUCSessionID"],
      id);
  const QVariantMap end = creatVVEndLogParam({following, engine, model, 200, false, false}, chain);
  EXPECT_EQ(end["LUCSessionID"], id);
  EXPECT_EQ(end["vvreason"], "lianbo-plist");
  EXPECT_EQ(end["dataOrigin"], "c");
  EXPECT_EQ(end["startplaytime"], "1.50");
}
