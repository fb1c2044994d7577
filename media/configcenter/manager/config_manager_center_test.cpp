/*
 * Drives the configuration manager through two real files in a temporary folder, one with its
 * saved settings and one with product sections. The tests write or update, call start() to build a
 * manager from whatever is on disk, and read back through look-ups, the whole text or the saved
 * file. A second start() in a test therefore shows what outlived the first manager. Updates carry
 * a flag: true makes them persistent and saves them, false keeps them local to the running
 * manager.
 */
#include "media/configcenter/manager/config_manager_center.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "common/osal/whole_file.h"
#include "media/configcenter/manager/config_json.h"
#include "media/configcenter/manager/video_decoder_capability.h"
#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"

namespace {
using testing::HasSubstr;
using testing::Not;

const std::string kTooDeep = R"({"a":)" + std::string(100000, '[');

class ConfigManager : public testing::Test {
 protected:
  // A new run of the program in the same folder.
  ConfigManagerCenter& start() { return mManager.emplace(mSettings.c_str(), mProducts.c_str()); }

  // A look-up that finds nothing leaves the variable alone, so "unset" stands for absent. start()
  // must have run before.
  std::string text(const std::string& name) {
    std::string value = "unset";
    mManager->getValueString(name, &value);
    return value;
  }
  std::string saved() const { return ReadWholeFile(mSettings).value_or(""); }
  static void write(const std::filesystem::path& path, const std::string& content) {
    ASSERT_TRUE(WriteWholeFile(path, content));
  }

  support::TempFolder mFolder;
  const std::filesystem::path mSettings = mFolder / "configmanager.json";
  const std::filesystem::path mProducts = mFolder / "products_config.json";
  // emplace destroys the old manager before it builds the next, so a reference from an earlier
  // start() must not be used again.
  std::optional<ConfigManagerCenter> mManager;
};

TEST_F(ConfigManager, AppliesTheProductSectionOnTheFirstRunOnly) {
  write(mProducts, R"({"default_Unknown": {"skin": "dark", // the maker's choice
                                           "system_device_type": "TV"}})");
  start();
  // Neither file named hw_video_dec_h264: the manager adds an H.264 decoder by itself, here, with
  // the device type TV, the hardware one.
  EXPECT_EQ(saved(), R"({
   "hw_video_dec_h264" : "enable:1,width:1920,height:1080",
   "skin" : "dark",
   "system_device_type" : "TV"
}
)");
  const std::optional<Json::Value> products = parseConfigText(*ReadWholeFile(mProducts));
  ASSERT_TRUE(products);
  EXPECT_EQ((*products)["cc_configured"], true);
  EXPECT_EQ((*products)["default_Unknown"]["skin"], "dark");

  // If the second start applied the section again, "dark" would replace this saved "light".
  EXPECT_EQ(mManager->updateConfig(R"({"skin":"light"})", true), kConfigOk);
  start();
  EXPECT_EQ(text("skin"), "light");
}

TEST_F(ConfigManager, PrefersTheSectionOfTheDevice) {
  const struct {
    const char* model;
    const char* skin;
  } cases[] = {{"box", "own"}, {"stick", "common"}, {"other", "common"}};
  for (const auto& c : cases) {
    const support::ScopedVariable model("ro.product.model", c.model);
    // Both files are written afresh each round, since a start marks the products file as
    // configured and the next would pass over its sections.
    write(mSettings, R"({"skin":"old"})");
    write(mProducts, R"({"box":{"skin":"own"},"stick":7,"default_Unknown":{"skin":"common"}})");
    start();
    EXPECT_EQ(text("skin"), c.skin) << c.model;
  }
}

TEST_F(ConfigManager, StartsWhateverTheFilesHold) {
  for (const std::string& bad : std::vector<std::string>{"", "{", "[1]", "7", "null", kTooDeep}) {
    write(mSettings, R"({"skin":"dark"})");
    write(mProducts, bad);
    start();
    EXPECT_EQ(text("skin"), "dark");
    EXPECT_EQ(ReadWholeFile(mProducts), bad);

    write(mSettings, bad);
    start();
    EXPECT_EQ(saved(), "{\n   \"sw_video_dec_h264\" : \"enable:1,width:640,height:480\"\n}\n");
  }
}

TEST_F(ConfigManager, SetsScalarsRemovesEmptyTextsAndIgnoresTheRest) {
  start().updateConfig(R"({"two":"2","three":"3","four":"4"})", true);
  // Of a repeated name the last value counts, so "one" becomes "1". The array and the null are
  // passed over without an error and the old texts stay.
  EXPECT_EQ(
      mManager->updateConfig(R"({"one":"0","one":"1","two":"","three":[],"four":null})", true),
      kConfigOk);
  start();
  EXPECT_EQ(text("one"), "1");
  EXPECT_EQ(text("two"), "unset");
  EXPECT_EQ(text("three"), "3");
  EXPECT_EQ(text("four"), "4");
}

TEST_F(ConfigManager, LocalSettingsHidePersistentOnesAndAreNeverSaved) {
  start().updateConfig(R"({"skin":"dark"})", true);
  mManager->updateConfig(R"({"skin":"light"})", false);
  // This save happens while "light" is in force, so it would expose a local value leaking into the
  // file.
  mManager->updateConfig(R"({"other":1})", true);
  EXPECT_EQ(text("skin"), "light");
  EXPECT_THAT(saved(), Not(HasSubstr("light")));
  EXPECT_EQ(mManager->getConfig(nullptr), saved());
  // The request lists names with defaults: "skin" and "other" give their current values instead,
  // and "x", which is unknown, gives its 5.
  EXPECT_EQ(mManager->getConfig(R"({"skin":"","other":0,"x":5})"),
            "{\n   \"other\" : 1,\n   \"skin\" : \"light\",\n   \"x\" : 5\n}\n");

  mManager->updateConfig(R"({"skin":""})", false);
  EXPECT_EQ(text("skin"), "dark");
}

TEST_F(ConfigManager, BadTextsLeaveTheLastGoodValues) {
  start().updateConfig(R"({"skin":"dark"})", true);
  const std::string before = saved();
  // An empty text and an array change nothing yet count as success. 1e999 exceeds the range of a
  // double, and a leading comment is refused here.
  const struct {
    std::string json;
    int result;
  } cases[] = {{"", kConfigOk},
               {R"([{"skin":"x"}])", kConfigOk},
               {R"({"skin":"x",)", kConfigNotParsed},
               {R"(/**/{"skin":"x"})", kConfigNotParsed},
               {R"({"skin":1e999})", kConfigNotParsed},
               {"7", kConfigNotParsed},
               {kTooDeep, kConfigNotParsed}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.json.substr(0, 20));
    EXPECT_EQ(mManager->updateConfig(c.json, true), c.result);
    EXPECT_EQ(mManager->getConfig(c.json.c_str()), std::nullopt);
    EXPECT_EQ(mManager->getConfig(nullptr), before);
    EXPECT_EQ(saved(), before);
  }
}

TEST_F(ConfigManager, AFullDiskKeepsTheOldFile) {
  start().updateConfig(R"({"skin":"dark"})", true);
  const std::string before = saved();

  const int result =
      support::onFullDisk(10, [&] { return mManager->updateConfig(R"({"skin":"light"})", true); });

  // The failed save is reported but not rolled back in memory: the file still says "dark" while
  // look-ups give "light".
  EXPECT_EQ(result, kConfigNotWritable);
  EXPECT_EQ(saved(), before);
  EXPECT_EQ(text("skin"), "light");
}

TEST_F(ConfigManager, TypedLookUpsTakeOnlyValuesOfTheirKind) {
  start().updateConfig(R"({"on":true,"whole":3.0,"half":0.5,"big":5000000000})", true);
  // The local text hides nothing from getValueInt, which goes on to the persistent 3.0 and gives
  // 3.
  mManager->updateConfig(R"({"whole":"text"})", false);
  bool flag = false;
  int32_t small = 0;
  int64_t big = 0;
  float real = 0;
  EXPECT_TRUE(mManager->getValueBool("on", &flag));
  EXPECT_TRUE(mManager->getValueInt("whole", &small));
  EXPECT_TRUE(mManager->getValueInt64("big", &big));
  EXPECT_TRUE(mManager->getValueDouble("half", &real));

  EXPECT_FALSE(mManager->getValueBool("whole", &flag));
  for (const char* name : {"on", "half", "big", "absent"}) {
    EXPECT_FALSE(mManager->getValueInt(name, &small)) << name;
  }
  EXPECT_FALSE(mManager->getValueDouble("on", &real));
  EXPECT_EQ(std::tuple(flag, small, big, real), std::tuple(true, 3, 5000000000, 0.5f));
}

TEST_F(ConfigManager, KeyValueGivesTheFallbackOnlyForAnotherKind) {
  start().updateConfig(R"({"count":3,"skin":"dark"})", true);
  // getKeyValue looks at persistent settings only: "skin" stays "dark", and "local" counts as
  // absent and leaves the value unwritten.
  mManager->updateConfig(R"({"skin":"light","local":1})", false);
  const ConfigValue untouched;
  const ConfigValue fallback = -1;
  const struct {
    const char* name;
    ConfigType type;
    ConfigValue expected;
  } cases[] = {{"count", ConfigType::kInt32, 3},       {"count", ConfigType::kInt64, int64_t{3}},
               {"count", ConfigType::kFloat, 3.0f},    {"skin", ConfigType::kText, "dark"},
               {"skin", ConfigType::kInt32, fallback}, {"local", ConfigType::kInt32, untouched}};
  for (const auto& c : cases) {
    ConfigValue value;
    mManager->getKeyValue(c.name, c.type, fallback, &value);
    EXPECT_EQ(value, c.expected) << c.name;
  }
}

TEST_F(ConfigManager, MergesVideoCapabilitiesAndAlwaysKeepsAnH264Decoder) {
  start();
  // Each refused description adds its bit to the result: the empty text lacks enable, the VP9 one
  // a size. The rest of the update still applies.
  EXPECT_EQ(mManager->updateConfig(
                R"({"sw_video_dec_h264":"","hw_video_dec_vp9":"enable:1","skin":"dark"})", false),
            kConfigEnableMissing | kConfigSizeMissing);
  EXPECT_EQ(text("hw_video_dec_vp9"), "unset");
  EXPECT_EQ(text("skin"), "dark");

  const std::string softwareOff = R"({"sw_video_dec_h264":"enable:0"})";
  // Merged with the stored size this would turn off the last H.264 decoder, so the manager puts
  // the default back.
  EXPECT_EQ(mManager->updateConfig(softwareOff, false), kConfigH264Reinstated);
  EXPECT_EQ(text("sw_video_dec_h264"), "enable:1,width:640,height:480");

  mManager->updateConfig(R"({"hw_video_dec_h264":"enable:1,width:8,height:8"})", false);
  EXPECT_EQ(mManager->updateConfig(softwareOff, false), kConfigOk);
  EXPECT_THAT(*mManager->getConfig(nullptr), HasSubstr("enable:0,width:640,height:480"));
}

TEST_F(ConfigManager, TellsListenersOfUpdatesThatParsed) {
  static IConfigManagerCenter* manager;
  static std::string calls;
  manager = &start();
  calls.clear();
  const auto first = +[] { calls += 'a'; };
  const auto second = +[] { calls += 'b'; };
  const auto updating = +[] {
    bool seen = false;
    if (!manager->getValueBool("seen", &seen)) manager->updateConfig(R"({"seen":true})", false);
  };
  for (void (*listener)() : {first, second, {}, first}) manager->addUpdateListener(listener);
  manager->updateConfig("{}", false);
  manager->updateConfig("{", false);
  // The null pointer was skipped, the doubled listener ran twice, and the text that did not parse
  // called nobody.
  EXPECT_EQ(calls, "aba");

  manager->removeUpdateListener(first);
  manager->addUpdateListener(updating);
  // Removal took out both copies of `first`. This update adds "b", then `updating` starts a nested
  // one that adds the second "b"; there "seen" is found, which ends the recursion.
  manager->updateConfig("{}", false);
  EXPECT_EQ(calls, "ababb");
}

TEST_F(ConfigManager, AnswersStayWholeWhileOtherThreadsUpdate) {
  ConfigManagerCenter& manager = start();
  // Each thread owns one name and both share the VP9 entry, so a lost update or a half-merged
  // description would fail a check.
  const auto work = [&](const std::string& name) {
    for (int round = 1; round <= 20; ++round) {
      const std::string size = std::to_string(round);
      manager.updateConfig(R"({")" + name + R"(":"round )" + size +
                               R"(","hw_video_dec_vp9":"enable:1,height:1,width:)" + size + R"("})",
                           true);
      EXPECT_THAT(*manager.getConfig(nullptr), HasSubstr(name + R"(" : "round )" + size));
      CVideoDecoderCapability vp9;
      vp9.codecIndex = 13;
      EXPECT_TRUE(manager.QueryCapability(vp9));
    }
  };
  {
    const std::jthread one(work, "one");
    const std::jthread two(work, "two");
  }
  EXPECT_EQ(manager.getConfig(nullptr), saved());
}
}  // namespace
