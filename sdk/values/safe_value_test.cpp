/*
 * Checks the value readers and setters, the range functions on lists and texts, and the containers
 * shared between threads. Reader cases pass through the JSON parser, so the values have the kinds
 * that a parsed answer holds. Range cases change one list or text step by step, so each expected
 * result builds on the one before.
 */
#include "sdk/values/safe_value.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "sdk/values/safe_array.h"
#include "sdk/values/safe_text.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/thread_safe_containers.h"

namespace {

TEST(SafeValue, ReadsEveryKindOfField) {
  // The columns do not follow from one another: the text "0.5" is 0.5 as a real but false as a
  // boolean. Integers drop the fraction, -1.5 giving -1, and clamp at the int32 limits.
  const struct {
    QString json;
    const char* text;
    int32_t integer;
    double real;
    bool boolean;
  } cases[] = {
      {"null", nullptr, 0, 0, false},
      {"[1]", nullptr, 0, 0, false},
      {R"("")", "", 0, 0, false},
      {"12", "12", 12, 12, true},
      {"-1.5", "-1.5", -1, -1.5, true},
      {"true", "1", 1, 1, true},
      {"1e30", "1e+30", INT32_MAX, 1e30, true},
      {R"(" 12abc")", " 12abc", 12, 12, true},
      {R"("yes")", "yes", 0, 0, true},
      {R"("no")", "no", 0, 0, false},
      {R"("-007")", "-007", -7, -7, true},
      {R"("0.5")", "0.5", 0, 0.5, false},
      {R"("-9999999999")", "-9999999999", INT32_MIN, -9999999999., true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.json.toStdString());
    // The parser wants an object or array at the top, so a bare 12 has to be wrapped.
    const QVariant answer = toDictionary("{\"k\":" + c.json + "}");
    EXPECT_EQ(MVHD_stringValueForKey(answer, "k"), c.text);
    // Comparing texts treats null and empty as equal; only this check separates the null row from
    // the "" row.
    EXPECT_EQ(MVHD_stringValueForKey(answer, "k").isNull(), !c.text);
    EXPECT_EQ(MVHD_intValueForKey(answer, "k"), c.integer);
    EXPECT_EQ(MVHD_doubleValueForKey(answer, "k"), c.real);
    EXPECT_EQ(MVHD_boolValueForKey(answer, "k"), c.boolean);
    EXPECT_EQ(MVHD_arrayValueForKey(answer, "k").isValid(), c.json == "[1]");
    EXPECT_FALSE(MVHD_dictionaryValueForKey(answer, "k").isValid());
  }
}

TEST(SafeValue, TellsAbsentFromEmptyAndNullWhenStoring) {
  QVariantMap map{{"gone", 1}, {"kept", 1}};
  MVHD_setStringValueForKey(map, QString(), "gone");
  MVHD_setObject(map, {}, "kept");
  MVHD_safeSetObject(map, 1, JsonNull::value());
  MVHD_safeSetObject(map, JsonNull::value(), "null");
  MVHD_setStringValueForKey(map, "", "empty");
  MVHD_setDoubleValue(map, 1e6, 7);
  EXPECT_EQ(toString(map).toStdString(), R"({"7":"1000000","empty":"","kept":1,"null":null})");
}

TEST(SafeValue, SortsRunsOfDigitsByValue) {
  const QVariantMap map{{"10", 3}, {"2", 2}, {"1", 1}, {"a10", 5}, {"a9", 4}};
  EXPECT_EQ(mv_ascendingComparedAllValues(map), (QVariantList{1, 2, 3, 4, 5}));
}

TEST(SafeRanges, ChangeNothingWhenTheyDoNotLieWithin) {
  // An empty range past the end fails too. The last two would pass a check of location + length,
  // since SIZE_MAX + 2 wraps around to 1.
  for (const ValueRange range : {ValueRange{4, 0}, {2, 2}, {SIZE_MAX, 2}, {2, SIZE_MAX}}) {
    QVariantList array{1, 2, 3};
    QString text = "abc";
    MVHD_removeObjectsInRange(array, range);
    MVHD_removeObject(array, 3, range);
    MVHD_deleteCharactersInRange(text, range);
    EXPECT_EQ(array.size() + text.size(), 6);
    EXPECT_FALSE(MVHD_subarrayWithRange(array, range));
    EXPECT_TRUE(MVHD_substringWithRange(text, range).isNull());
  }
  EXPECT_FALSE(MVHD_objectsAtIndexes({1}, {}));
  EXPECT_FALSE(MVHD_objectAtIndex({1}, SIZE_MAX).isValid());
  EXPECT_FALSE(MVHD_substringFromIndex("abc", 3).isNull());
}

TEST(SafeRanges, ChangeOnlyWhatTheyCover) {
  QVariantList array{1, 2, 1, 1};
  MVHD_removeObject(array, 1, {1, 2});
  // Insertion indexes count in the finished list: 7 lands at 0, then 8 at 3. The removal below
  // takes indexes of the list as it was, leaving {7, 2, 8}.
  MVHD_insertObjects(array, {7, 8}, {0, 3});
  EXPECT_EQ(array, (QVariantList{7, 1, 2, 8, 1}));
  MVHD_removeObjectsAtIndexes(array, {1, 4});
  MVHD_replaceObjectsInRange(array, {1, 1}, {4, 5, 6}, {1, 2});
  EXPECT_EQ(array, (QVariantList{7, 5, 6, 8}));

  QString text = "aaaaaa";
  EXPECT_EQ(MVHD_replaceOccurrencesOfString(text, "AA", "b", Qt::CaseInsensitive, {1, 4}), 2u);
  EXPECT_EQ(MVHD_stringByPaddingToLengthForIndex(text, 7, "xy", 0), "abbaxyx");
}

TEST(ThreadSafeContainers, LetAWriterPassAReaderAndKeepTheOrder) {
  MVHDThreadSafeMutableArray array;
  array.queue->sync([&] {
    // The outer task holds read access until get() returns, so a writer that waited would hang
    // here. The writes pile up as {0, 1, 0, 1}, less the zeros, with index 99 ignored; the read
    // below carries them out.
    std::async(std::launch::async, [&] {
      for (size_t i = 0; i < 4; ++i) array.setObject(int(i % 2), i);
      array.removeObject(0);
      array.insertObject(9, 99);
    }).get();
  });
  EXPECT_EQ(array.objectEnumerator(), (QVariantList{1, 1}));
}

TEST(ThreadSafeContainers, ShowEachThreadItsOwnWrites) {
  MVHDThreadSafeMutableDictionary dictionary;
  // Declared after the dictionary, so the threads are joined before it is destroyed.
  std::vector<std::jthread> threads;
  for (const char* key : {"a", "b", "c", "d"}) {
    threads.emplace_back([&dictionary, key] {
      for (int i = 0; i < 2000; ++i) {
        dictionary.setObject(i, key);
        ASSERT_EQ(dictionary[key], i);
      }
    });
  }
}

}  // namespace
