/*
 * Runs the property store against a fake remote switch service. A test fills the fake's map of
 * namespaces, starts a load and compares what the store then holds, or what was logged, with the
 * expected result. The store is a singleton that all tests share, so the fixture clears it after
 * each test and load() clears it before each load. Several tests repeat a case with the form
 * switch at "0" and "1", because loading by key and by namespace must give the same properties.
 */
#include "media/configcenter/store/config_center.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "common/osal/zud_log.h"
#include "media/configcenter/store/switch_table.h"

namespace {
using Texts = std::map<int32_t, std::string>;

constexpr const char* kFormSwitch = "get_vantor_by_namesapce";

// Counts getConfigs() but not getInfo(), so a count of 0 after a load shows that it went by key.
// Both use operator[], which adds an unknown namespace as an empty one and so changes the map even
// on a read: two threads must not use one fake at the same time.
struct FakeService : RemoteSwitchSource {
  std::map<std::string, std::string> getConfigs(const std::string& nameSpace) override {
    ++fetches;
    return fetchesWork ? switches[nameSpace] : std::map<std::string, std::string>{};
  }
  std::string getInfo(const std::string& nameSpace, const std::string& key) override {
    const auto entry = switches[nameSpace].find(key);
    return entry == switches[nameSpace].end() ? "" : entry->second;
  }

  // Every namespace has every key, with the name of the namespace as its value.
  void offerEverything() {
    for (const char* nameSpace :
         {"network_retry_config", "network_retry_config_live", "adaptive_bitrate",
          "adaptive_bitrate_4g", "player_engine_buffer", "player_monitor", "screendetection",
          "speed_control_config", "speed_control_config_4g", "speed_control_config_live",
          "player_new_core", "network_proto_info", "player_subtitle_fonts"}) {
      for (const auto rows : switch_table::kAll) {
        for (const SwitchRow& row : rows) switches[nameSpace][row.key] = nameSpace;
      }
    }
  }

  std::map<std::string, std::map<std::string, std::string>> switches;
  bool fetchesWork = true;
  int fetches = 0;
};

class ConfigStore : public testing::Test {
 protected:
  ConfigStore() { ZudLogSetOutput(0); }
  ~ConfigStore() override { mStore.clearConfigs(); }

  Texts stored() const {
    Texts texts;
    // The largest number in the switch table is 482. A property numbered 500 or more would go
    // unnoticed by the tests that compare the whole store.
    for (int32_t number = 0; number < 500; ++number) {
      const std::string text = mStore.getConfigString(number);
      if (!text.empty()) texts[number] = text;
    }
    return texts;
  }

  // What a load puts into an empty store.
  Texts load(const char* form, int isLive = 0, int isWifi = 1) {
    mStore.clearConfigs();
    mService->fetches = 0;
    // The switch goes into the namespace for this kind of play. The other one keeps the form of an
    // earlier load in the same test.
    mSwitches[isLive ? "network_retry_config_live" : "network_retry_config"][kFormSwitch] = form;
    mStore.getConfigsFromJava(mService, isLive, isWifi);
    return stored();
  }

  std::string logOfLoad(const char* form) {
    testing::internal::CaptureStdout();
    ZudLogSetOutput(2);
    load(form);
    ZudLogSetOutput(0);
    return testing::internal::GetCapturedStdout();
  }

  ConfigCenter& mStore = *ConfigCenter::getInstance();
  const std::shared_ptr<FakeService> mService = std::make_shared<FakeService>();
  // Must stay below mService: members are initialized in the order of their declaration, and this
  // one binds to a map inside the fake.
  decltype(FakeService::switches)& mSwitches = mService->switches;
};

TEST_F(ConfigStore, KeepsTextAndIntegerOfANumberApart) {
  mStore.setConfigInt32(7, 5);
  mStore.setConfigString(7, " 6 ");
  // An empty text does not replace the one already there, so " 6 " survives with its spaces.
  mStore.setConfigString(7, "");
  EXPECT_EQ(mStore.getConfigString(7), " 6 ");

  // One delete takes only the text and leaves the integer 5; the second takes the integer, after
  // which the number reads as INT32_MIN.
  mStore.deleteConfig(7);
  EXPECT_EQ(mStore.getConfigString(7), "");
  EXPECT_EQ(mStore.getConfigInt32(7), 5);
  mStore.deleteConfig(7);
  EXPECT_EQ(mStore.getConfigInt32(7), INT32_MIN);

  mStore.setConfigInt32(7, 5);
  mStore.setConfigString(7, "6");
  mStore.clearConfigs();
  EXPECT_EQ(mStore.getConfigString(7), "");
  EXPECT_EQ(mStore.getConfigInt32(7), INT32_MIN);
}

TEST_F(ConfigStore, TheServiceChoosesTheFormAndBothFillTheSame) {
  mService->offerEverything();
  const Texts expected = load("1");
  // The loaded tables have 267 rows, but 137 stands in two of them.
  EXPECT_EQ(expected.size(), 266u);
  // An empty switch, or one that starts with a number other than zero, means by namespace; "0" and
  // "abc" mean by key. 4294967296 is 2^32, which would turn into 0 and choose the wrong form if it
  // were cut to 32 bits.
  const struct {
    const char* form;
    int fetches;
  } cases[] = {{"", 6}, {"2", 6}, {" -1x", 6}, {"4294967296", 6}, {"0", 0}, {"abc", 0}};
  for (const auto& c : cases) {
    EXPECT_EQ(load(c.form), expected) << c.form;
    EXPECT_EQ(mService->fetches, c.fetches) << c.form;
  }
}

TEST_F(ConfigStore, TakesTheNamespacesOfThePlayAndTheNetwork) {
  mService->offerEverything();
  const char* const live = "network_retry_config_live";
  const char* const onDemand = "network_retry_config";
  // A live play takes its buffer settings from the retry namespace, and its speed namespace does
  // not depend on the network. Both the retry and the speed namespace offer 137, so expecting the
  // speed one also fixes which of the two loads comes last.
  const struct {
    int isLive, isWifi;
    const char *retry, *bitrate, *buffer, *speed;
  } cases[] = {
      {0, 1, onDemand, "adaptive_bitrate", "player_engine_buffer", "speed_control_config"},
      {0, 0, onDemand, "adaptive_bitrate_4g", "player_engine_buffer", "speed_control_config_4g"},
      {1, 1, live, "adaptive_bitrate", live, "speed_control_config_live"},
      {1, 0, live, "adaptive_bitrate_4g", live, "speed_control_config_live"}};
  for (const auto& c : cases) {
    const Texts expected = {{28, c.retry},
                            {426, c.retry},
                            {109, c.bitrate},
                            {335, c.bitrate},
                            {1, c.buffer},
                            {231, c.buffer},
                            {54, c.speed},
                            {137, c.speed},
                            {410, "player_monitor"},
                            {417, "screendetection"},
                            {33, "player_new_core"},
                            {353, "player_new_core"},
                            {480, "network_proto_info"},
                            {301, "player_subtitle_fonts"}};
    for (const char* form : {"0", "1"}) {
      EXPECT_THAT(load(form, c.isLive, c.isWifi), testing::IsSupersetOf(expected)) << form;
    }
  }
}

TEST_F(ConfigStore, SomeSwitchesAreAskedForSinglyEvenByNamespace) {
  mService->offerEverything();
  // getInfo() still answers, so what is left is the eight kSingly rows and the three sizes 10, 11
  // and 33.
  mService->fetchesWork = false;
  std::vector<int32_t> numbers;
  for (const auto& entry : load("1")) numbers.push_back(entry.first);
  EXPECT_THAT(numbers, testing::ElementsAre(10, 11, 33, 54, 109, 301, 353, 417, 418, 419, 480));
}

TEST_F(ConfigStore, ALoadRemovesNothing) {
  mSwitches["network_retry_config"] = {
      {"seek_mode", ""}, {"speed_control_launch_time", "9"}, {"unknown", "1"}};
  mSwitches["speed_control_config"] = {{"speed_control_launch_time", ""}};
  mSwitches["player_engine_buffer"] = {{"buffertime_before_play", "3"}, {"buffertime_playing", ""}};
  mStore.setConfigString(propertyNumber("seek_mode"), "old");
  mStore.getConfigsFromJava(nullptr, 0, 1);
  EXPECT_EQ(stored(), (Texts{{108, "old"}}));

  // Not load(), which would clear "old" first. The empty seek_mode leaves 108 alone, the empty
  // launch time in the second namespace leaves the "9" of the first, and the empty
  // buffertime_playing fills neither 21 nor its copy 231. The values of 10, 11 and 33 are
  // fallbacks.
  mStore.getConfigsFromJava(mService, 0, 1);
  EXPECT_EQ(stored(),
            (Texts{{10, "16"}, {11, "16"}, {20, "3"}, {33, "20"}, {108, "old"}, {137, "9"}}));
}

TEST_F(ConfigStore, BufferSizesFollowTheMemoryOfTheDevice) {
  mSwitches["player_new_core"] = {{"mid_device_netcache_size", "30"},
                                  {"low_device_hal_buffer_size", "8"}};
  // The sizes change above 600 and above 1100: 600 takes the low_device switch, 601 and 1100 the
  // middle values, 1101 the highest. Empty open switches count as on, while "0" and "on", which
  // has no number in it, count as off. Turning off the net cache drops both 10 and 33, turning off
  // the other drops 11.
  const struct {
    const char *memory, *netCacheSwitch, *halSwitch;
    Texts expected;
  } cases[] = {{"1101", "", "", {{10, "40"}, {11, "40"}, {33, "20"}}},
               {"4294967296", "1", "2", {{10, "40"}, {11, "40"}, {33, "20"}}},
               {"1100", "", "", {{10, "30"}, {11, "32"}, {33, "20"}}},
               {"601", "0", "", {{11, "32"}}},
               {"600", "on", "", {{11, "8"}}},
               {"", "", "0", {{10, "16"}, {33, "20"}}}};
  for (const auto& c : cases) {
    mSwitches["internal"] = {{"total_memory_size", c.memory}};
    mSwitches["player_engine_buffer"] = {{"dynamic_netcache_size_open", c.netCacheSwitch},
                                         {"dynamic_hal_buffer_size_open", c.halSwitch}};
    for (const char* form : {"0", "1"}) EXPECT_EQ(load(form), c.expected) << c.memory;
  }
}

TEST_F(ConfigStore, LogsTheMarkedSwitchesAndNoForgedLines) {
  mSwitches["network_retry_config"] = {{"switch_multi_cdn", ""}, {"stealtime_max", "1\nforged"}};
  mSwitches["player_engine_buffer"] = {{"buffertime_for_feed", ""}};
  const struct {
    const char* text;
    bool byNamespace, byKey;
  } cases[] = {
      {"getConfigsNamespaceBuffer ns:network_retry_config, key:switch_multi_cdn, value:\n", true,
       false},
      {"key:seek_mode,", false, false},
      {"key:stealtime_max,", false, false},
      {"key:key_timeout,", false, true},
      {"key:buffertime_for_feed,", true, false},
      {"getConfigsNamespacePlayerMonitor ns:screendetection, key:mode, value:\n", true, true},
      {"\nforged", false, false}};
  const std::string byNamespace = logOfLoad("1");
  const std::string byKey = logOfLoad("0");
  for (const auto& c : cases) {
    EXPECT_EQ(byNamespace.find(c.text) != std::string::npos, c.byNamespace) << c.text;
    EXPECT_EQ(byKey.find(c.text) != std::string::npos, c.byKey) << c.text;
  }
}

TEST_F(ConfigStore, ASingleRemoteValueIsNotStored) {
  mSwitches["network_retry_config"] = {{"seek_mode", "2"}};
  EXPECT_EQ(mStore.getRemoteConfig(mService, "network_retry_config", "seek_mode"), "2");
  EXPECT_EQ(mStore.getRemoteConfig(nullptr, "network_retry_config", "seek_mode"), "");
  EXPECT_EQ(stored(), Texts{});
}

TEST_F(ConfigStore, ReadersSeeWholeValuesWhileAnotherSessionLoadsAndClears) {
  mService->offerEverything();
  // Two loaders fill this property; with one value, it does not matter whose a reader sees.
  mSwitches["network_retry_config"].erase("speed_control_launch_time");
  const Texts all = load("1");
  // Only this thread uses the fake from here on. Being a jthread, it is joined at the end of the
  // test, before `all` and the fixture go away.
  const std::jthread other([this] {
    for (int round = 0; round < 10; ++round) load("1");
  });
  for (int round = 0; round < 20; ++round) {
    // A reader may find any part of the properties, as the other thread clears and refills them,
    // but each text it does find must be complete.
    for (const auto& [number, text] : stored()) EXPECT_EQ(text, all.at(number));
  }
}
}  // namespace
