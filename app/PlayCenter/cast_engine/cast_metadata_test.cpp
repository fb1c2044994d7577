/*
 * Checks the description and the address tag for three manufacturers, with a settings file in a
 * temporary home deciding which of them has the remote-control service.
 */
#include "app/PlayCenter/cast_engine/cast_metadata.h"

#include <gmock/gmock.h>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(CastMetadata, SuitsTheRenderersManufacturer) {
  const support::TempHome home;
  // The prefix "Own" fits just the third case, which is why the model version 9 and the
  // manufacturer appear in that tag alone.
  ASSERT_TRUE(WriteWholeFile(FolderPath(ProductFolder::kConfig) / "services.json",
                             R"({"keys": {"rcs_manufacturer_prefix": "Own"}})"));
  // `metadata` is a fragment to be found in the description, while `tag` is compared whole.
  const struct {
    const char *manufacturer, *metadata, *tag;
  } cases[] = {
      {"Acme", "<dc:title> </dc:title><dc:creator>", "&tp=e_1.2_0_0&tpseq=3"},
      {"SAMSUNG", "DLNA.ORG_FLAGS=01700000000000000000000000000000\">http://a?b&c</res>",
       "&tp=e_1.2_0_0&tpseq=3"},
      {"Own TV", "</dc:title><showId></showId><videoId>v1</videoId><pid>",
       "&tp=e_1.2_9_Own%20TV&tpseq=3"},
  };
  for (const auto& c : cases) {
    auto renderer = MXCoreMultiScreenDevice::createDevice(
        {.manufacturer = c.manufacturer, .modelVersion = "9"});
    EXPECT_THAT(
        castMetadata(renderer, "http://a?b&c", {}, {{"video_id", "v1"}}, "1.2").toStdString(),
        testing::HasSubstr(c.metadata));
    EXPECT_EQ(castUrlTag(renderer, "1.2", 3).toStdString(), c.tag);
  }
}

}  // namespace
