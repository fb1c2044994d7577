/*
 * Plays an invented stream through the adaptive sourcer and checks what comes out as samples,
 * messages and answers. A test sets the fields of a Stream and opens the rig; FakeExtractor turns
 * the stream's counter into samples and results, and FakeController takes the place of the bitrate
 * controller. The Stream is shared with the running module, so a test steers reads by changing its
 * fields. Reading begins with Open and not with Run, so the limits have to be set before Open.
 */
#include <gmock/gmock.h>

#include "media/modules/sourcer/source_values.h"
#include "media/modules/sourcer/test_rig.h"
#include "media/rezav/module/media_packet.h"
#include "media/streams/bitrate/zeruvid_controller.h"
#include "media/streams/interfaces/stream_makers.h"

extern "C" {
#include <libavcodec/packet.h>
}

namespace {

using support::waitUntil;

// A stream of pictures and sound of 40 ms each, with a key frame and a segment every two seconds.
struct Stream {
  // A read at or past this time gives ME_PENDING, as if the download had come no further. Zero
  // holds everything back until a test raises it.
  std::atomic<int64_t> availableMs{0};
  // The end is checked before availableMs, so a test that sets both to one value gets a stream
  // that ends, not one that waits.
  std::atomic<int64_t> lengthMs{600000};
  std::atomic<int32_t> endResult{kExtractorEndOfStream};
  std::atomic<int32_t> readyResult{ME_OK};
  std::atomic<int64_t> next{0};  // in samples, picture and sound in turn
  // Counts the calls of SetParameter, whatever name and value they carry.
  std::atomic<int32_t> rebuilds{0};
  std::atomic<int32_t> timeout{0};
  std::atomic<bool> stall{false};  // a read does not return while it is set
  std::atomic<bool> stalled{false};
};

struct FakeExtractor : CExtractor {
  explicit FakeExtractor(Stream& source) : stream(source) {}

  int32_t read(CMediaSample* sample) override {
    // Each poll copies stall into stalled, which lets a test see that a read is being held.
    // Position and limits are looked at only after the wait, so values changed during a stall
    // count for that same read.
    EXPECT_TRUE(waitUntil([&] { return !(stream.stalled = stream.stall.load()); }));
    // Two samples share a step of 40 ms: 100 and 101 both give 2000 ms, the even one a picture,
    // the odd one sound.
    const int64_t time = stream.next / 2 * 40;
    if (time >= stream.lengthMs) return stream.endResult;
    if (time >= stream.availableMs) return ME_PENDING;
    *sample = {.type = stream.next++ % 2 ? MEDIA_AUDIO : MEDIA_VIDEO,
               .pts = time * 1000,
               .duration = 40,
               .size = 100,
               .packet = NewPacket()};
    // Picture and sound at the start of a segment both get the flag. At 2000 ms they are the first
    // samples of segment 1.
    if (time % 2000 == 0) sample->packet->flags = AV_PKT_FLAG_KEY;
    SetPacketOrigin(*sample->packet, {.segment = static_cast<int32_t>(time / 2000), .gear = 1});
    return ME_OK;
  }
  int32_t Seek(int64_t timeMs, int32_t) override {
    // Lands on the start of the segment, which holds 50 pictures and 50 sounds. For 5000 ms, 5000
    // / 2000 gives 2, so next becomes 200 and the next read starts at 4000 ms.
    stream.next = timeMs / 2000 * 100;
    return ME_OK;
  }
  int32_t SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig*) override {
    tracks->video.push_back({.stream = 0});
    tracks->audio.push_back({.stream = 1});
    return ME_OK;
  }
  int32_t WaitReady(int32_t timeoutMs) override {
    // Keeps the time limit for the test to look at and answers at once, without waiting.
    stream.timeout = timeoutMs;
    return stream.readyResult;
  }
  int32_t GetInfo(AMessage* query) override {
    if (Asks(*query, "preload segment duration")) query->setInt32("preload segment duration", 3000);
    return ME_OK;
  }
  int32_t SetParameter(std::string_view, std::string_view) override { return ++stream.rebuilds; }
  // In microseconds, like the time stamps that read gives out; the duration in a sample is in
  // milliseconds.
  int64_t GetDuration() override { return stream.lengthMs * 1000; }

  int32_t Start() override { return ME_OK; }
  int32_t Stop() override { return ME_OK; }
  void SetInerrupt(bool) override {}
  int32_t SetListener(IDataSourceListener*) override { return ME_OK; }
  void SetInterruptCallback(IInterruptQuery*) override {}
  void SetOwner(ZudGeneralConfig*) override {}
  int32_t SetAbrScheme(int32_t) override { return ME_OK; }
  int32_t SetDownloadDataEndPosition(int64_t) override { return ME_OK; }
  int64_t GetCurrentBitrate() override { return 40000; }
  int64_t GetAverageBitrate() override { return 40000; }
  StartPlayTimes getStartPlayParam() override { return {}; }

  Stream& stream;
};

// Like the real ones, it asks the queue back when it is told something.
struct FakeController : CZeruvidController {
  explicit FakeController(IBufferQuery* sourcer)
      : CZeruvidController(sourcer, nullptr), queue(sourcer) {}

  // The call goes back into the sourcer on the same thread. A sourcer that told the controller
  // something while holding a plain mutex that GetBufferInfo also takes would hang here.
  int32_t AskQueue() {
    AMessage query;
    query.setInt32("buffer duration", 0);
    return queue->GetBufferInfo(&query);
  }
  int32_t StartSeek() override { return AskQueue(); }
  int32_t NotifyLoading() override { return AskQueue(); }
  int32_t GetTypeIndexByStreamType(int32_t, int32_t* typeIndex) override {
    *typeIndex = 2;
    return ME_OK;
  }
  int32_t GetImpairmentInfo(AbrImpairmentInfo* info) override {
    *info = {.currentGear = 2, .lowestGear = 1};
    return ME_OK;
  }

  IBufferQuery* const queue;
};

struct CorvixSourcer : testing::Test, CDataSourceManager {
  struct Playlist : CDataSource {
    std::string GetUrl() const override { return "http://127.0.0.1/film.m3u8"; }
  };

  CorvixSourcer() {
    // The makers outlive this call and capture the fixture, so the destructor has to replace them
    // before the fixture is gone.
    SetStreamMakers(
        {.dataSources = this,
         .extractor = [this](auto) { return Owned<CExtractor>(new FakeExtractor(stream)); },
         .heuristicController = [](IBufferQuery* queue,
                                   auto) { return std::make_unique<FakeController>(queue); }});
    rig.source.options.setInt32("source select type", 1);
    rig.source.options.setInt32("source adaptive type", 1);
  }
  ~CorvixSourcer() override { SetStreamMakers({}); }

  sp<CDataSource> GetDataSource(int32_t) override { return std::make_shared<Playlist>(); }
  sp<CDataSource> GetDataSourceByUrl(const std::string&) override { return GetDataSource(0); }

  // Counts all messages of this code since the rig was made, so waiting for a second one takes a
  // count of 2, not 1.
  bool Await(int32_t code, size_t count) {
    return waitUntil([&] { return rig.Messages(code).size() >= count; });
  }
  // Plays by emptying the pipes at each poll, which makes room for the sourcer to go on delivering
  // until its buffer is empty.
  bool PlayUntilUnderflow(size_t count) {
    return waitUntil([&] {
      for (const sp<CPipe>& pipe : rig.pipes) pipe->ClearPipe();
      return rig.Messages(MSG_DATASOURCE_UNDERFLOW).size() >= count;
    });
  }

  // Declared before the rig so that it is destroyed after it: the extractor keeps a reference to
  // this stream.
  Stream stream;
  SourcerRig rig;
};

TEST_F(CorvixSourcer, DeliversSamplesWithTheirGearAndTheErrorThatEndedThem) {
  stream.availableMs = stream.lengthMs = 4000;
  stream.endResult = -404;
  ASSERT_TRUE(rig.Open("DS://1"));
  rig.Run();
  const auto taken = rig.TakeAll();
  // 4000 ms make 100 pictures, and one more entry closes the pipe. That last entry carries the
  // extractor's result, here -404.
  ASSERT_EQ(taken[0].size(), 101u);
  EXPECT_EQ(taken[0][50].pts, 2 * kTicksPerSecond);
  EXPECT_EQ(taken[0][50].flags, EFLAG_KEY_FRAME);
  EXPECT_EQ(taken[0][50].identity, 1);
  EXPECT_EQ(taken[1].back().parameter, -404);
  EXPECT_EQ(stream.rebuilds, 1);
  EXPECT_EQ(rig.Ask("BA count info", "hd_up_time"), 0);
  EXPECT_EQ(rig.Ask("BA count info", "hd2_up_time"), -1);

  // A short film never fills its buffer; pausing behind its end is no underflow.
  const size_t underflows = rig.Messages(MSG_DATASOURCE_UNDERFLOW).size();
  for (int i = 0; i < 3; ++i) rig.Send(CMD_MODULE_PAUSE);
  EXPECT_EQ(rig.Messages(MSG_DATASOURCE_UNDERFLOW).size(), underflows);
}

TEST_F(CorvixSourcer, FailsWhenThePlaylistDoesNotCome) {
  stream.readyResult = -7;
  rig.source.options.setString("datasource_playlist_load_timeout_ms", "5000");
  EXPECT_FALSE(rig.Open("DS://1"));
  // The configured 5000 ms do not reach the extractor as they are; it is given 20000 ms.
  EXPECT_EQ(stream.timeout, 20000);
  EXPECT_EQ(
      Int32Or(rig.config->GetStatisticsMessages()->TakeErrorReport().param, "statis error source"),
      -7);
}

TEST_F(CorvixSourcer, StallsWhenItRunsDryAndTellsWhy) {
  rig.env->SetABRImpairmentConfig({.collectionEnable = 1});
  // Far below lengthMs, so reads give ME_PENDING at 16 s and the buffer runs dry without the
  // stream having ended.
  stream.availableMs = 16000;
  ASSERT_TRUE(rig.Open("DS://1"));
  ASSERT_TRUE(Await(MSG_DATASOURCE_BUFFERDONE, 1));
  ASSERT_TRUE(rig.AwaitBuffered(16000));
  EXPECT_EQ(rig.config->GetInt32("hal_buffer_state"), 1);
  rig.Run();
  ASSERT_TRUE(PlayUntilUnderflow(1));
  EXPECT_EQ(rig.config->GetInt32("hal_buffer_state"), 0);
  EXPECT_EQ(rig.Ask("abr impairment info", "impairment category"), 4);
  EXPECT_EQ(rig.Ask("abr impairment info", "full buffer duration"), 360000);

  rig.Send(CMD_MODULE_PAUSE);
  stream.availableMs = 40000;
  EXPECT_TRUE(Await(MSG_DATASOURCE_BUFFERDONE, 2));
  // The refill brings a second BUFFERDONE but no further underflow.
  EXPECT_EQ(rig.Messages(MSG_DATASOURCE_UNDERFLOW).size(), 1u);
}

TEST_F(CorvixSourcer, StopsReadingWhenFullUntilATenthIsPlayed) {
  rig.env->SetHalBufferConfig({.maxBufferSec = 30});
  stream.availableMs = stream.lengthMs = 60000;
  ASSERT_TRUE(rig.Open("DS://1"));
  ASSERT_TRUE(waitUntil([&] { return rig.config->GetInt32("hal_buffer_state") == 2; }));
  rig.Run();
  ASSERT_TRUE(waitUntil([&] { return rig.pipes[0]->GetPipeFreeCount() == 0; }));
  // 30 s hold 750 steps of 40 ms, so 1500 samples, and reading stops after one more. The filled
  // pipes alone have not taken enough to start it again.
  EXPECT_EQ(stream.next, 2 * 750 + 1);
  // Taking everything starts the reading again up to the end: 60 s are 1500 pictures, plus the
  // closing entry.
  EXPECT_EQ(rig.TakeAll()[0].size(), 1501u);
}

TEST_F(CorvixSourcer, TrimsALiveStreamInPlaceOfFallingBehind) {
  rig.source.options.setInt32("datasource_live_type", 2);
  stream.availableMs = stream.lengthMs = 60000;
  ASSERT_TRUE(rig.Open("DS://1"));
  // All 60 s have been read, 1500 steps of two samples, before anything is played, so the sourcer
  // is far behind when it starts.
  ASSERT_TRUE(waitUntil([&] { return stream.next == 3000; }));
  rig.Run();
  const auto taken = rig.TakeAll();
  // At most the last 10 s remain. Delivery starts at a key frame, and sound starts at the same
  // time as the picture.
  EXPECT_GE(taken[0][0].pts, 50 * kTicksPerSecond);
  EXPECT_EQ(taken[0][0].flags, EFLAG_KEY_FRAME);
  EXPECT_EQ(taken[1][0].pts, taken[0][0].pts);
}

TEST_F(CorvixSourcer, ReadsOnAfterASeekInTheBufferWhileAReadStalled) {
  stream.availableMs = 20000;
  ASSERT_TRUE(rig.Open("DS://1"));
  ASSERT_TRUE(rig.AwaitBuffered(20000));
  rig.Run();
  stream.stall = true;
  ASSERT_TRUE(waitUntil([&] { return stream.stalled.load(); }));
  Query<IModuleSourcer>(rig.module.get())->SeekSource(10000 * kTicksPerMs, 0);
  EXPECT_EQ(rig.Ask("source seek info", "seek in buffer"), 1);
  // Raised before the stall ends, so the held read returns a sample and not ME_PENDING.
  stream.availableMs = 60000;
  stream.stall = false;
  EXPECT_TRUE(rig.AwaitBuffered(45000));
}

TEST_F(CorvixSourcer, ReportsWhereEachSeekHasLed) {
  stream.availableMs = stream.lengthMs = 40000;
  ASSERT_TRUE(rig.Open("DS://1"));
  ASSERT_TRUE(rig.AwaitBuffered(40000));
  rig.Run();
  // Without accuracy a seek leads to the key frame before the target: 10500 gives 10000. With it,
  // to the first picture not before the target: 21300 lies between 21280 and 21320 and gives
  // 21320. The first two go forward within the buffer; the last two go back behind the position
  // and are answered as outside it.
  const struct {
    bool accurate;
    int64_t target, first;
    bool inBuffer;
  } cases[] = {{false, 10500, 10000, true},
               {true, 21300, 21320, true},
               {false, 5000, 4000, false},
               {true, 1500, 1520, false}};
  for (size_t seeks = 0; const auto& c : cases) {
    rig.config->SetInt32("source enable accurate seek", c.accurate);
    rig.Seek(c.target);
    ASSERT_TRUE(Await(MSG_HAL_FIRST_PTS_AFTER_SEEK, ++seeks));
    int64_t first = 0;
    rig.Messages(MSG_HAL_FIRST_PTS_AFTER_SEEK)
        .back()
        .param.findInt64("first pts after seek", &first);
    EXPECT_EQ(first, c.first);
    EXPECT_EQ(rig.Ask("source seek info", "seek in buffer"), c.inBuffer);
  }
}

}  // namespace
