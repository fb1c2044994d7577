// What the main source asks its services, and what it makes of their answers.

#include "common/osal/product_folders.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"
#include "daemon/source/client_key.h"
#include "daemon/source/download_rig.h"
#include "daemon/source/playlist_codecs.h"
#include "daemon/source/retry_limit.h"
#include "daemon/source/source_mv_resource.h"

namespace mxget {
namespace {

using namespace rig;
using namespace std::string_literals;
using namespace testing;
using support::HttpReply;

const std::string kSegment =
    R"({"fileid":"one","size":10,"total_milliseconds_video":2499,"cdn_url":"http://0.0.0.0"})";

std::string stream(const std::string& type, const std::string& segments = kSegment,
                   const std::string& more = "") {
  return R"({"stream_type":")" + type + R"(",)" + more + R"("size":30,"segs":[)" + segments + "]}";
}

std::string answer(const std::string& streams, const std::string& more = "") {
  return R"({"data":{)" + more + R"("stream":[)" + streams + "]}}";
}

struct InfoDaemon : Daemon<source_mv_resource> {
  void answer_with(const std::string& body, const std::string& path = "/ups/get.json") {
    server.serve(path, HttpReply{.body = body});
  }
  mvpn_video_info_ext open(const std::string& url) {
    const task_ptr task = add(url);
    EXPECT_TRUE(tick_until(task, [&] { return task->get_source()->state() == source::OPENED; }));
    return task->get_source()->get_seg_info();
  }
};

TEST(PlayInfo, TheRequestCarriesTheSignedValuesAndTheLogNoSecret) {
  InfoDaemon daemon;
  daemon.answer_with(answer(stream("flvhd")));
  daemon.open("mvseg://id_a b.html?fid=12&pwd=secret&token=secret-t&mvtk=secret-u");
  EXPECT_THAT(daemon.targets("/ups"),
              ElementsAre(MatchesRegex(
                  "/ups/get.json.client_ip=10.0.0.1&ztid=device&client_ts=7&ckey=KEY&vid=a%20b"
                  "&ccode=03020201&playlist_id=12&password=5ebe2294ecd0e0f08eab7690d2a6ee69"
                  "&mvtk=secret-m&stoken=secret-s&ptoken=secret-p&mac=[0-9a-f]{12}"
                  "&app_ver=v%200&os_ver=v%201&pid=v%202&rid=[0-9]{1,3}")));
  EXPECT_THAT(daemon.log.with("secret"), IsEmpty());
  EXPECT_THAT(daemon.log.with("KEY"), IsEmpty());
}

TEST(PlayInfo, AHostThatOthersCanOverhearGetsNoTokens) {
  InfoDaemon daemon;
  daemon.answer_with(answer(stream("flvhd")));
  // It leads to the test's server, but is not known for an address of this machine.
  const std::string host = replaced(daemon.server.url(""), "127.0.0.1", "127.1");
  daemon.open("mvseg://clip?pwd=secret&new_domain=" + host + "|second");
  EXPECT_THAT(daemon.targets("/ups"), ElementsAre(HasSubstr("03020201&mvtk=&stoken=&ptoken=&")));
}

TEST(PlayInfo, TheFallbackKeyGoesOutWhenTheLibraryFailsOrHasCrashed) {
  using std::chrono::days;
  const std::string fallback = service_keys::kFallbackClientKey.builtIn;
  const struct {
    const char* given;
    std::optional<days> markerAge;
    std::string sent;
    const char* reported;
  } cases[] = {{"eree", {}, fallback, "&error_msg=eree&"},
               {"", {}, fallback, "&error_msg=empty&"},
               {"KEY", days(6), fallback, nullptr},
               {"KEY", days(8), "KEY", nullptr}};
  for (const auto& c : cases) {
    InfoDaemon daemon;
    daemon.host.clientKey = c.given;
    if (c.markerAge) {
      creatUpsCkeySignFile();
      fs::last_write_time(FolderPath(ProductFolder::kData) / "vizudir/UCSFD.log",
                          fs::file_time_type::clock::now() - *c.markerAge);
    }
    EXPECT_EQ(choose_client_key(*daemon.add("mvseg://clip"), "clip").key, c.sent);
    EXPECT_EQ(isUpsCkeySignFileExist(), c.markerAge == days(6));
    EXPECT_THAT(daemon.host.reports.with(c.reported ? c.reported : ""), SizeIs(c.reported ? 1 : 0));
  }
}

TEST(PlayInfo, RefusalsAndHostileAnswersFailTheTaskWithOneErrorLine) {
  const std::string kRefused = "getplaylist return errorcode";
  const std::string kUnusable = "mv_getplaylist_on_data failed";
  const std::string kPaid = R"("show":{"pay":1})";
  const auto segment_with = [](const char* old, const char* value) {
    return answer(stream("flvhd", replaced(kSegment, old, value)));
  };
  const struct {
    std::string answer;
    int code;
    std::string description;
  } cases[] = {
      {R"({"e":{"code":-3001},"data":{"user":{"uid":5},)" + kPaid + "}}", 3003, kRefused},
      {R"({"e":{"code":"-3001"},"data":{)" + kPaid + "}}", 3100, kRefused},
      {R"({"e":{"code":-6001},"data":{}})", 1000, kRefused},
      {R"({"e":{"code":-2001},"data":{}})", 4000, kRefused},
      {R"({"data":{"user":{"uid":"5","vip":true},"trial":{"type":"cannot"}}})", 3102,
       "cannot trial"},
      {R"({"data":{"error":{"code":-4001,"note":"gone"}}})", -4001, "gone"},
      {R"({"data":{"error":{"code":65536}}})", 2001, kUnusable},
      {answer(stream("flvhd", kSegment, R"("transfer_mode":"rtmp",)")), 20005,
       "rtmp or drm not support"},
      {answer(stream("flvhd", kSegment, R"("drm_type":"x",)")), 20006, "rtmp or drm not support"},
      {answer(stream("unknown")), 2002, kUnusable},
      {answer(stream("flvhd", "")), 2002, kUnusable},
      {answer(stream("flvhd", kSegment + "," + kSegment)), 2002, kUnusable},
      {segment_with("one", "../victim"), 2002, kUnusable},
      {segment_with("\"one", "\""), 2002, kUnusable},
      {segment_with(":10", ":1e30"), 2002, kUnusable},
      {segment_with("2499", "0"), 2002, kUnusable},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.answer);
    InfoDaemon daemon;
    daemon.answer_with(c.answer);
    EXPECT_EQ(daemon.finish(daemon.add("mvseg://clip?tf=parts")), DL_DOWNLOAD_FAILED);
    ASSERT_TRUE(daemon.sources_are_gone());
    EXPECT_THAT(daemon.log.with(R"({"err")"),
                ElementsAre(EndsWith(R"("eclo":)" + std::to_string(c.code) + R"(,"desc":")" +
                                     c.description + "\"}]}\n")));
    EXPECT_THAT(daemon.log.with(R"("cache":"parts/..)"), IsEmpty());
  }
}

TEST(PlayInfo, ATaskWaitsForNetworkAndServiceHoweverLongTheyAreAway) {
  InfoDaemon daemon;
  daemon.settings().play_info_hosts({"http://127.0.0.1:1"});
  const task_ptr task = daemon.add("mvseg://clip");
  daemon.settled_ticks(task, 2 * retry_limit::kTicks);
  EXPECT_THAT(daemon.log.with(R"({"connect")"), ElementsAre(HasSubstr(R"("refused":1)")));
  daemon.settings().play_info_hosts({daemon.server.url("")});
  daemon.server.serve("/ups/get.json", HttpReply{.body = "<html>", .status = 503});
  daemon.settled_ticks(task, 2 * retry_limit::kTicks);
  EXPECT_THAT(daemon.log.with(R"({"connect")"), Contains(HasSubstr(R"("status":503)")));
  daemon.answer_with(answer(stream("flvhd")));
  EXPECT_TRUE(
      daemon.tick_until(task, [&] { return task->get_source()->state() == source::OPENED; }));
}

TEST(PlayInfo, HostsTakeTurnsUntilOneAnswersOrFourFailInARow) {
  InfoDaemon daemon;
  const std::string dead = "http://127.0.0.1:1";
  daemon.server.serve("/ups/get.json", HttpReply{.body = "{}", .cutAfter = 1});
  const task_ptr task = daemon.add("mvseg://clip");
  EXPECT_EQ(daemon.finish(task), DL_DOWNLOAD_FAILED);
  EXPECT_THAT(daemon.log.with(R"({"err")"), ElementsAre(HasSubstr(R"("eclo":2003)")));
  EXPECT_THAT(daemon.host.reports.with("error_type=0201"), SizeIs(4));

  daemon.settings().play_info_hosts({dead, daemon.server.url("/broken"), daemon.server.url("")});
  daemon.answer_with("<html>", "/broken/ups/get.json");
  daemon.serve_in_turn("/ups/get.json", {{}, {.body = answer(stream("flvhd"))}});
  EXPECT_THAT(daemon.open("mvseg://clip").files, SizeIs(1));
  EXPECT_THAT(daemon.host.reports.with("error_type=0202"), SizeIs(1));
}

TEST(PlayInfo, ATaskThatCanNeverAskFailsInPlaceOfWaiting) {
  InfoDaemon daemon;
  const support::ScopedVariable noService("MIRVO_SERVICE", std::nullopt);
  daemon.settings().reset();
  for (const char* url : {"mvseg://?st=mp4", "mvseg://clip?sn=", "mvseg://clip"}) {
    EXPECT_EQ(daemon.finish(daemon.add(url)), DL_DOWNLOAD_FAILED) << url;
  }
  ASSERT_TRUE(daemon.sources_are_gone());
  EXPECT_THAT(daemon.log.with(R"({"err")"), ElementsAre(HasSubstr("play_info")));
}

TEST(PlayInfo, ExactlyOneStreamIsChosen) {
  const struct {
    const char* desired;
    std::vector<const char*> types;  // the first speaks "en", the others "de"
    const char* chosen;
    const char* definition;
    std::string dvd = "";
  } cases[] = {
      {"hd3", {"flvhd", "mp4hd2", "mp4hd"}, "1", "hd2"},
      {"mp4", {"mp4hd3", "mp4hd", "flvhd"}, "1", "mp4"},
      {"hd2", {"mp4hd2", "mp5hd2"}, "1", "hd2"},
      {"", {"other", "3gphd", "3gphd"}, "1", "flv"},
      {"mp4",
       {"mp4hd", "mp4hd"},
       "0",
       "mp4",
       R"("dvd":{"audiolang":[{"vid":"clip","langcode":"en"}]},)"},
  };
  for (const auto& c : cases) {
    std::string streams;
    for (size_t i = 0; i < c.types.size(); ++i) {
      streams += (i ? "," : "") + stream(c.types[i], replaced(kSegment, "one", std::to_string(i)),
                                         i ? R"("audio_lang":"de",)" : R"("audio_lang":"en",)");
    }
    InfoDaemon daemon;
    daemon.answer_with(answer(streams, c.dvd));
    const mvpn_video_info_ext video = daemon.open("mvseg://clip?st="s + c.desired);
    EXPECT_THAT(video.files, ElementsAre(Field(&mvpn_video_info_ext::file::fileId, c.chosen)))
        << streams;
    EXPECT_EQ(video.destinationDefinition, c.definition);
  }
}

TEST(PlayInfo, AnotherLanguageIsAskedForOnceAndTheRecordFilled) {
  InfoDaemon daemon;
  const std::string streams = stream("flvhd", kSegment + R"(,{"fileid":"two","size":20,
      "total_milliseconds_video":0,"total_milliseconds_audio":4500})");
  const std::string dvd = R"("dvd":{"head":"3","audiolang":[{"lang":"de","vid":"other"}]},)";
  daemon.serve_in_turn("/ups/get.json",
                       {{.body = answer(streams, dvd)}, {.body = answer(streams)}});
  const task_ptr task = daemon.add("mvseg://clip?lang=de");
  daemon.tick(task);
  ASSERT_TRUE(support::waitUntil([&] { return !daemon.log.with("ID_DURATION").empty(); }));

  const mvpn_video_info_ext video = task->get_source()->get_seg_info();
  EXPECT_THAT(daemon.targets("/ups"),
              ElementsAre(HasSubstr("&vid=clip&"), HasSubstr("&vid=other&")));
  EXPECT_THAT(daemon.log.with("ID_PLAYLIST"), ElementsAre(HasSubstr("audiolang")));
  EXPECT_EQ(std::tie(video.title, video.head, video.tail, video.totalSize, video.firstFileId),
            std::tuple("other", 3, -1, 30u, "one"));
  ASSERT_THAT(video.files, SizeIs(2));
  const auto& last = video.files[1];
  EXPECT_EQ(std::tie(last.no, last.start, last.seconds, last.offset), std::tuple(1, 2.0, 5, 10));
}

TEST(PlayInfo, OnlyTheBeginningOfAnUnreadableAnswerIsLogged) {
  InfoDaemon daemon;
  daemon.answer_with("<html>" + std::string(1'000'000, 'x'));
  const task_ptr task = daemon.add("mvseg://clip");
  daemon.tick(task);
  ASSERT_TRUE(support::waitUntil([&] { return !daemon.log.with("ID_DURATION").empty(); }));
  const std::vector<std::string> lines = daemon.log.with("ID_PLAYLIST: <html>");
  ASSERT_THAT(lines, Not(IsEmpty()));
  EXPECT_LT(lines[0].size(), 2000);
}

std::string hidden(const std::string& text, int keySelector) {
  char key[9];
  std::string bytes(64, '\0');
  bytes.resize(des_encrypt(text.data(), static_cast<int>(text.size()), bytes.data(),
                           mvpn_key(16, keySelector, key)));
  return xo::utils::urlencode(xo::utils::base64encode(bytes, false), false);
}

std::string old_answer(const std::string& session, const std::string& number = "0") {
  const std::string alphabet = source_mx_resource_base::get_cg_str(-77);
  std::string scrambled;
  for (const char c : "05ABCDEF99GH"s) scrambled += std::to_string(alphabet.find(c)) + "*";
  return R"({"data":[{"rtmp":"1"},{"ip":"9","seed":-77,"seconds":"4.5","streamtypes":["flv","hd2"],
      "streamsizes":{"hd2":"5"},"segs":{"hd2":[{"no":")" +
         number + R"(","seconds":"4","size":"5","k":"kk"}]},"streamfileids":{"hd2":")" + scrambled +
         R"(99*7"},"ep":")" + hidden(session, 0) + R"("}]})";
}

const std::string kOldPath = "/player/playlist/videos/clip/zone/+08/version/5/source/video";

TEST(OldPlaylist, TheSegmentsAddressesArePutTogetherFromTheAnswer) {
  InfoDaemon daemon;
  daemon.answer_with(old_answer("sid_secret"), kOldPath);
  const std::string path = "/player/segment/sid/sid_00/st/m5v/fileid/05ABCDEF00GH";
  daemon.answer_with("FLV\1\5", path);
  ASSERT_EQ(daemon.finish(daemon.add("mvseg://clip?getp=0&st=hd3&sn=old&pwd=secret&mvtk=secret")),
            DL_SUCCEEDED);
  EXPECT_EQ(daemon.film("VideoCache/old.qvx"), "FLV\1\5");
  EXPECT_THAT(
      daemon.targets(kOldPath),
      ElementsAre(HasSubstr(
          "?n=3&password=secret&streamcoding=h264&Pf=1&Sc=1&ctype=11&ev=1&mvtk=secret&ran=")));
  EXPECT_THAT(daemon.targets(path),
              Each(path + "?K=kk&hd=2&ts=4&ypp=0&ctype=16&ev=1&token=secret&oip=9&ep=" +
                   hidden("sid_05ABCDEF00GH_secret", 1)));
  EXPECT_THAT(daemon.log.with("secret"), IsEmpty());
}

TEST(OldPlaylist, AnswersWithoutAVideoFailTheTask) {
  InfoDaemon daemon;
  const std::pair<std::string, int> cases[] = {
      {old_answer("no mark"), 2002},
      {old_answer("sid_token", "1"), 2002},
      {old_answer("sid_token", "2000000000"), 2002},
      {R"({"data":[]})", 2001},
      {R"({"data":[{"drm":"1"}]})", 20006},
      {R"({"data":[{"error_code":-6}]})", 4000},
      {R"({"user":{"id":"5"},"data":[{"trial":{"type":"cannot"}}]})", 3101},
  };
  for (const auto& [body, code] : cases) {
    daemon.answer_with(body, kOldPath);
    const task_ptr task = daemon.add("mvseg://clip?getp=0");
    EXPECT_EQ(daemon.finish(task), DL_DOWNLOAD_FAILED) << body;
    EXPECT_EQ(task->error_code(), code) << body;
  }
}

TEST(OldPlaylist, TheCodecsFillUpBlocksAndRefuseUnknownKeys) {
  char key[9] = "as it is";
  EXPECT_EQ(mvpn_key(12, 0, key), nullptr);
  EXPECT_STREQ(mvpn_key(13, 2, key), "as it is");
  char bytes[16];
  EXPECT_EQ(des_encrypt("0123456789", 0, bytes, key), -1);
  EXPECT_EQ(des_decrypt("0123456789", 10, bytes, key), 6);
  EXPECT_EQ(des_encrypt("0123456789", 10, bytes, key), 16);
  EXPECT_EQ(des_decrypt(bytes, 16, bytes, key), 0);
  EXPECT_STREQ(bytes, "0123456789");
}

}  // namespace
}  // namespace mxget
