/*
 * Checks how texts from the shared ConfigCenter and from a source's own parameters become session
 * settings, player properties and source options. Each test first calls store(), which empties the
 * singleton before filling it, so no test inherits another's values. The tests then run the tuning
 * functions on fresh settings and compare the results, including bounds, the choice by item type
 * and a daily time window.
 */
#include <gmock/gmock.h>

#include "media/configcenter/store/config_center.h"
#include "player/session/tuning/item_options.h"
#include "player/session/tuning/param_lists.h"
#include "player/session/tuning/source_params.h"

namespace MirvoPlayerNS {
namespace {

void store(const std::map<int, std::string>& texts) {
  ConfigCenter::getInstance()->clearConfigs();
  for (const auto& [key, text] : texts) ConfigCenter::getInstance()->setConfigString(key, text);
}

TEST(Tuning, BoundsRemoteValuesAndGoesOnAfterABadOne) {
  store({{30, "5"},
         {33, "101"},
         {47, "5000"},
         {102, "5"},
         {109, "-1"},
         {250, "9"},
         {54, "80"},
         {122, "8,20"},
         {3, "3000"}});
  SessionSettings settings;
  std::map<int, std::string> properties;
  applyConfigStore(settings, [&](int key, const std::string& text) { properties[key] = text; },
                   {19, 59});
  // The whole map is compared, so a property too many fails the test just like a wrong or missing
  // one.
  EXPECT_EQ(properties,
            (std::map<int, std::string>{
                {2, "4,4,8"}, {3, "3000"}, {4, "2,2"}, {30, "0"}, {104, ""}, {138, "1"}}));
  EXPECT_EQ(settings.mMemFreeRate, 40);
  EXPECT_EQ(settings.mSpeedSampleInterval, INT32_MAX);
  EXPECT_EQ(settings.mHlsBufferTime, 10);
  EXPECT_EQ(settings.mSourceAdaptiveMode, 1);
  EXPECT_EQ(settings.mFeedBufferTime, 9);
  PlaylistItemInfo movie;
  fillTimeouts(movie, settings);
  EXPECT_EQ(movie.prepareTimeout, INT32_MAX);
}

TEST(Tuning, GivesAMovieItsParametersAndAnAdOnlyTheCommonOnes) {
  store({});
  for (const int type : {kItemMovie, kItemPreAd}) {
    SessionSettings settings;
    PlaylistItemInfo item;
    item.type = type;
    item.streamType = kStreamFlv;
    // The gap in "8,,30" must not spoil its neighbours: below, 4 gives 8 and 0 gives 30.
    readSourceParams({{"zplayer_subtitle_path", "/a.ass"}, {"zplayer_buffertime_playing", "8,,30"}},
                     item, settings, nullptr, {});
    SourceOptions options;
    fillSourceOptions(options, item, settings, 60);
    EXPECT_STREQ(options.valueOf("source subtitle path1"), type == kItemMovie ? "/a.ass" : nullptr);
    EXPECT_STREQ(options.valueOf("source stream type"), type == kItemMovie ? "3" : nullptr);
    EXPECT_EQ(playingBufferTime(settings, 0), 30);
    EXPECT_EQ(playingBufferTime(settings, 4), 8);
  }
}

TEST(Tuning, ControlsTheSpeedOnlyInItsTimeWindow) {
  store({{54, "17"}, {122, "8,22_30,0"}, {132, "0,200,250"}});
  // "8,22_30,0" pairs hours with minutes: from 8:30 to 22:00, both included. So 8:29 and 22:01
  // give 0, while the two ends give the stored 17.
  for (const auto& [time, mode] :
       {std::pair<TimeOfDay, int>{{8, 29}, 0}, {{8, 30}, 17}, {{22, 0}, 17}, {{22, 1}, 0}}) {
    EXPECT_EQ(speedControlMode(true, "http://h/a", false, time), mode);
  }
  SpeedControl control;
  EXPECT_EQ(speedControlList(control, 0).getInt32(10), 250);
  EXPECT_EQ(control.mCurTargetBuffer, 250);
}

}  // namespace
}  // namespace MirvoPlayerNS
