/*
 * Checks how a sourcer gives pipes to tracks, keeps its enabled tracks and passes messages up, and
 * how the winner among several bids is picked. The sourcer cases start from one video and three
 * audio tracks, whose identities are their track numbers plus 10. Messages end at an owner that
 * lists their codes by the way they arrived.
 */
#include "media/rezav/module/sourcer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "media/rezav/module/registry.h"
#include "media/rezav/pipe/pipe.h"

using testing::ElementsAre;

namespace {
// Notes each message by the way it came.
class Owner : public virtual CObject, public IEngineMsgSink {
 public:
  void* QueryInterface(const InterfaceId& id) override { return Answer<IEngineMsgSink>(this, id); }
  int32_t PostMsg(SMsg msg, int64_t) override { return Note(posted, msg); }
  int32_t SendMsg(SMsg) override { return ME_NOT_SUPPORTED; }
  int32_t MsgProc(SMsg& msg) override { return Note(direct, msg); }

  std::vector<int32_t> posted;
  std::vector<int32_t> direct;

 private:
  static int32_t Note(std::vector<int32_t>& codes, const SMsg& msg) {
    // On both ways the sourcer must have named itself in the message before handing it up.
    EXPECT_NE(Query<IModuleSourcer>(msg.cp_extra), nullptr);
    codes.push_back(msg.code);
    return ME_OK;
  }
};

class Sourcer : public testing::Test {
 protected:
  Sourcer() {
    sourcer.AddTrackRecord(10, 0, MEDIA_VIDEO);
    for (const int32_t track : {1, 2, 3}) sourcer.AddTrackRecord(10 + track, track, MEDIA_AUDIO);
  }

  Owner owner;
  CModuleSourcer sourcer{{.owner = &owner}};
};

TEST_F(Sourcer, APipeGoesToTheSpecifiedTrackElseToTheFirstFreeOne) {
  // Track 2 is identity 12. Asked for again it already has a pipe, so the first free one, 11, is
  // taken; track 9 is unknown, so 13 follows. Then no audio track is free, and the failed call
  // leaves 13 as the current one.
  const struct {
    int32_t specified, result, current;
  } steps[] = {{2, ME_OK, 12}, {2, ME_OK, 11}, {9, ME_OK, 13}, {1, ME_NOT_EXIST, 13}};
  for (const auto& step : steps) {
    sourcer.SetSpecifiedIdentity(step.specified, MEDIA_AUDIO);
    EXPECT_EQ(sourcer.RecordToMap(CPipe::CreateModulePipe(nullptr, "", 1), MEDIA_AUDIO),
              step.result);
    EXPECT_EQ(sourcer.GetCurIdentities().audio, step.current);
  }
  EXPECT_EQ(sourcer.GetCurIdentities().video, kNoTrack);
}

TEST_F(Sourcer, KeepsEachEnabledTrackOnce) {
  // The second 3 changes nothing: the order is 3, 1, 2, and then 3, 2 once track 1 is disabled.
  for (const int32_t track : {3, 1, 3, 2}) sourcer.EnableTrack(track, MEDIA_AUDIO);
  EXPECT_EQ(sourcer.DisableTrack(1, MEDIA_AUDIO), ME_OK);
  EXPECT_EQ(sourcer.EnableTrack(1, MEDIA_VIDEO), ME_NOT_EXIST);
  EXPECT_THAT(sourcer.GetEnabledTracks(MEDIA_AUDIO), ElementsAre(3, 2));
  EXPECT_EQ(sourcer.GetIdentityMediaKind(13), MEDIA_AUDIO);
  EXPECT_EQ(sourcer.CheckIdentityEnabled(11), ME_FAILED);
}

TEST_F(Sourcer, OnlyStateAndInformationPassTheQueuesBy) {
  for (const int32_t code : {165, 200, 201, 202, 203, 204, 205, 206}) {
    SMsg msg(code);
    sourcer.MsgProc(msg);
  }
  EXPECT_THAT(owner.direct, ElementsAre(165, 200));
  EXPECT_THAT(owner.posted, ElementsAre(201, 202, 203, 204, 205, 206));
}

TEST(Registry, TheFirstOfTheHighestBidsAboveZeroWins) {
  const struct {
    std::vector<int32_t> bids;
    int winner;
    std::vector<int32_t> outbid;
  } cases[] = {{{0, -100}, -1, {}}, {{90, 90}, 0, {}}, {{60, -5, 90, 100, 100}, 3, {60, 90}}};
  for (const auto& c : cases) {
    // Pointers tell equal bids apart, so the test sees that the first 100 wins. There 60 and 90
    // are reported as outbid, but neither -5 nor the second 100.
    std::vector<const int32_t*> entries;
    for (const int32_t& bid : c.bids) entries.push_back(&bid);
    std::vector<int32_t> outbid;
    EXPECT_EQ(HighestBidder(entries, std::identity(), [&](int32_t bid) { outbid.push_back(bid); }),
              c.winner < 0 ? nullptr : entries[c.winner]);
    EXPECT_EQ(outbid, c.outbid);
  }
}
}  // namespace
