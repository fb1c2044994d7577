/*
 * Tests the consumer's verdicts, its sync queue and its position against a clock that stands
 * still, so the expected times are exact. The fixture makes a configuration and an observer set to
 * kNow; Make attaches a fresh Probe to it, and Probe wraps buffers and queries into single calls.
 */
#include "media/rezav/module/consumer.h"

#include <gtest/gtest.h>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

namespace {
constexpr int64_t kNow = 1'000'000;

class Probe : public CModuleConsumer {
 public:
  using CModuleConsumer::mbFirstSyncDisabled;

  Probe(ZudGeneralConfig* config, MediaType type) : CModuleConsumer({.config = config}) {
    DescribeModule("probe", KIND_CONSUMER, {{type, 1}});
  }

  int32_t Offer(int64_t pts, BufferType bufferType = ETYPE_BUFFER_DATA) {
    CGBuffer buffer;
    buffer.SetBufferType(bufferType);
    buffer.SetMediaType(mSpec.inputs.begin()->first);
    buffer.pts = pts;
    return ConsumerSync(buffer);
  }
  // The key has to be in the message beforehand, since QueryModuleInfo answers only what it finds
  // there.
  int64_t Position() {
    AMessage query;
    int64_t position = 0;
    query.setInt64("current position", position);
    QueryModuleInfo(&query);
    query.findInt64("current position", &position);
    return position;
  }
};

// The clock is not started: it stands where it was set.
class Consumer : public testing::Test {
 protected:
  // The drop mask is global to the log configuration. With bit 4 set, early pictures would not be
  // held, so each test starts from 0 and the destructor puts the default back.
  Consumer() {
    SetDropMask(0);
    observer->SyncTime(kNow);
  }
  ~Consumer() override { SetDropMask(ZudLogConfig().dropComponent); }

  static void SetDropMask(int32_t mask) {
    ZudLogChangeConfig([mask](ZudLogConfig& log) { log.dropComponent = mask; });
  }
  Owned<Probe> Make(MediaType type) {
    Owned<Probe> probe(new Probe(config.get(), type));
    probe->SetClockObserver(observer);
    return probe;
  }

  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  IConfigEnvContext* const env = Query<IConfigEnvContext>(config.get());
  const sp<CClockObserver> observer = config->GetManager<CManagerClock>()->CreateObserver();
};

TEST_F(Consumer, AFollowerHoldsOnlyWhatIsModeratelyEarly) {
  // The pairs 15015/15016 and 45045/45046 lie on either side of the two limits. The last row has
  // both reasons not to hold a picture, yet the subtitle is held.
  const struct {
    MediaType type;
    int64_t ahead;
    double speed;
    int32_t dropMask, verdict;
  } cases[] = {
      {MEDIA_VIDEO, -90000, 1, 0, ME_OK},         {MEDIA_VIDEO, 15015, 1, 0, ME_OK},
      {MEDIA_VIDEO, 15016, 1, 0, ME_NOT_NOW},     {MEDIA_VIDEO, 45045, 1, 0, ME_NOT_NOW},
      {MEDIA_VIDEO, 45046, 1, 0, ME_OK},          {MEDIA_SUBTITLE, 900000, 1, 0, ME_NOT_NOW},
      {MEDIA_VIDEO, 20000, 2, 0, ME_CONSUME_NOW}, {MEDIA_VIDEO, 20000, 1, 4, ME_CONSUME_NOW},
      {MEDIA_SUBTITLE, 20000, 2, 4, ME_NOT_NOW},
  };
  for (const auto& c : cases) {
    env->SetPlaySpeed(c.speed);
    SetDropMask(c.dropMask);
    // A new probe for each case keeps its queue empty, so no earlier buffer shifts the jump limit
    // or turns ME_OK into ME_CONSUME_NOW.
    EXPECT_EQ(Make(c.type)->Offer(kNow + c.ahead), c.verdict) << c.ahead;
  }
}

TEST_F(Consumer, HeldBuffersComeOutWhenTheyAreDue) {
  const auto video = Make(MEDIA_VIDEO);
  // 20000 ahead is past the 15015 of tolerance, so all six are held.
  const int64_t first = kNow + 20000;
  for (int i = 0; i < 6; ++i)
    EXPECT_EQ(video->Offer(first + i * 3000), i < 5 ? ME_NOT_NOW : ME_PENDING);
  EXPECT_EQ(observer->GetNotifyTime(video.get()), first);
  EXPECT_EQ(video->Offer(kNow), ME_CONSUME_NOW);
  EXPECT_EQ(video->Offer(0, ETYPE_BUFFER_EOS), ME_CONSUME_NOW);

  CGBuffer due;
  EXPECT_EQ(video->RemoveFromSyncQueue(due, kNow), ME_NOT_NOW);
  // The second buffer is due at exactly this time, hence ME_MORE. After it the third lies 3000
  // ahead, so its time is booked instead.
  EXPECT_EQ(video->RemoveFromSyncQueue(due, first + 3000), ME_MORE);
  EXPECT_EQ(due.pts, first);
  EXPECT_EQ(video->RemoveFromSyncQueue(due, first + 3000), ME_OK);
  EXPECT_EQ(observer->GetNotifyTime(video.get()), first + 6000);

  // Left are first + 6000, 9000, 12000 and 15000. The shift makes them -1000, 2000, 5000 and 8000,
  // and the first is raised to 0.
  video->OffsetTimeSyncQueue(-(first + 7000));
  for (const int64_t pts : {0, 2000, 5000, 8000}) {
    EXPECT_EQ(video->PopSyncedBuffer(due), pts < 8000 ? ME_MORE : ME_OK);
    EXPECT_EQ(due.pts, pts);
  }
  EXPECT_EQ(video->PopSyncedBuffer(due), ME_NOT_NOW);
}

TEST_F(Consumer, TheMainOneSetsTheClockWhenThatHasDrifted) {
  const auto audio = Make(MEDIA_AUDIO);
  audio->PermitMainObserver();
  EXPECT_EQ(audio->Position(), -1);
  auto* output = Query<IConfigHAL>(config.get());
  const struct {
    int64_t heard;
    double speed;
    int64_t clock;
  } steps[] = {{100, 1, 100}, {10100, 1, 100}, {20100, 1, 20100}, {20200, 0.5, 20200}};
  // The first step is forced. The second is 10000 off, within the tolerance, so the clock stays;
  // the third is 20000 off and sets it. The fourth is only 100 off but sets it because of the low
  // speed. Adding the latency cancels what ClockTimeOf takes away.
  for (const auto& step : steps) {
    env->SetPlaySpeed(step.speed);
    EXPECT_EQ(audio->Offer(kNow + step.heard + output->GetAudioLatency() * kTicksPerMs), ME_OK);
    EXPECT_EQ(observer->GetTime(), kNow + step.clock);
    EXPECT_EQ(audio->Position(), kNow + step.heard);
  }
  EXPECT_EQ(output->GetFirstPts(), kNow + 100);
}

// The sound may set in seconds after the pictures.
TEST_F(Consumer, TellsTheClocksTimeFromTheBeginOfPlaybackOn) {
  const auto video = Make(MEDIA_VIDEO);
  const auto audio = Make(MEDIA_AUDIO);
  audio->PermitMainObserver();
  for (Probe* const probe : {video.get(), audio.get()}) {
    EXPECT_EQ(probe->Position(), -1);
    // Neither probe has presented anything, so the flag alone turns the answer from -1 into the
    // clock's time.
    probe->mbFirstSyncDisabled = true;
    EXPECT_EQ(probe->Position(), kNow);
  }
}

TEST_F(Consumer, OnceDeletedItIsNoListenerAnyMore) {
  auto video = Make(MEDIA_VIDEO);
  // Taken before the reset, as the address is needed afterwards to ask the observer about it.
  IClockListener* const listener = video.get();
  video.reset();
  EXPECT_FALSE(observer->HasListener(listener));
}
}  // namespace
