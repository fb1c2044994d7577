/*
 * Checks the comment models from parsing to storage: properties, decoration, links, role order,
 * cache eviction, settings, clock, database and calls by name. Small builders at the top make
 * comments and groups from the same JSON shape the service's data is read from. Several tests
 * write to shared instances and stored settings, so their effects can outlast the test.
 */
#include <gmock/gmock.h>

#include <QSqlQuery>
#include <QTimer>

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/PlayCenter/barrage_models/barrage_clock.h"
#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "app/PlayCenter/barrage_models/core_data_helper.h"
#include "app/PlayCenter/barrage_models/data_store.h"
#include "app/PlayCenter/barrage_models/reflection.h"
#include "app/PlayCenter/barrage_models/user_model.h"
#include "app/PlayCenter/barrage_models/watching_settings.h"
#include "app/kit/local_database.h"

namespace {

QVariant json(const char* text) { return MVBarrageUtil::parseJSONData(text); }

// The play time is in milliseconds: 61999 is read as second 61, cut and not rounded.
MVUserBarrageInfo commentWith(const QVariant& properties, const QVariant& uid = {}) {
  MVUserBarrageInfo comment;
  comment.mergeFromJSON(
      QVariantMap{{"content", "hi"}, {"playat", 61999}, {"propertis", properties}, {"uid", uid}});
  return comment;
}

// The comments play at second 61 but go into the group of minute 0, where the cache test finds
// them at second 1.
MVUserBarrageGroupData groupOf(int comments) {
  MVUserBarrageGroupData group(0);
  for (int i = 0; i < comments; ++i) group.addBarrage(commentWith({}));
  return group;
}

TEST(BarrageInfo, OddPropertiesLeaveTheDefaults) {
  using enum BarragePosition;
  // The properties must be a JSON text: the same position 4 counts inside a text but is ignored in
  // a ready-made dictionary. Null gives white, while a real 0 stays 0. The number 4290089283 is
  // 0xFFB59143, so the top byte is kept.
  const struct {
    QVariant properties;
    BarragePosition position;
    int64_t color;
    BarrageType type = BarrageType::User;
  } cases[] = {{{}, Scrolling, 0xFFFFFF},
               {"{oops", Scrolling, 0xFFFFFF},
               {QVariantMap{{"pos", 4}}, Scrolling, 0xFFFFFF},
               {R"({"pos":"4","color":null})", Top, 0xFFFFFF},
               {R"({"pos":6,"color":4290089283})", Bottom, 0xFFB59143},
               {R"({"pos":5,"color":0,"dmflag":5})", Scrolling, 0, BarrageType::Highlighted}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.properties.toString().toStdString());
    const MVUserBarrageInfo comment = commentWith(c.properties);
    EXPECT_EQ(comment.positionType, c.position);
    EXPECT_EQ(comment.textColorValue, c.color);
    EXPECT_EQ(comment.barrageType, c.type);
    EXPECT_EQ(comment.playAtSecond, 61);
  }
}

TEST(BarrageInfo, IsDecoratedByUidsButNotByMissingOnes) {
  const auto profile = MVVideoBarrageProfile::buildFromJsonDict(
      json(R"({"style_uidcodes": [3, {"name": "nobody"}, {"id": 7, "name": "Star"}]})"));
  // The comment has no uid and the viewer's id is empty, yet the two must not count as equal. Nor
  // may the profile's entry without an id apply to it.
  MVUserBarrageInfo anonymous = commentWith({});
  anonymous.decorateWithBarrageProfile(profile, "");
  EXPECT_FALSE(anonymous.isSentBySelf);
  EXPECT_EQ(anonymous.barrageType, BarrageType::User);

  // The uid is the number 7 here and the text "7" below, and they still match. The nickname comes
  // from the profile, but the decorated text takes both its names from the comment's own
  // properties.
  MVUserBarrageInfo own = commentWith(R"({"starRead": {"starNickName": "S", "nickName": "N"}})", 7);
  own.decorateWithBarrageProfile(profile, "7");
  EXPECT_TRUE(own.isSentBySelf);
  EXPECT_EQ(own.nickname, "Star");
  EXPECT_EQ(own.beautifiedContents(), " S 翻牌 N的：hi");
}

TEST(BarrageAction, OnlyKnownLinksLeadAnywhere) {
  using Action = MVBarrageUserActionModel;
  // The first link covers several rules at once: outer white space and case do not matter, a part
  // without an equals sign is skipped, the last id wins, and its decoded value is passed on as
  // "v". The second has no id and so leads nowhere.
  const struct {
    const char* link;
    Action::Type type;
    QVariantMap parameters = {};
  } cases[] = {{" NATIVE://Video?x&id=1&id=a%20b\n", Action::kPlayVideo, {{"v", "a b"}}},
               {"native://video?v=1", Action::kNone},
               {"native://go2payvip", Action::kPayVip},
               {"https://example.org/a", Action::kOpenWebPage, {{"url", "https://example.org/a"}}},
               {"file:///etc/passwd", Action::kNone}};
  for (const auto& c : cases) {
    const Action action = Action::buildFromUrlString(c.link).value_or(Action());
    EXPECT_EQ(action.actionType, c.type) << c.link;
    EXPECT_EQ(action.parameters, c.parameters) << c.link;
  }
}

TEST(BarrageCosplay, TheLastListedRoleEndsFirst) {
  auto info = MVBarrageCosplayInfo::buildFromJsonDict(
      json(R"({"results": {"items": [{"id": 1}, {"id": 2}, 0, {"id": 3}]}})"));
  // The element 0 is no dictionary and has been dropped; 9 names no role and is passed over.
  info.value().sortRolesByIds({1, 9, 2});
  QList<int64_t> ids;
  for (const auto& role : info->cosplayRoleArray) ids << role.roleId;
  EXPECT_THAT(ids, testing::ElementsAre(2, 1, 3));
}

TEST(BarrageDataStore, DropsTheLeastRecentlyUsedButNeverTheLastTwo) {
  MVBarrageDataStore store;
  for (int minute = 0; minute <= 30; ++minute) {
    store.addUserBarrages(groupOf(1), minute, "v");
    // Reading minute 0 each time keeps it recent, so the 31st group pushes out minute 1 instead.
    EXPECT_FALSE(store.userBarragesAtSecond(1, "v").isEmpty());
  }
  EXPECT_FALSE(store.userBarragesAtMinute(1, "v"));
  EXPECT_TRUE(store.userBarragesAtMinute(2, "v"));

  // The count limit alone would drop just minutes 3 and 4 here. That minute 0 goes too shows the
  // cost limit at work, while the two large groups stay as the last ones put.
  store.addUserBarrages(groupOf(5000), 40, "v");
  store.addUserBarrages(groupOf(5000), 41, "v");
  EXPECT_TRUE(store.userBarragesAtMinute(40, "v") && store.userBarragesAtMinute(41, "v"));
  EXPECT_FALSE(store.userBarragesAtMinute(0, "v"));
}

TEST(BarrageUserProfile, FallsBackOnTheVideosDefaultsAndCarriesOldFiltersOver) {
  // The old filter list has to be in the settings before the profile is built. Its 6 stands for
  // the bottom position, as in the properties above.
  THDataManager::sharedManager()->importWithObject(QVariantList{6, 3},
                                                   settings_keys::filteringPositionTypes);
  auto* defaults = MVBarrageWatchingSettings::sharedInstance();
  defaults->setDefaultSettings({{"showDuration", 6}, {kMVBarrageWatchingType, 2}});
  MVBarrageUserProfile profile;
  EXPECT_TRUE(profile.isFilteringBottomBarrage());
  EXPECT_FALSE(profile.isFilteringTopBarrage());
  EXPECT_EQ(defaults->defaultVelocity(), 1.5);
  EXPECT_EQ(profile.displayArea(), 0);
  // Even switching off counts as a choice by the user: the area is no longer the 0 seen before.
  profile.setIsBarrageSwitchOn(false);
  EXPECT_EQ(profile.displayArea(), 0.3f);
}

TEST(BarrageClock, KeepsTheServicesLeadInTheSettings) {
  MVBarrageClock::adjustClockWithServerTime(MVBarrageClock::timeForUserDeviceBySecond() + 3000);
  // A server time of 0 must be ignored; otherwise it would replace the lead of 3000 seconds just
  // set.
  MVBarrageClock::adjustClockWithServerTime(0);
  EXPECT_NEAR(MVBarrageClock::timeForServerBySecond() - MVBarrageClock::timeForUserDeviceBySecond(),
              3000, 30);
  EXPECT_NEAR(THDataManager()
                  .exportWithObjectForKey(settings_keys::MVBarrageServerDifferenceTime)
                  .toDouble(),
              3000, 30);
}

TEST(BarrageCoreDataHelper, ReadsAndDeletesWithBoundValues) {
  auto* helper = MVBarrageCoreDataHelper::sharedInstance();
  // A second handle on the same file, as the helper itself has no way to create tables or insert
  // rows.
  QSqlQuery query(kit::openDatabase(helper->storeURL().toLocalFile(), {}));
  ASSERT_TRUE(query.exec("CREATE TABLE Note (text)"));
  ASSERT_TRUE(query.exec("INSERT INTO Note VALUES ('a'), ('c'), ('b')"));
  // The text is bound as a value, so it is compared as a whole, matches no row and deletes
  // nothing.
  helper->deleteRecordsInTable("Note", {{"text", "' OR 1 --"}});
  // A fault is enough for deleting, since only the table and the rowid are used. If nothing were
  // found, the default record would delete nothing and the count below would be 3.
  helper->deleteRecord(
      helper->getRecordsFromTable("Note", QVariantMap{{"text", "a"}}, true).value(0));
  const auto left = helper->getRecordsFromTable("Note", "text", true);
  ASSERT_EQ(left.size(), 2);
  EXPECT_EQ(left[0].values["text"], "b");
}

TEST(Reflection, ReachesWhatTheObjectHasAndReportsAMissingKey) {
  QTimer timer;
  // The text is converted to the integer that start takes; a minute is long enough for the timer
  // not to fire during the test.
  mvbarrage_safePerformSelector(&timer, "start", "60000");
  EXPECT_EQ(timer.interval(), 60000);
  EXPECT_TRUE(timer.isActive());
  mvbarrage_safePerformSelector(&timer, "stop");
  EXPECT_FALSE(timer.isActive());
  // An unknown method name must be passed over without harm.
  mvbarrage_safePerformSelectorWithName(&timer, "nothing", 1);

  BarrageError error;
  mvbarrage_safeSetValue(&timer, true, "singleShot");
  // The error stays empty on success, which is checked before the missing property "size" sets it.
  mvbarrage_safeSetValue(&timer, 5, QString("interval"), &error);
  EXPECT_TRUE(timer.isSingleShot() && timer.interval() == 5 && !error);
  mvbarrage_safeSetValue(&timer, 5, QString("size"), &error);
  EXPECT_EQ(error.value().code, 1);
  EXPECT_EQ(error->domain, "");
}

}  // namespace
