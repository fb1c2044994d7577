#include "common/xo/util/json.h"

#include <gtest/gtest.h>

#include <climits>

using namespace npcommon;

TEST(Json, MembersOfAnyTypeGiveAValueOrTheFallback) {
  const struct {
    std::string value;
    bool flag;
    long long integer;
    double real;
    std::string text;
  } cases[] = {
      {"true", true, -7, -7, "1"},
      {"false", false, -7, -7, "none"},
      {"3.9", true, 3, 3.9, "3"},
      {"5000000000", true, 5'000'000'000, 5e9, "5000000000"},
      {"1e300", true, LLONG_MAX, 1e300, std::to_string(LLONG_MAX)},
      {R"("+42")", true, 42, 42, "+42"},
      {R"("4x")", true, 0, 0, "4x"},
      {R"("nan")", true, 0, 0, "nan"},
      {R"("-inf")", true, 0, 0, "-inf"},
      {R"("false")", false, 0, 0, "false"},
      {R"("FALSE")", true, 0, 0, "FALSE"},
      {"null", true, -7, -7, "none"},
      {"[1]", true, -7, -7, "none"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    const auto tree = parseJson(R"({"Key":)" + c.value + "}");
    EXPECT_EQ(get_cjson_item_bool(tree.get(), "key", true), c.flag);
    EXPECT_EQ(get_cjson_item_integer(tree.get(), "key", -7), c.integer);
    EXPECT_EQ(get_cjson_item_double(tree.get(), "key", -7), c.real);
    EXPECT_EQ(get_cjson_item_string(tree.get(), "key", "none"), c.text);
  }
  EXPECT_EQ(get_cjson_item_integer(nullptr, "key", 1), 1);
  EXPECT_EQ(get_cjson_item_integer(parseJson("[1]").get(), "key", 2), 2);
}

TEST(Json, PrintsWhatWasBuiltAndRefusesWhatIsNoTree) {
  const auto tree = createJsonObj();
  cjson_add_string_or_null_to_obj(cjson_add_string_or_null_to_obj(tree.get(), "a", "x"), "b", {});
  std::string text;
  EXPECT_EQ(json_tree_to_string(tree.get(), text, false), 0);
  EXPECT_EQ(json_tree_to_string(nullptr, text, false), -22);
  EXPECT_EQ(text, R"({"a":"x","b":null})");

  cJSON* out = tree.get();
  EXPECT_EQ(read_into_json_tree("", &out), -22);
  EXPECT_EQ(out, tree.get());
  EXPECT_EQ(read_into_json_tree("{", &out), -22);
  EXPECT_EQ(out, nullptr);
}
