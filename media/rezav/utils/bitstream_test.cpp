/*
 * Checks the bitstream functions and the picture layout conversions against small inputs written
 * as hex text. Tables of cases pin down the exact offsets, types and return codes, including those
 * for cut or empty data. One test feeds damaged copies of the same inputs to the parsers and
 * checks only what must hold for any input. The last two tests follow single bytes through the
 * chroma and tile conversions.
 */
#include "media/rezav/utils/bitstream.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <sstream>

#include "common/osal/zud_log.h"
#include "common/osal/zud_types.h"
#include "media/rezav/utils/picture_layout.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Spaces only separate words for the reader. Each word needs an even number of digits, since bytes
// are taken from it in pairs.
Bytes Hex(const std::string& text) {
  std::istringstream words(text);
  Bytes bytes;
  for (std::string word; words >> word;)
    for (size_t i = 0; i < word.size(); i += 2)
      bytes.push_back(std::stoi(word.substr(i, 2), nullptr, 16));
  return bytes;
}

// One SPS of four bytes and one PPS of two. The fifth byte, ff, announces four-byte lengths, as
// the samples below use.
const std::string kAvcC = "0164001fff e1 0004 6764001f 01 0002 68ee";
// The 44 digits are the 22 header bytes that the conversion skips. Two arrays follow, with one set
// and two sets.
const std::string kHvcC =
    std::string(44, '0') + " 02 a0 0001 0002 4001 a1 0002 0002 4201 0003 420102";
// Main profile, level 3.1, 1280 × 720, with three emulation-prevention bytes.
const std::string kHevcSps =
    "01 01 60000003 00 90000003 00000300 5d a0 02 80 80 2d 16 59 59 a4 93 2b c0 5a 02";

TEST(Bitstream, FindsStartCodesThatSomethingFollows) {
  const struct {
    const char* data;
    int four, three, next;  // -1: none
  } cases[] = {{"00000001 65", 0, -1, 0},
               {"aa 000001 65 00000001 41", 5, 1, 1},
               {"aa 00000001", -1, -1, -1},
               {"00000001 65 000001 41", 0, 5, 0},
               {"", -1, -1, -1}};
  for (const auto& c : cases) {
    const Bytes data = Hex(c.data);
    const uint8_t *begin = data.data(), *end = begin + data.size();
    // Not found is tested first, because for empty data `begin` and `end` are the same.
    const auto offset = [&](const uint8_t* at) { return at == end ? -1 : at - begin; };
    EXPECT_EQ(offset(FindStartCode(begin, end, START_CODE_FOUR_BYTES)), c.four) << c.data;
    EXPECT_EQ(offset(FindStartCode(begin, end, START_CODE_THREE_BYTES)), c.three) << c.data;
    EXPECT_EQ(offset(FindNextStartCode(begin, end)), c.next) << c.data;
  }
}

// Searched anew for each unit, these four megabytes would take an hour.
TEST(Bitstream, WalksAMillionTinyUnitsInOnePass) {
  constexpr size_t kUnits = 1000000;
  Bytes sample;
  for (size_t i = 0; i < kUnits; ++i) sample.insert(sample.end(), {0, 0, 1, 0x41});
  EXPECT_EQ(SplitAnnexB(sample).size(), kUnits);
  // 0x41 is a slice but no key frame, so the search has to go through every unit.
  EXPECT_FALSE(HasIDRFrame(sample));
}

TEST(Bitstream, TellsWhatASampleHolds) {
  const struct {
    const char* sample;
    bool startsWithIdr, hasIdr, onlySets;
    // `setsAt` is the offset of the SPS's start code, or -1 for none. In the sixth case the
    // delimiter unit takes 6 bytes before it.
    int setsAt, reference, type;
  } cases[] = {
      {"00000001 6588", true, true, false, -1, 1, 5},
      {"000001 658880", true, true, false, -1, 1, 5},
      {"00000001 419a 00000001 6588", false, true, false, -1, 2, 1},
      {"00000001 09f0 00000001 019e", false, false, false, -1, 0, 1},
      {"00000001 6764 00000001 68ee", false, false, true, 0, 1, 7},
      {"00000001 09f0 00000001 6764 000001 68ee 000001 6588", false, true, false, 6, 1, 7},
      {"6588 8080 8080", false, false, false, -1, 1, -1},
      {"00000001", false, false, false, -1, 1, -1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sample);
    const Bytes sample = Hex(c.sample);
    EXPECT_EQ(IsStartByIFrame(sample), c.startsWithIdr);
    EXPECT_EQ(HasIDRFrame(sample), c.hasIdr);
    EXPECT_EQ(IsSPSPPSOnly(sample), c.onlySets);
    EXPECT_EQ(GetSPSPPSPtr(sample), c.setsAt < 0 ? nullptr : &sample[c.setsAt]);
    // Stays -1 when no unit could be examined, which shows that the function leaves the type alone
    // then.
    int32_t type = -1;
    EXPECT_EQ(GetAnnexbStreamNalInfo(sample, &type), c.reference);
    EXPECT_EQ(type, c.type);
  }
}

TEST(Bitstream, ReadsLengthPrefixedSamples) {
  const struct {
    const char* sample;
    int reference, type, result;
    const char* converted;
  } cases[] = {
      {"00000002 09f0 00000002 019e", 0, 1, ME_OK, "00000001 09f0 00000001 019e"},
      {"00000001 06 00000002 019e", 1, 6, ME_OK, "00000001 06 00000001 019e"},
      {"ffffffff 419a", 2, 1, ME_WRONG_STATE, ""},
      {"000000", 1, -1, ME_FAILED, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sample);
    int32_t type = -1;
    EXPECT_EQ(GetMP4StreamNalInfo(Hex(c.sample), Hex(kAvcC), &type), c.reference);
    EXPECT_EQ(type, c.type);
    Bytes converted;
    EXPECT_EQ(LengthPrefixedToAnnexB(Hex(c.sample), 4, &converted), c.result);
    // The failing cases expect an empty vector: units converted before the failure must not
    // appear.
    EXPECT_EQ(converted, Hex(c.converted));
  }
}

TEST(Bitstream, ConvertsParameterSetsAsFarAsTheyAreWhole) {
  const Bytes avcC = Hex(kAvcC), hvcC = Hex(kHvcC);
  EXPECT_EQ(GetAVCCFromSPSPPS(Hex("6764001f"), Hex("68ee")), avcC);
  EXPECT_EQ(GetAnnexbSPSPPSFromExtradata(avcC), Hex("00000001 6764001f 00000001 68ee"));
  // Without its last byte the PPS is cut off, and the SPS before it is kept.
  EXPECT_EQ(GetAnnexbSPSPPSFromExtradata(SpanOf(avcC.data(), avcC.size() - 1)),
            Hex("00000001 6764001f"));
  EXPECT_EQ(GetAnnexbFromHvccExtradata(hvcC), Hex("00000001 4001 00000001 4201 00000001 420102"));
  EXPECT_EQ(GetAnnexbFromHvccExtradata(SpanOf(hvcC.data(), hvcC.size() - 1)),
            Hex("00000001 4001 00000001 4201"));
}

TEST(Bitstream, ReadsTheSizeOfAnHevcPicture) {
  HevcSps sps;
  ASSERT_TRUE(ParseHevcSps(Hex(kHevcSps), &sps));
  // The level is stored as thirty times its number: 3.1 gives 93.
  EXPECT_EQ(std::tuple(sps.width, sps.height, sps.profile, sps.level),
            std::tuple(1280, 720, 1, 93));
  // 0x0e puts 7 into the three bits that hold the number of sub-layers less one, where 6 is the
  // most allowed.
  EXPECT_FALSE(ParseHevcSps(Hex("0e" + kHevcSps.substr(2)), &sps)) << "too many layers";
}

// Each copy has exactly its size, so that the address sanitizer sees any read past it.
TEST(Bitstream, StaysWithinCutAndDamagedData) {
  ZudLogSetOutput(0);
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(1);
  for (const std::string& text :
       {kAvcC, kHvcC, kHevcSps, std::string("00000002 09f0 00000002 019e"),
        std::string("00000001 6764 000001 68ee 00000001 0101 00000001 65")}) {
    const Bytes whole = Hex(text);
    for (int round = 0; round < 2000; ++round) {
      // Any length from nothing to the whole input.
      Bytes data(whole.begin(), whole.begin() + random() % (whole.size() + 1));
      // Overwrites none to three bytes, with values that make or break start codes, escapes and
      // lengths.
      for (int i = 0; i < round % 4 && !data.empty(); ++i)
        data[random() % data.size()] = std::array<uint8_t, 4>{0, 1, 3, 0xff}[random() % 4];

      int32_t type = 0;
      HevcSps sps;
      Bytes converted;
      // If the sample is nothing but the two sets, the pair must be found at its very start.
      ASSERT_TRUE(!IsSPSPPSOnly(data) || GetSPSPPSPtr(data) == data.data());
      ASSERT_TRUE(!ParseHevcSps(data, &sps) || (sps.width >= 0 && sps.height >= 0));
      // Each four-byte length becomes a four-byte start code, so the size cannot change.
      ASSERT_TRUE(LengthPrefixedToAnnexB(data, 4, &converted) != ME_OK ||
                  converted.size() == data.size());
      // A set of n bytes takes n + 2 in the record and n + 4 in the result, which is at most
      // double.
      ASSERT_LE(GetAnnexbSPSPPSFromExtradata(data).size(), 2 * data.size());
      ASSERT_LE(GetAnnexbFromHvccExtradata(data).size(), 2 * data.size());
      IsStartByIFrame(data);
      HasIDRFrame(data);
      GetSPSPPSPtr(data);
      GetAnnexbStreamNalInfo(data, &type);
      // The data serves as its own avcC, so damage also varies the size of the lengths.
      GetMP4StreamNalInfo(data, data, &type);
      GetAVCCFromSPSPPS(data, data);
    }
  }
}

TEST(PictureLayout, SplitsAndJoinsChroma) {
  const Bytes semiPlanar = Hex("0102030405060708 a0b0 a1b1");
  const PictureSize size{4, 2, 2};
  Bytes planar(12), back(12), tooSmall(11);
  ASSERT_EQ(ConvertSemi420(planar, semiPlanar, size, PICTURE_FORM_SEMI_PLANAR), ME_OK);
  // The second byte of each pair goes to the first plane: a0b0 a1b1 becomes b0b1, then a0a1.
  EXPECT_EQ(planar, Hex("0102030405060708 b0b1 a0a1"));
  ASSERT_EQ(InverseConvert(back, planar, size, PICTURE_FORM_SEMI_PLANAR), ME_OK);
  EXPECT_EQ(back, semiPlanar);
  // Eleven bytes are one short of the picture, be it as output or as input.
  EXPECT_EQ(ConvertSemi420(tooSmall, semiPlanar, size, PICTURE_FORM_SEMI_PLANAR), ME_FAILED);
  EXPECT_EQ(ConvertSemi420(planar, tooSmall, size, PICTURE_FORM_SEMI_PLANAR), ME_FAILED);
  EXPECT_EQ(InverseConvert(back, planar, size, PICTURE_FORM_TILED), ME_FAILED);
}

TEST(PictureLayout, PutsTilesInTheirPlaces) {
  // Two tiles wide and one and a half high: four of luma, then four of chroma.
  Bytes tiled(4 * 512 + 4 * 256), planar(32 * 48 * 3 / 2);
  // Tile 3 is the lower right one. Its row 15 and column 2 are row 32 + 15 = 47 and column 16 + 2
  // = 18 of the picture.
  tiled[3 * 512 + 15 * 16 + 2] = 1;
  // A chroma tile has 16 rows of 16 bytes, so row 7 of tile 3 is chroma row 23. Bytes 4 and 5 form
  // one pair, number (16 + 4) / 2 = 10 in that row.
  tiled[4 * 512 + 3 * 256 + 7 * 16 + 4] = 2;
  tiled[4 * 512 + 3 * 256 + 7 * 16 + 5] = 4;
  ASSERT_EQ(ConvertSemi420(planar, tiled, {32, 16, 48}, PICTURE_FORM_TILED), ME_OK);
  EXPECT_EQ(planar[47 * 32 + 18], 1);
  // Here the first byte of the pair goes to the first plane, unlike in the semi-planar form above.
  EXPECT_EQ(planar[32 * 48 + 23 * 16 + 10], 2);
  EXPECT_EQ(planar[32 * 48 + 16 * 24 + 23 * 16 + 10], 4);
  // 1 + 2 + 4: no marked byte was copied twice or to a further place.
  EXPECT_EQ(std::accumulate(planar.begin(), planar.end(), 0), 7);
}

}  // namespace
