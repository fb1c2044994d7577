/*
 * Checks that a member meant to be an object is also taken when it comes as text holding JSON,
 * even with its quotes written as HTML entities, and that a text with a list, a plain word and a
 * number read as empty.
 */
#include "app/MainCenter/cms_data/models.h"

#include <gtest/gtest.h>

#include "sdk/values/safe_value.h"

namespace {

TEST(ContentModels, TakeObjectsThatComeAsTheirText) {
  const std::pair<QVariant, QString> cases[] = {{QVariantMap{{"type", "IMG"}}, "IMG"},
                                                {R"({"type":"IMG"})", "IMG"},
                                                {"{&quot;type&quot;: &quot;IMG&quot;}", "IMG"},
                                                {R"(["type"])", {}},
                                                {"IMG", {}},
                                                {7, {}}};
  for (const auto& [member, type] : cases) {
    const QVariantMap json{
        {"markExtend", member}, {"itemTrackInfo", member}, {"extraExtend", member}};
    const auto item = CMSItemModel::initWithDictionary(json);
    EXPECT_EQ(textOf(item->markExtend["type"]), type);
    // A null expected type marks the cases without an object; there itemTrackInfo has to be unset,
    // not an empty map.
    EXPECT_EQ(item->itemTrackInfo.has_value(), !type.isNull());
    EXPECT_EQ(textOf(CMSComponentModel::initWithDictionary(json)->extraExtend["type"]), type);
  }
}

}  // namespace
