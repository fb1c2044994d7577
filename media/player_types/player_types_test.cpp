/*
 * Checks that values survive copying a list and the trip through a parcel, that limits and failed
 * reads leave the state as promised, that options stay sorted, and that subtitle lines split into
 * their fields.
 */
#include <gtest/gtest.h>

#include <array>

#include "media/player_types/param.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_codes.h"
#include "media/player_types/source_options.h"
#include "media/player_types/subtitle_data.h"

namespace {

TEST(Param, ACopyKeepsTextsAndRecordsAndCarriesThemIntoAParcel) {
  Param copy;
  {
    Param param;
    param.addInt32(-7);
    param.addInt64(1LL << 40);
    param.addString(std::string(40, 'x'));
    param.addString(nullptr);
    param.addRecord(std::array{1.5f, 2.5f});
    param.addDouble(0.25);
    // The source list ends with this block, so from here on only the shared holds of the copy keep
    // the text and the array alive.
    copy = param;
  }
  Parcel parcel;
  ParamWriteToParcel(copy, &parcel);
  // Writing left the position at the end, where the reads would find nothing.
  parcel.setDataPosition(0);
  EXPECT_EQ(parcel.readInt32(), -7);
  EXPECT_EQ(parcel.readInt64(), 1LL << 40);
  EXPECT_EQ(parcel.readCString(), std::string(40, 'x'));
  EXPECT_STREQ(parcel.readCString(), "null");
  // The parcel carries only the array's address, so the copy must still be alive here.
  EXPECT_EQ(static_cast<const float*>(parcel.readPointer())[1], 2.5f);
  EXPECT_EQ(parcel.readDouble(), 0.25);
  int32_t more = 0;
  // This form tells missing data from a stored 0, which the plain readInt32 cannot.
  EXPECT_EQ(parcel.readInt32(&more), PLAYER_NOT_ENOUGH_DATA);
  EXPECT_EQ(parcel.readCString(), nullptr);
}

TEST(Param, HoldsFortyItemsAndNeverTurnsANumberIntoAnAddress) {
  Param param;
  for (int i = 0; i < 40; ++i) ASSERT_TRUE(param.addInt32(100 + i));
  EXPECT_FALSE(param.addInt32(0));
  EXPECT_EQ(param.getInt32(2), 102);
  EXPECT_EQ(param.getInt32(40), 0);
  EXPECT_EQ(param.getInt32(), 101);  // the read by index moved the cursor, the failed one did not
  // The item holds 100, which must come back as null and not as the address 100.
  EXPECT_EQ(param.getString(0), nullptr);
  EXPECT_EQ(param.getPointer(0), nullptr);
}

TEST(Parcel, AWriteBeyondTheEndLeavesAGapOfZeros) {
  Parcel parcel;
  parcel.writeCString("abcd");
  EXPECT_EQ(parcel.dataSize(), 8u);
  parcel.setDataPosition(4096);
  // Fails without moving, so the following write starts at 4096 and the buffer grows from 8 bytes
  // with zeros between.
  EXPECT_EQ(parcel.readInt32(), 0);
  ASSERT_EQ(parcel.writeString8("end"), 0);
  // The last eight bytes of the gap; reading them leads straight to the text's length at 4096.
  parcel.setDataPosition(4088);
  EXPECT_EQ(parcel.readInt64(), 0);
  EXPECT_EQ(parcel.readString8(), "end");
}

TEST(SourceOptions, KeepsOneSortedEntryForEachKey) {
  SourceOptions options{{"b", "1"}};
  EXPECT_EQ(options.add("a", "x"), 0);
  // "a" has sorted before "b" and moved it from index 0 to 1, and the new value replaces "1"
  // without a second entry.
  EXPECT_EQ(options.add("b", "22 s"), 1);
  EXPECT_EQ(options.int32Of("b"), 22);
  EXPECT_EQ(options.indexOfKey("c"), -2);
  // The result for an absent key can be passed on as an index and gives null.
  EXPECT_EQ(options.valueAt(-2), nullptr);
}

// The order and types of these adds are what convertFromParam has to read; the text's length goes
// ahead of the text.
SubtitleData Convert(bool header, const std::string& text) {
  Param param;
  param.addInt32(header);
  param.addInt32(0);
  param.addInt64(0);
  param.addInt64(0);
  param.addInt32(static_cast<int32_t>(text.size()));
  param.addString(text);
  SubtitleData data;
  data.convertFromParam(param);
  return data;
}

TEST(SubtitleData, SplitsLinesAsTheHeaderSays) {
  const SubtitleData header = Convert(
      true, "[V4+ Styles]\nStyle: A,Sans,20,&H00FFFFFF,&H0,&H0,&H0,-1\n\nStyle: " +
                std::string(99, 'n') + "\nComment\nStyle: C\n[Events]\nFormat: a,b,c,d,Text\n");
  // Three lines begin with "Style:", but only two count.
  ASSERT_EQ(header.mStyleCount, 2);
  EXPECT_EQ(header.mStyles[0].primaryColour, "&H00FFFFFF");
  EXPECT_EQ(header.mStyles[0].bold, -1);
  // The text is all that follows the fourth comma, so its own comma stays.
  EXPECT_EQ(Convert(false, "a,b,c,d,one, two").mText, "one, two");
  EXPECT_EQ(Convert(false, "a,b,c,d,e").mFourthField, "d");
  // Too few fields leave the text unset, which differs from an empty one.
  EXPECT_EQ(Convert(false, "a,b").mText, std::nullopt);
}

}  // namespace
