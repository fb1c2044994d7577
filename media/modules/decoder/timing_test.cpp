/*
 * Checks the timing rules of the decoders with made-up numbers, without a codec or a thread. The
 * tests cover when pictures are skipped, which of two series of stamps is believed, and in what
 * order pictures leave. Costs and clock readings are in microseconds, the stamps of the picture
 * map in ticks.
 */
#include <gtest/gtest.h>

#include "media/modules/decoder/lateness_control.h"
#include "media/modules/decoder/picture_map.h"
#include "media/modules/decoder/pts_chooser.h"

namespace {

void Finish(LatenessControl& control, int pictures, int64_t cost) {
  for (int i = 0; i < pictures; ++i) {
    control.AddDecodeCost(cost);
    control.MoniterFrameFinished(0);
  }
}

// Counted from 1; 0 when there is none among the next thousand packets.
int NextCandidate(LatenessControl& control) {
  for (int packet = 1; packet <= 1000; ++packet)
    if (control.IsDropCandidate()) return packet;
  return 0;
}

TEST(LatenessControl, SkipsTheMoreOftenTheFurtherItIsBehind) {
  // The cases fit 40000 per picture: 25 at 60000 lag by 500000 and none is skipped, while 26 lag
  // by 520000. 251 at 42000 lag by only 502000, but over a longer time, so the skips are rarer.
  const struct {
    int pictures;
    int64_t cost;
    int interval;
  } cases[] = {{25, 60000, 0}, {26, 60000, 1}, {251, 42000, 5}, {1, 9000000, 1}};
  for (const auto& c : cases) {
    LatenessControl control({0, 0});
    Finish(control, c.pictures, c.cost);
    EXPECT_EQ(NextCandidate(control), c.interval) << c.pictures << " at " << c.cost;
  }
}

TEST(LatenessControl, EndsWhenTheSkippedPicturesHaveMadeUpForTheBacklog) {
  LatenessControl control({25, 1});
  Finish(control, 26, 60000);
  int skipped = 0;
  // The backlog is 26 * 20000 = 520000, and each skipped picture makes up 40000, hence 13.
  for (; NextCandidate(control) > 0; ++skipped) control.NoteCandidate(true, 0, 0);
  EXPECT_EQ(skipped, 13);

  Finish(control, 26, 60000);
  control.Reset();
  // These 25 alone stay at the limit of 500000; any backlog left from before would exceed it.
  Finish(control, 25, 60000);
  EXPECT_EQ(NextCandidate(control), 0);
}

TEST(LatenessControl, ReportsAfterThreeSecondsAndASecondsWorthOfCandidates) {
  LatenessControl control({30000, 1001});
  Finish(control, 1, 600000);
  // 30000/1001 is 29.97, cut to 29, so 28 candidates are too few though the time is up. Later 40
  // are enough, but 5999999 is one short of three more seconds.
  for (int i = 0; i < 28; ++i) EXPECT_FALSE(control.NoteCandidate(false, 0, 3000000));
  EXPECT_EQ(control.NoteCandidate(false, 0, 3000000), 29);
  for (int i = 0; i < 40; ++i) EXPECT_FALSE(control.NoteCandidate(false, 0, 5999999));
  EXPECT_EQ(control.NoteCandidate(false, 0, 6000000), 41);
}

TEST(PtsChooser, LocksOnTheSeriesThatIsInOrderAtTheThirtiethPicture) {
  const struct {
    bool sourceOrdered, decoderOrdered;
    PtsChooser::Mode mode;
  } cases[] = {{true, true, PtsChooser::MODE_FFMPEG},
               {false, true, PtsChooser::MODE_FFMPEG},
               {true, false, PtsChooser::MODE_SOURCE},
               {false, false, PtsChooser::MODE_UNDECIDED}};
  for (const auto& c : cases) {
    PtsChooser chooser;
    for (int i = 0; i < 40; ++i) {
      // i ^ 1 swaps neighbours: 1, 0, 3, 2. At i == 0 no step back has been seen yet, so the
      // decoder is still trusted.
      EXPECT_EQ(chooser.CheckPTSMode(c.sourceOrdered ? i : i ^ 1, c.decoderOrdered ? i : i ^ 1),
                i < 29 ? PtsChooser::MODE_UNDECIDED : c.mode);
      EXPECT_EQ(chooser.TrustsDecoder(i), c.decoderOrdered || !c.sourceOrdered || i == 0);
    }
    EXPECT_FALSE(chooser.TrustsDecoder(-1));
  }
}

TEST(PictureMap, GivesPicturesRisingStampsExceptAtAJumpBack) {
  // Equal stamps move on by 3600 each. In the live cases 1900002 lies at most 100000 behind the
  // others and is sorted in; 1899999 lies further behind all of them, and they are dropped.
  const struct {
    bool live;
    std::vector<int64_t> in, out;
  } cases[] = {
      {false, {1, 3, 4, 5, 2}, {1, 2, 3, 4, 5}},
      {false, {0, 0, 0, 10800}, {0, 3600, 7200, 10800}},
      {false, {500000, 503600, 0, 3600}, {500000, 503600, 0, 3600}},
      {true, {2000000, 2000001, 2000002, 1900002}, {1900002, 2000000, 2000001, 2000002}},
      {true, {2000000, 2000001, 2000002, 1899999}, {1899999}},
  };
  for (const auto& c : cases) {
    PictureMap map;
    if (c.live) map.KeepLatePictures(100000);
    for (const int64_t pts : c.in) map.Insert({pts, nullptr});
    std::vector<int64_t> out;
    while (const auto picture = map.Take()) out.push_back(picture->pts);
    EXPECT_EQ(out, c.out);
  }
}

}  // namespace
