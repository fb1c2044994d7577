#include <thread>

#include "media/player_types/parcel.h"
#include "media/player_types/player_notify.h"
#include "media/rezav/module/sourcer.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/datasrc_protocol.h"
#include "media/streams/setup/test_films.h"

namespace {
using DataSources = Streams;

TEST_F(DataSources, AreFoundByIdAndByEitherUrl) {
  const std::string slice = EncodeMvsScheme("http://h/a?x=1", 105, 6000000, 1);
  EXPECT_EQ(slice, R"(mvstream://[[:ads="0":]][[:hd="0":]][[:sliceid="105":]])"
                   R"([[:duration="6000000":]][[:url="http://h/a?x=1&iscdn=p2p":]])");
  const int32_t id = manager().AddDataSource(slice.c_str(), nullptr);
  EXPECT_EQ(manager().GetDataSourceUrl(id), "DS://id" + std::to_string(id));
  EXPECT_EQ(manager().GetDataSourceId("http://h/a?x=1&iscdn=p2p"), id);

  const SourceOptions once{{"datasource_chain_play_preload", "true"}};
  const int32_t plain = manager().AddDataSource("https://h/b", nullptr);
  EXPECT_EQ(manager().GetDataSourceUrl(plain), "https://h/b");
  EXPECT_EQ(manager().AddDataSource("https://h/b", &once), plain);
  EXPECT_EQ(manager().AddDataSource("https://h/b", nullptr), plain + 1);
  for (const int32_t each : {id, plain, plain + 1}) EXPECT_EQ(manager().DelDataSource(each), 0);
  EXPECT_EQ(manager().DelDataSource(id), 16);
  EXPECT_EQ(TestInput("DS://id" + std::to_string(id)).result, -1);
}

TEST_F(DataSources, ReportToThePlayerThatHoldsTheirId) {
  struct Player : IInstancePool, IPlayerNotify {
    bool HoldsInstance(int32_t id) const override { return id == 7; }
    void notify(int32_t, int32_t, int32_t, int32_t code, Parcel* parcel) override {
      heard +=
          std::to_string(code) + (parcel ? "=" + std::to_string(parcel->readInt64()) : "") + " ";
    }
    std::string heard;
  } player;
  manager().SetListener(&player, &player);
  for (const auto& [id, code] : {std::pair{7, 1001}, {7, 1004}, {7, 1006}, {7, 1008}, {8, 1006}}) {
    SMsg info(MSG_DATASOURCE_INFO);
    info.identity = id;
    info.param.setInt32("info_code", code);
    info.param.setInt64("avg_speed", 2);
    info.param.setInt64("min_speed", 1);
    info.param.setInt64("max_speed", 3);
    manager().OnDataSourceMsg(info);
  }
  manager().SetListener(&player, nullptr);
  EXPECT_EQ(player.heard, "1001=1 1006 ");
}

// Hands over the next slice whenever one has come, as the extractor does.
struct Feeder : CObject, IDataSourceListener {
  int32_t MsgProc(SMsg& message) override {
    if (message.code != MSG_DATASOURCE_DOWNLOAD_COMPLETE || next == urls.size()) return ME_OK;
    AMessage append;
    append.setString("append new url", AString(urls[next++]));
    return source->Config(append);
  }
  std::vector<std::string> urls;
  size_t next = 1;
  sp<CDataSource> source;
};

TEST_F(DataSources, ServeSlicesAsOneStream) {
  for (const char* keepAlive : {"0", "1"}) {
    Feeder feeder;
    std::string expected;
    for (int n = 0; n < 8; ++n) {
      const std::string body = noise(30000 + n);
      const std::string url = serve("/" + std::to_string(n) + ".ts", {.body = body});
      feeder.urls.push_back(EncodeMvsScheme(url + "?playerid=x", n, 0, 0));
      expected += body;
    }
    const SourceOptions options{
        {"msg_process_async", "1"}, {"keep_alive", keepAlive}, {"max_segment_no", "7"}};
    const int32_t id = manager().AddDataSource(feeder.urls[0].c_str(), &options);
    feeder.source = manager().GetDataSource(id);
    feeder.source->SetListener(&feeder);
    ASSERT_EQ(feeder.source->Open(false), 0);
    std::string got;
    EXPECT_TRUE(support::waitUntil([&] {
      uint8_t block[8000];
      const int32_t count = feeder.source->ReadAt(0, block, sizeof(block));
      if (count > 0) got.append(block, block + count);
      return count == AVERROR_EOF && got.size() >= expected.size();
    }));
    EXPECT_TRUE(got == expected) << keepAlive;
    manager().DelDataSource(id);
  }
}

TEST_F(DataSources, BeginAgainWithTheSliceOfAFlush) {
  const auto slice = [&](int n) {
    const std::string name = std::to_string(n);
    return EncodeMvsScheme(serve("/" + name + ".ts", {.body = "slice " + name}), n, 0, 0);
  };
  const SourceOptions options{{"msg_process_async", "1"}};
  for (const auto& [flushed, expected] : {std::pair{1, "slice 1slice 2"}, {7, "slice 7"}}) {
    const int32_t id = manager().AddDataSource(slice(0).c_str(), &options);
    const sp<CDataSource> source = manager().GetDataSource(id);
    ASSERT_EQ(source->Open(false), 0);
    for (const auto& [key, n] :
         {std::pair{"append new url", 1}, {"append new url", 2}, {"flush slices", flushed}}) {
      AMessage command;
      command.setString(key, AString(slice(n)));
      source->Config(command);
    }
    std::string got;
    EXPECT_TRUE(support::waitUntil([&] {
      uint8_t block[100];
      const int32_t count = source->ReadAt(0, block, sizeof(block));
      if (count > 0) got.append(block, block + count);
      return count == AVERROR_EOF;
    }));
    EXPECT_EQ(got, expected);
    manager().DelDataSource(id);
  }
}

TEST_F(DataSources, PlayAStreamWithoutAnEndPastTheCache) {
  for (const char* container : {"ts", "flv"}) {
    const std::string file = film(container);
    const std::string url =
        serve("/live/1", {.file = file,
                          .bytesPerSecond = std::filesystem::file_size(file) / 3,
                          .ignoreRange = true,
                          .chunked = true});
    const int32_t id =
        manager().AddDataSource(MVSchemeParser::encode(url, {{"ads", "0"}}).c_str(), nullptr);
    EXPECT_EQ(TestInput(manager().GetDataSourceUrl(id)).Read().size(), 75u) << container;
    manager().DelDataSource(id);
  }
  EXPECT_EQ(mServer.requests().size(), 4u);
}

TEST_F(DataSources, MayBeDeletedAtAnyMoment) {
  const std::string slice = EncodeMvsScheme(serve("/f.flv", {.file = film("flv")}), 0, 0, 0);
  const std::string text = "#PLSEXTM3U\n#EXTINF:3\n" + slice + "\n#EXTINF:3\n" + slice + "\n";
  for (int round = 0; round < 60; ++round) {
    const int32_t id = manager().AddDataSource((round % 2 ? text : slice).c_str(), nullptr);
    std::atomic<bool> stop{false};
    const std::jthread reader([&, url = manager().GetDataSourceUrl(id)] {
      TestInput input(url, 0, &stop);
      while (input.context && !stop) {
        input.Read(AVMEDIA_TYPE_VIDEO, 10);
        input.Seek(round * 100);
      }
    });
    std::this_thread::sleep_for(std::chrono::microseconds(round * 400));
    manager().DelDataSource(id);
    stop = true;
  }
}

TEST(DataSrcProtocol, OpensLiveRecordsOnly) {
  streams::ffurl_register_protocol(&streams::kDataSrcProtocol);
  std::unique_ptr<streams::ByteStream> bytes;
  std::string url, text;
  {
    int calls = 0;
    const DataSrcInterface record(&calls,
                                  [](void* owner, int64_t at, uint8_t* buffer, int) -> int64_t {
                                    if (++*static_cast<int*>(owner) % 2) return AVERROR(EAGAIN);
                                    *buffer = static_cast<uint8_t>('a' + at);
                                    return at < 3;
                                  });
    url = record.url();
    ASSERT_EQ(streams::OpenByteStream({url}, &bytes), 0);
    EXPECT_EQ(bytes->ReadAll(&text, 100), 0);
    EXPECT_EQ(text, "abc");
    bytes.reset();
  }
  EXPECT_EQ(streams::OpenByteStream({url}, &bytes), AVERROR(EINVAL));
}
}  // namespace
