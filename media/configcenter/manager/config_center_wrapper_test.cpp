/*
 * Runs the wrapper against a real manager whose files lie in a temporary folder. The tests write
 * items through the wrapper, then check both the raw list that the manager holds under the owner's
 * address and the values that the getters make of it.
 */
#include "media/configcenter/manager/config_center_wrapper.h"

#include <gtest/gtest.h>

#include <memory>

#include "common/osal/whole_file.h"
#include "media/configcenter/manager/config_manager_center_interface.h"
#include "tests/support/temp_folder.h"

namespace {
class LocalSettings : public testing::Test {
 protected:
  // The answer stays "unset" when the manager has no such text, which tells a removed list from an
  // empty one.
  std::string entry() {
    std::string text = "unset";
    mManager->getValueString("ConfigLocal_0xabc0", &text);
    return text;
  }

  support::TempFolder mFolder;
  const std::filesystem::path mFile = mFolder / "settings";
  // Created before the wrapper, so that the wrapper's calls find this manager and its paths.
  // Deleting it clears the process-wide pointer, and the next test gets a new one.
  const std::unique_ptr<IConfigManagerCenter> mManager{
      IConfigManagerCenter::Instance(mFile.c_str(), (mFolder / "products").c_str())};
  // Declared last and so destroyed first: its destructor still needs the manager above, and would
  // otherwise create one with the default paths.
  std::optional<ConfigCenterWrapper> mSettings{reinterpret_cast<const void*>(0xabc0)};
};

TEST_F(LocalSettings, ItemsAreFoundByTheirWholeName) {
  for (const char* item : {"samplerate:48000", "title:rate of two", "rate:1", "mute:0",
                           "size:5000000000", "rate:2.5", "mute:1"}) {
    EXPECT_EQ(mSettings->updateConfig(item, false), kConfigOk);
  }
  EXPECT_EQ(entry(), "samplerate:48000,title:rate of two,rate:2.5,mute:1,size:5000000000");

  bool mute = false;
  int32_t wholeRate = 0;
  int32_t sample = -1;
  int64_t size = 0;
  float rate = 0;
  std::string title;
  mSettings->getLocalBool("mute", &mute);
  mSettings->getLocalInt("rate", &wholeRate);
  mSettings->getLocalInt("sample", &sample);
  mSettings->getLocalInt64("size", &size);
  mSettings->getLocalFloat("rate", &rate);
  mSettings->getLocalString("title", &title);
  // "sample" was never stored, and "samplerate" must not answer for it, so -1 stays.
  EXPECT_EQ(std::tuple(mute, wholeRate, sample, size, rate, title),
            std::tuple(true, 2, -1, 5000000000, 2.5f, "rate"));
}

TEST_F(LocalSettings, EndWithTheirOwnerEvenWhenAskedToPersist) {
  // The manager saves its file while it is constructed, so there is a state to compare with.
  const std::optional<std::string> before = ReadWholeFile(mFile);
  mSettings->updateConfig("rate:2", true);
  EXPECT_EQ(entry(), "rate:2");
  mSettings.reset();
  EXPECT_EQ(entry(), "unset");
  EXPECT_EQ(ReadWholeFile(mFile), before);
}

TEST_F(LocalSettings, AnItemCannotReachOtherSettings) {
  mSettings->updateConfig("rate:2", false);
  // Unrefused, the first item would close the JSON string and add a member "skin". The second
  // holds a backslash and an n, not a line break.
  for (const char* item : {R"(rate:3","skin":"dark)", R"(rate:\n)"}) {
    EXPECT_EQ(mSettings->updateConfig(item, false), kConfigNotParsed);
  }
  std::string skin;
  EXPECT_FALSE(mManager->getValueString("skin", &skin));
  EXPECT_EQ(entry(), "rate:2");
}
}  // namespace
