#include "common/foundation/a_message.h"

#include <gtest/gtest.h>

TEST(NameTable, EqualNamesShareOneAddress) {
  const std::string name = "position";
  EXPECT_EQ(ANameTable::Intern(name), ANameTable::Intern("position"));
  EXPECT_NE(ANameTable::Intern(name), ANameTable::Intern("positions"));
}

TEST(Message, ItemIsFoundOnlyWithItsType) {
  int number = 7;
  AMessage message;
  message.setInt32("track", 3);
  message.setString("uri", "abcdef", 3);
  message.setString("uri", nullptr);
  message.setPointer("owner", &number);

  int64_t wide = -1;
  EXPECT_FALSE(message.findInt64("track", &wide));
  EXPECT_EQ(wide, -1);
  AString uri;
  EXPECT_TRUE(message.findString("uri", &uri));
  EXPECT_EQ(uri, "abc");
  const int* other = nullptr;
  EXPECT_FALSE(message.findPointer("owner", &other));
  int* same = nullptr;
  EXPECT_TRUE(message.findPointer("owner", &same));
  EXPECT_EQ(same, &number);

  message.setInt64("track", 4);
  int32_t narrow = 0;
  EXPECT_FALSE(message.findInt32("track", &narrow));
  EXPECT_TRUE(message.findInt64("track", &wide));

  AMessage::ItemType type;
  EXPECT_STREQ(message.getEntryNameAt(1, &type), "uri");
  EXPECT_EQ(type, AMessage::kTypeString);
  EXPECT_EQ(message.getEntryNameAt(message.countEntries(), &type), nullptr);
}

TEST(Message, PointerMayNameAFunction) {
  AMessage message;
  message.setPointer(
      "callback", +[](int value) { return value + 1; });
  int (*callback)(int) = nullptr;
  ASSERT_TRUE(message.findPointer("callback", &callback));
  EXPECT_EQ(callback(1), 2);
}

TEST(Message, CopySharesNestedMessagesAndDuplicateDoesNot) {
  const auto options = std::make_shared<AMessage>();
  AMessage message(1, 2);
  message.setMessage("options", options);
  const AMessage copy = message;
  const auto duplicate = message.duplicate();
  options->setInt32("late", 1);

  int32_t late = 0;
  sp<AMessage> found;
  ASSERT_TRUE(copy.findMessage("options", &found));
  EXPECT_TRUE(found->findInt32("late", &late));
  ASSERT_TRUE(duplicate->findMessage("options", &found));
  EXPECT_FALSE(found->findInt32("late", &late));
}

TEST(Message, TakesSixtyFourItems) {
  AMessage message;
  for (int i = 0; i < 65; ++i) message.setInt32(std::to_string(i), i);
  int32_t value = 0;
  EXPECT_TRUE(message.findInt32("63", &value));
  EXPECT_FALSE(message.findInt32("64", &value));
}

TEST(Message, RendersItsItems) {
  const auto nested = std::make_shared<AMessage>(1);
  nested->setInt64("a", 2);
  AMessage message(0x6d736731, 5);
  message.setString("s", "text");
  message.setSize("n", 9);
  message.setRect("r", 1, 2, 3, 4);
  message.setMessage("m", nested);
  EXPECT_STREQ(message.debugString().c_str(),
               "AMessage(what = 'msg1', target = 5) = {\n"
               "  item stringObj s = \"text\"\n"
               "  size_t n = 9\n"
               "  Rect r(1, 2, 3, 4)\n"
               "  AMessage m = AMessage(what = 0x00000001) = {\n"
               "                 int64_t a = 2\n"
               "               }\n"
               "}");
  EXPECT_STREQ(AMessage(1).debugString(-1).c_str(), "AMessage(what = 0x00000001) = {\n}");
}
