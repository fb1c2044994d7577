/*
 * Tests a running service from its clients' side, over HTTP on this machine, and in places through
 * its film library and viewer store. The fixture fills a folder with small films. A test then
 * changes files, restarts the service or scripts an interface, and follows the addresses in one
 * answer to the next, comparing what arrives with the bytes on disk or with what ffprobe reads.
 * Files outlast a restart, so tests of what is kept name a cache folder or reuse the viewers'
 * list. A few tests near the end need no service and call the ffmpeg and poster functions
 * directly, two of them in a child process.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <future>

#include "common/osal/whole_file.h"
#include "service/test_client.h"
#include "tests/support/full_disk.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;

// Each test starts with one film that plays, one file that only bears a film's name, and one real
// film that lies outside the served folder and must stay out of reach.
class Service : public ServiceTest {
 protected:
  Service() {
    add("a film.mp4");
    copy_file(support::mediaFile(), mHome / "private.mp4");
    EXPECT_TRUE(WriteWholeFile(mFilms / "broken.mp4", "no film"));
  }

  // The name may contain subfolders, which are made first. A name that is taken makes copy_file
  // throw, so a test that replaces a film copies it itself with overwrite_existing.
  void add(const fs::path& name, const support::MediaOptions& options = {}) {
    create_directories((mFilms / name).parent_path());
    copy_file(support::mediaFile(options), mFilms / name);
  }

  // Takes the path from the library and reads the file itself, so that an answer over HTTP can be
  // compared with something that didn't pass through HTTP. The film must be there, and at() throws
  // for a number past its last segment.
  std::string segmentBytes(size_t number) {
    return *ReadWholeFile(mService->films().find("a film")->segments.at(number).file);
  }

  // Each call takes until the file "go" is there, and then fails. Ends the service.
  support::ScopedVariable holdFfmpeg() {
    create_directory(mHome / "bin");
    const fs::path slow = mHome / "bin/ffmpeg";
    // Every call appends one "x" to "made", so the size of that file is the number of calls. The
    // cd is needed because the service may start ffmpeg in another folder.
    EXPECT_TRUE(WriteWholeFile(slow, "#!/bin/sh\ncd '" + mHome.path().string() +
                                         "'\nprintf x >>made\n"
                                         "until [ -e go ]; do sleep 0.02; done\nexit 1\n"));
    permissions(slow, fs::perms::owner_all);
    // The environment must not change while threads of the service may read it. The caller has to
    // call restart() before it asks for anything.
    mService.reset();
    // "bin" comes first, so its script is found before the real ffmpeg, while ffprobe and the
    // shell's tools are still found behind it. The caller must keep the result for as long as the
    // script is to be used.
    return {"PATH", (mHome / "bin:").string() + getenv("PATH")};
  }

  // Returns bare values, one line for each stream or format, such as "h264\nflac\n". The quotes
  // keep the "&" and "?" of an address from the shell, and no_proxy makes ffprobe ask this machine
  // directly.
  static std::string probe(const std::string& entries, const Json::Value& address) {
    return support::runShell("no_proxy=127.0.0.1 ffprobe -v error -of csv=p=0 -show_entries " +
                             entries + " '" + address.asString() + "'");
  }
};

// Follows the way of a player: play information, the address of a segment, the redirect, the
// bytes. A film of about 3 s has to come as three segments of about 1000 ms.
TEST_F(Service, PlayInformationLeadsToEverySegment) {
  const Json::Value data = playInfo("ckey=1&vid=a%20film&ccode=1");
  EXPECT_EQ(data["video"]["title"], "a film");
  EXPECT_NEAR(data["video"]["seconds"].asDouble(), 3, 0.1);
  EXPECT_EQ(jsonText(data["video"]["stream_types"]), R"({"default":["mp4hd"]})");

  const Json::Value& segments = data["stream"][0]["segs"];
  ASSERT_EQ(segments.size(), 3u);
  EXPECT_NE(segments[0]["fileid"], segments[1]["fileid"]);
  for (unsigned i = 0; i < segments.size(); ++i) {
    EXPECT_TRUE(segments[i]["cdn_url"].asString().ends_with(".mp4?mvfile_id=" +
                                                            segments[i]["fileid"].asString()));
    // The redirect isn't followed by get(), so its status can be checked here and its target is
    // asked for separately.
    const Reply address = get(segments[i]["cdn_url"].asString());
    ASSERT_EQ(address.status, 302);
    const std::string bytes = get(address.header("Location")).body;
    // Compared outside EXPECT_EQ, which would print both segments in full when they differ.
    EXPECT_TRUE(bytes == segmentBytes(i));
    EXPECT_EQ(segments[i]["size"].asUInt64(), bytes.size());
    EXPECT_NEAR(segments[i]["total_milliseconds_video"].asInt(), 1000, 100);
  }
  EXPECT_NEAR(std::stod(probe("format=duration", data["stream"][0]["m3u8_url"])), 3, 0.2);
}

TEST_F(Service, TheSistersListLeadsToRangesOfASegment) {
  const Json::Value item = get("/v3/gw?method=item.info.get&itemCodes=a%20film").json();
  EXPECT_EQ(item["multiResult"]["results"][0]["title"], "a film");

  // Segments are numbered from 0, so the third entry says 2, and its bytes are compared with
  // segmentBytes(2) below.
  const Json::Value segment = get("/item/segments.json?iid=a%20film").json()["3"][2];
  EXPECT_EQ(segment["no"], 2);
  const std::string xml = get("/f?id=" + segment["k"].asString() + "&sid=91001&hd=3").body;
  ASSERT_TRUE(xml.starts_with("<f>") && xml.ends_with("</f>")) << xml;

  // The address stands between "<f>" and "</f>", 3 and 4 characters: of an answer of 47
  // characters, the 40 from index 3 are left. Both ends of a range count, so 100-199 is 100 bytes.
  const Reply part = get(xml.substr(3, xml.size() - 7) + "&9201", "Range: bytes=100-199\r\n");
  EXPECT_EQ(part.status, 206);
  EXPECT_EQ(part.header("Content-Range"), "bytes 100-199/" + segment["size"].asString());
  EXPECT_EQ(part.body, segmentBytes(2).substr(100, 100));
}

TEST_F(Service, ServesNothingButItsCatalogue) {
  // The two spellings of "../private" would lead to the film beside the served folder if a name
  // were used as a path. "broken" exists but holds no film.
  for (const std::string name : {"missing", "broken", "..%2Fprivate", "../private", ""}) {
    const Json::Value data = playInfo("vid=" + name);
    // Play information reports a failure inside its JSON, by a negative code, where the other
    // interfaces answer 404.
    EXPECT_LT(data["error"]["code"].asInt(), 0) << name;
    EXPECT_FALSE(data.isMember("stream")) << name;
    for (const std::string& path : {"/item/segments.json?iid=" + name, "/media/" + name + "/0.mp4",
                                    "/picture/" + name + "-wide.jpg", "/subtitle/" + name + ".srt",
                                    "/playlist/" + name + "/index.m3u8"}) {
      EXPECT_EQ(get(path).status, 404) << path;
    }
  }
  // The film has segments 0 to 2, so 3 is the first number past the end and -1 lies just before
  // the start. The first path names an existing file in full.
  for (const std::string& path :
       {"/playlist/a%20film/" + (mHome / "private.mp4").string(), std::string("/nowhere"),
        std::string("/playlist/a%20film/9.ts"), std::string("/media/a%20film/3.mp4"),
        std::string("/segment/a%20film/-1.mp4"), std::string("/router/rest.json")}) {
    EXPECT_EQ(get(path).status, 404) << path;
  }
}

TEST_F(Service, RefusesForeignHostsAndWrongSignatures) {
  // The port plays no part here: hostOf() cuts the header at its last colon, and "localhost" is
  // left.
  EXPECT_EQ(get("/", "Host: localhost:80\r\n").status, 200);
  // These only begin with a permitted name. The whole host is compared, so a beginning that fits
  // must not be enough.
  for (const std::string host : {"films.example", "127.0.0.1.example:80", "localhost.example"}) {
    EXPECT_EQ(get("/", "Host: " + host + "\r\n").status, 403) << host;
  }
  // Three interfaces that check a signature, each in its own form. These requests have a permitted
  // host, so the 403 comes from the signature.
  for (const std::string& path :
       {"/router/rest.json?opensysparams=" +
            encoded(R"({"action":"mirvo.video.info.nuv","sign":"0"})"),
        std::string("/playlog/open/get.json?nlid=1&sign=0"),
        "/gw/mopen.mirvo.danmu.list/1.0/?data=" + encoded(R"({"msg":"e30=","sign":"0"})")}) {
    EXPECT_EQ(get(path).status, 403) << path;
  }
}

// The expected 302 is the redirect after a sign-in, and 403 the refusal by isForeignPages().
// Another port of the same host is also another origin, and "Origin: null" isn't an empty header,
// so it is refused like any foreign one.
TEST_F(Service, RefusesWhatAnotherSitesPageAsksFor) {
  const std::string own = mService->baseAddress();
  const struct {
    std::string headers;
    int status;
  } cases[] = {{"Sec-Fetch-Site: none\r\n", 302},
               {"Sec-Fetch-Site: same-origin\r\nOrigin: " + own + "\r\n", 302},
               {"Origin: " + own + "\r\n", 302},
               {"Sec-Fetch-Site: cross-site\r\n", 403},
               {"Sec-Fetch-Site: same-site\r\nOrigin: http://127.0.0.1:1\r\n", 403},
               {"Origin: http://films.example\r\n", 403},
               {"Origin: null\r\n", 403}};
  for (const auto& c : cases) {
    const std::string headers = "Host: " + own.substr(7) + "\r\n" + c.headers;
    EXPECT_EQ(get("/passport/sign_in?name=Ann", headers).status, c.status) << c.headers;
  }
}

TEST_F(Service, APageNamesTheServiceAsItsBrowserDoes) {
  const std::string page = get("/discover", "Host: localhost:1\r\n").body;
  EXPECT_THAT(page, HasSubstr("http://localhost:"));
  EXPECT_THAT(page, testing::Not(HasSubstr("127.0.0.1")));
}

TEST_F(Service, AnswersItsOwnUserOnly) {
  if (geteuid() != 0) GTEST_SKIP() << "Only root can be another user too.";
  const std::string base = mService->baseAddress();
  // curl prints 000 when it gets no HTTP answer at all. It then also exits with an error, which
  // "|| true" hides from runShell().
  const auto statusFor = [&](const std::string& user) {
    return support::runShell("setpriv --reuid=" + user + " --clear-groups curl --noproxy '*' -s " +
                             "-o /dev/null -w '%{http_code}' " + base + "/ || true");
  };
  EXPECT_EQ(statusFor("65534"), "000");
  // A closed connection reads as root's.
  support::runShell(
      "setpriv --reuid=65534 --clear-groups bash -c 'trap \"\" PIPE; for i in {1..50}; do "
      "printf \"GET /pclog HTTP/1.1\\r\\n\\r\\n\" >/dev/tcp/127.0.0.1/" +
      base.substr(base.rfind(':') + 1) + "; done; true'");
  EXPECT_EQ(statusFor("0"), "200");
  // Only root's last request has been noted. The other user's curl and the fifty requests written
  // by bash were turned away before respond() could see them.
  EXPECT_EQ(mService->requests().size(), 1u);
}

// Opening a named pipe for reading blocks until somebody opens it for writing, which nobody does
// here. A service that simply opened whatever bears a fitting name would hang.
TEST_F(Service, WaitsForNoNamedPipe) {
  ASSERT_TRUE(WriteWholeFile(mHome / "words", "words"));
  // A link to an ordinary file is accepted, so this is the one subtitle that is listed. The pipe
  // beside it is left out.
  create_symlink(mHome / "words", mFilms / "a film.en.srt");
  ASSERT_EQ(mkfifo((mFilms / "a film.srt").c_str(), 0600), 0);
  ASSERT_EQ(mkfifo((mFilms / "pipe.mp4").c_str(), 0600), 0);
  const Json::Value subtitles = playInfo("vid=a%20film")["subtitle"];
  ASSERT_EQ(subtitles.size(), 1u);
  const std::string address = subtitles[0]["url"].asString();
  EXPECT_EQ(get(address).body, "words");
  EXPECT_FALSE(playInfo("vid=pipe").isMember("stream"));

  // The service hasn't looked into that folder again.
  remove(mHome / "words");
  // The link now leads to a pipe, though the service still knows it as a subtitle. What kind of
  // file it is must therefore be checked when it is read, not just when the folder is listed.
  ASSERT_EQ(mkfifo((mHome / "words").c_str(), 0600), 0);
  EXPECT_EQ(get(address).status, 404);
}

TEST_F(Service, AFilmThatHasChangedIsCutAgainUnderAnotherId) {
  const auto before = mService->films().find("a film");
  EXPECT_EQ(mService->films().find("a film")->id, before->id);

  // The same name now holds a film of 2 s, which gives two segments in place of three. With the
  // old id, a client could mix segments of both films.
  copy_file(support::mediaFile({.seconds = 2}), mFilms / "a film.mp4",
            fs::copy_options::overwrite_existing);
  const auto after = mService->films().find("a film");
  EXPECT_EQ(after->segments.size(), 2u);
  EXPECT_NE(after->id, before->id);
}

// Natural order is 1, 2, 10, where a comparison by letters would put 10 before 2. The parts also
// differ in container and in the case of their names, and the show is asked for in yet another
// case.
TEST_F(Service, ASubfolderIsAShowInNaturalOrderWithIdsThatLast) {
  add("My show/part 10.mp4");
  add("My show/Part 2.mkv", {.audio = "flac", .container = "mkv"});
  add("My show/part 1.mp4");
  ASSERT_TRUE(WriteWholeFile(mFilms / "My show/Part 2.en.srt", "words"));
  const std::string show = idOf("my SHOW");
  EXPECT_THAT(show, testing::MatchesRegex("[A-Za-z0-9]+"));

  // The id was given by the service before this, and the new one must understand it.
  restart();
  const Json::Value data = playInfo("showid=" + show + "&sequence=2");
  EXPECT_EQ(data["video"]["title"], "My show 第2集");
  EXPECT_EQ(data["show"]["episode_total"], 3);
  // The title takes its number from the file's name: the third of three parts is called 10, not 3.
  EXPECT_EQ(playInfo("vid=" + data["videos"]["next"]["encodevid"].asString())["video"]["title"],
            "My show 第10集");
  EXPECT_EQ(get(data["subtitle"][0]["url"].asString()).body, "words");
  EXPECT_EQ(probe("stream=codec_name", data["stream"][0]["segs"][0]["cdn_url"]), "h264\nflac\n");
  EXPECT_EQ(probe("stream=width,height", data["video"]["logo"]), "640,360\n");
}

TEST_F(Service, AFilmKeepsItsIdWhenItIsRenamedOrMoved) {
  // The cache folder stays the same from one start to the next, so what is written there is still
  // known after a restart.
  const auto start = [&] { restart({.segmentSeconds = 1, .cache = mHome / "kept"}); };
  start();
  // Two films with equal bytes need two ids, so the content alone can't decide which one a renamed
  // file had.
  add("copy.mp4");  // has the same content
  const std::string id = idOf("a film"), copy = idOf("copy");
  EXPECT_NE(id, copy);
  create_directory(mFilms / "Shelf");
  rename(mFilms / "a film.mp4", mFilms / "Shelf/another name.mp4");
  EXPECT_EQ(idOf("another name"), id);
  EXPECT_EQ(idOf("copy"), copy);
  start();
  rename(mFilms / "copy.mp4", mFilms / "a third name.mp4");
  EXPECT_EQ(idOf("another name"), id);
  EXPECT_EQ(idOf("a third name"), copy);
}

TEST_F(Service, AFilmPlaysWhoseFolderWasRenamedAMomentAgo) {
  add("Shelf/Trip/mountains.mp4");
  // A change of the outermost folder makes the service look again at once.
  last_write_time(mFilms, fs::file_time_type::clock::now() - 1h);
  const std::string id = idOf("mountains");
  // This changes the time of "Shelf" but not of the outermost folder, which was set back by an
  // hour. The path that the service knows is out of date, and the film must be found all the same.
  rename(mFilms / "Shelf/Trip", mFilms / "Shelf/Journey");
  EXPECT_TRUE(playInfo("vid=" + id).isMember("stream"));
}

TEST_F(Service, FilmsAreBackWithTheirDrive) {
  const std::string id = idOf("a film");
  rename(mFilms, mHome / "drive");
  // An empty folder looks as if every film had been deleted. The ids must not be forgotten for
  // that, since the one from before has to work again below.
  create_directory(mFilms);  // where it is mounted
  EXPECT_FALSE(playInfo("vid=" + id).isMember("stream"));
  remove(mFilms);
  rename(mHome / "drive", mFilms);
  EXPECT_TRUE(playInfo("vid=" + id).isMember("stream"));
}

TEST_F(Service, ADownloadThatGrowsWhileItPlaysKeepsItsAddress) {
  const std::string id = idOf("a film");
  const std::string address = playInfo("vid=" + id)["stream"][0]["segs"][0]["cdn_url"].asString();
  // The file grows at its end and keeps its beginning, as a download does. Unlike a film that is
  // replaced, it must keep its id, or the address already given to a player would lead nowhere.
  std::ofstream(mFilms / "a film.mp4", std::ios::app) << std::string(10'000, '\0');
  create_directory(mFilms / "news");  // makes the service look again at once
  EXPECT_EQ(idOf("a film"), id);
  EXPECT_LT(get(address).status, 400);
}

TEST_F(Service, AFilmThatIsLargeOrCannotBeCutIsServedAsItLies) {
  constexpr uint64_t kLarge = uint64_t{5} << 30;
  const struct {
    std::string id;
    support::MediaOptions film;
    bool isLarge;
  } cases[] = {{"largeMp4", {}, true},
               {"largeMkv", {.container = "mkv"}, true},
               {"looseStamps", {.container = "avi"}, false},
               {"notForMp4", {.audio = "pcm_s16le", .container = "mov"}, false}};
  // In each case the film has to come as one segment of about 3 s that leads to the original file.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.id);
    const fs::path file = mFilms / (c.id + "." + c.film.container);
    add(file.filename(), c.film);
    // Makes the file 5 GiB long by adding zeros at its end. Where the file system supports sparse
    // files, they take no room on the disk.
    if (c.isLarge) resize_file(file, kLarge);
    restart({.cache = mHome / "kept"});

    const Json::Value stream = playInfo("vid=" + c.id)["stream"][0];
    const Json::Value& segments = stream["segs"];
    ASSERT_EQ(segments.size(), 1u);
    EXPECT_NEAR(segments[0]["total_milliseconds_video"].asInt(), 3000, 300);
    // A range of the last 10 bytes is enough: Content-Range ends with the full size, which shows
    // that the original is served without fetching 5 GiB.
    const std::string address = get(segments[0]["cdn_url"].asString()).header("Location");
    EXPECT_THAT(get(address, "Range: bytes=-10\r\n").header("Content-Range"),
                testing::EndsWith("/" + std::to_string(file_size(file))));
    EXPECT_FALSE(exists(mHome / "kept/cuts"));
  }
}

TEST_F(Service, AFilmPlaysUncutOnAFullDisk) {
  const auto segments = [&] { return playInfo("vid=a%20film")["stream"][0]["segs"]; };
  // The same question is asked first while the disk is full and then with room again. The first
  // answer must not stick: the second has the film cut into three.
  const Json::Value uncut = support::onFullDisk(4096, segments);
  const Json::Value cut = segments();
  ASSERT_EQ(uncut.size(), 1u);
  ASSERT_EQ(cut.size(), 3u);
  // The uncut film and the first cut segment hold different bytes, so they may not share an id.
  EXPECT_NE(uncut[0]["fileid"], cut[0]["fileid"]);
  // Its address still leads to the same bytes.
  EXPECT_TRUE(get(get(uncut[0]["cdn_url"].asString()).header("Location")).body ==
              ReadWholeFile(mFilms / "a film.mp4"));
}

TEST_F(Service, AFilmIsCastWithAllItsTracksAndFiles) {
  add("sound.mkv", {.audio = "flac", .container = "mkv"});
  const support::MediaOptions dvd{.video = "mpeg2video", .audio = "ac3", .container = "vob"};
  // The two parts have the same content and together are one film, which is named after the folder
  // above VIDEO_TS.
  for (const char* part : {"1", "2"})
    add(std::string("Disc/VIDEO_TS/VTS_01_") + part + ".VOB", dvd);
  restart();
  const auto castAddress = [&](const std::string& name) {
    return playInfo("vid=" + idOf(name))["stream"][0]["m3u8_url"].asString();
  };
  EXPECT_EQ(probe("stream=codec_name", castAddress("sound")), "h264\nflac\n");
  const std::string half = *ReadWholeFile(support::mediaFile(dvd));
  EXPECT_TRUE(get(castAddress("Disc")).body == half + half);
  // A range across the joint. If each part had 1000 bytes, this would ask for 998-1001: the last
  // two of the first part and the first two of the second.
  const std::string joint = "Range: bytes=" + std::to_string(half.size() - 2) + "-" +
                            std::to_string(half.size() + 1) + "\r\n";
  EXPECT_EQ(get(castAddress("Disc"), joint).body, half.substr(half.size() - 2) + half.substr(0, 2));
}

TEST_F(Service, AFilmKeepsTheTracksInsideItThatAViewerMayChoose) {
  ASSERT_TRUE(WriteWholeFile(mHome / "words.srt", "1\n00:00:00,000 --> 00:00:02,000\nwords\n"));
  const struct {
    // "-map 0" takes picture and sound of the film, "-map 0:a" its sound once more, and "-map 1"
    // the subtitles. The kinds are what ffprobe must find in the one segment, in that order.
    std::string id, tracks, kinds;
  } cases[] = {{"sounds", "-map 0 -map 0:a", "video\naudio\naudio\n"},
               {"subtitles", "-map 0 -map 1", "video\naudio\nsubtitle\n"}};
  for (const auto& c : cases) {
    support::runShell("ffmpeg -v error -i private.mp4 -i words.srt " + c.tracks +
                          " -c:v copy -c:a copy films/" + c.id + ".mkv",
                      mHome / "");
    const Json::Value segments = playInfo("vid=" + c.id)["stream"][0]["segs"];
    ASSERT_EQ(segments.size(), 1u);
    EXPECT_EQ(probe("stream=codec_type", segments[0]["cdn_url"]), c.kinds);
  }
}

TEST_F(Service, AFilmThatWasStillOnItsWayGetsANewPicture) {
  const auto picture = [&] { return playInfo("vid=a%20film")["video"]["logo"].asString(); };
  const std::string first = picture();
  EXPECT_EQ(get(first).status, 200);
  // Only the time of the file changes, not its bytes. That must be enough for a new address, as a
  // client that keeps pictures by address would go on showing the old one.
  last_write_time(mFilms / "a film.mp4", fs::file_time_type::clock::now() - 1h);
  add("other.mp4");  // so that the service looks again at once
  EXPECT_NE(picture(), first);
  EXPECT_EQ(get(picture()).status, 200);
}

TEST_F(Service, PostersThatAreScrolledPastHoldNothingUp) {
  constexpr int kFilms = 30;
  for (int film = 0; film < kFilms; ++film) add("film " + std::to_string(film) + ".mp4");
  // The number of ffmpeg calls so far. Before the first there is no such file, which counts as 0.
  const auto made = [&] { return ReadWholeFile(mHome / "made").value_or("").size(); };
  const support::ScopedVariable path = holdFfmpeg();
  restart();

  constexpr size_t kRequests = 130;  // The service closes the oldest of so many itself.
  std::vector<boost::asio::ip::tcp::iostream> leaving(kRequests);
  const std::string base = mService->baseAddress();
  for (size_t i = 0; i < kRequests; ++i) {
    // 130 requests for 30 films: the first ten films are asked for five times, the others four
    // times.
    const std::string id = idOf("film " + std::to_string(i % kFilms));
    leaving[i].connect("127.0.0.1", base.substr(base.rfind(':') + 1));
    leaving[i] << "GET /picture/" << id << "-wide.jpg HTTP/1.1\r\n\r\n" << std::flush;
    // A request is noted on its arrival, before it waits for a painter's turn, so this doesn't
    // wait for any poster. It makes sure that each one has arrived before the next is sent.
    ASSERT_TRUE(support::waitUntil([&] { return mService->requests("/picture/").size() > i; }));
  }
  ASSERT_TRUE(support::waitUntil([&] { return made() > 0; }));
  // At most 6 requests make pictures at once, and those that wait for a turn hold no thread, so
  // one of the 16 threads must be free for this. It runs apart so that the wait for it can have a
  // limit.
  const auto other = std::async(std::launch::async, [&] { return get("/pclog", "", "x"); });
  EXPECT_EQ(other.wait_for(support::kGenerousLimit), std::future_status::ready);

  // Closes all connections. Requests still waiting for a turn find out by hasLeft() and give up
  // without calling ffmpeg.
  leaving.clear();
  ASSERT_TRUE(WriteWholeFile(mHome / "go", ""));
  // The script now ends at once, but with an error, so there is no picture to send. The answer
  // shows that a turn has become free.
  EXPECT_EQ(get("/picture/a%20film-wide.jpg").status, 404);
  // Fewer calls than films: those that nobody waited for any longer were never started.
  EXPECT_LT(made(), kFilms);
}

TEST_F(Service, AClientHearsThatItsFilmIsStillBeingMade) {
  add("film.mp4");
  const support::ScopedVariable path = holdFfmpeg();
  restart();
  const std::string id = idOf("film");
  const std::string base = mService->baseAddress();
  // A bare connection, since the test has to see the interim answer itself. "Connection: close"
  // ends the stream after the real answer, so that it can be read to its end.
  boost::asio::ip::tcp::iostream client("127.0.0.1", base.substr(base.rfind(':') + 1));
  client << "GET /ups/get.json?vid=" << id << " HTTP/1.1\r\nConnection: close\r\n\r\n"
         << std::flush;
  std::string line;
  // Takes about 5 s, the time after which tellOfWork() first sends its line.
  std::getline(client, line);
  EXPECT_THAT(line, testing::StartsWith("HTTP/1.1 102"));
  ASSERT_TRUE(WriteWholeFile(mHome / "go", ""));
  const std::string rest(std::istreambuf_iterator<char>(client), {});
  // The real answer must start on a new line after the blank line that ends the interim one. It is
  // a 200 even though the script has failed, as a film that can't be cut is still offered.
  EXPECT_THAT(rest, HasSubstr("\r\nHTTP/1.1 200 OK\r\n"));
}

TEST(Ffmpeg, KeepsNoProgramFromEnding) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The input would last 30 s in real time. The callback returns false, so the end has to come
  // from stopFfmpeg(), and runFfmpeg() must then return false, which is exit code 0.
  const auto end = [] {
    const auto stopOnceItRuns = [] {
      stopFfmpeg();
      return false;
    };
    std::_Exit(runFfmpeg("/",
                         {"-re", "-f", "lavfi", "-i", "nullsrc", "-t", "30", "-f", "null", "-"},
                         stopOnceItRuns));
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(Ffmpeg, MakesAPosterWithoutDisturbingAFilm) {
  const support::TempFolder folder;
  const fs::path program = folder / "ffmpeg";
  ASSERT_TRUE(
      WriteWholeFile(program,
                     "#!/bin/sh\nuntil chrt -p $$ | grep -q SCHED_IDLE; do sleep 0.02; done\n"
                     "touch poster.jpg\n"));
  permissions(program, fs::perms::owner_all);
  const support::ScopedVariable path("PATH", folder.path().string() + ":" + getenv("PATH"));
  const auto start = std::chrono::steady_clock::now();
  const auto isLate = [&] {
    return std::chrono::steady_clock::now() - start > support::kGenerousLimit;
  };
  EXPECT_TRUE(makeFramePoster("film.mp4", 0, kWide, folder.path(), isLate));
}

TEST(SamplePoster, IsTheSameHoweverManyAreMadeAtOnce) {
  // Each call works in a folder of its own and reads the poster before that folder goes. A failure
  // gives nullopt.
  const auto make = [] {
    const support::TempFolder folder;
    return makeSamplePoster(0, 1, "山间", kWide, folder.path())
               ? ReadWholeFile(folder / kPosterFile)
               : std::nullopt;
  };
  std::vector<std::future<std::optional<std::string>>> posters(16);
  for (auto& poster : posters) poster = std::async(std::launch::async, make);
  const auto alone = make();
  // Without this, sixteen failures would equal a seventeenth.
  ASSERT_TRUE(alone);
  for (auto& poster : posters) EXPECT_TRUE(poster.get() == alone);
}

// The child uses up its 64 descriptors before it calls runFfmpeg(), which must still notice that
// the program has ended and succeed. Success is negated to give exit code 0.
TEST(Ffmpeg, IsWaitedForWhenNoFurtherFileCanBeOpened) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    // If the wait never ends, the signal kills the child after 20 s, and the test fails instead of
    // hanging.
    alarm(20);
    const rlimit few{64, 64};
    setrlimit(RLIMIT_NOFILE, &few);
    while (dup(STDERR_FILENO) >= 0) {
    }
    std::_Exit(!runFfmpeg("/", {"-f", "lavfi", "-i", "nullsrc", "-t", "1", "-f", "null", "-"}));
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

// ffmpeg goes by content rather than by name and would follow this list to a file outside the
// folder. That file is a real film, so a refusal can't be due to a missing target.
TEST_F(Service, APlaylistUnderAFilmsNameLeadsNowhere) {
  const std::string outside = support::mediaFile({.container = "ts"});
  ASSERT_TRUE(WriteWholeFile(mFilms / "list.mp4", "#EXTM3U\n#EXT-X-TARGETDURATION:3\n#EXTINF:3,\n" +
                                                      outside + "\n#EXT-X-ENDLIST\n"));
  EXPECT_FALSE(playInfo("vid=list").isMember("stream"));
  EXPECT_EQ(get("/picture/list-wide.jpg").status, 404);
}

// "a film.2.srt" also starts with "a film." and is built like "a film.en.srt", so its middle part
// must not pass for a language.
TEST_F(Service, AFilmDoesNotTakeItsSequelsSubtitle) {
  add("a film.2.mp4");
  ASSERT_TRUE(WriteWholeFile(mFilms / "a film.2.srt", "words"));
  EXPECT_FALSE(playInfo("vid=a%20film").isMember("subtitle"));
  EXPECT_TRUE(playInfo("vid=a%20film.2").isMember("subtitle"));
}

TEST_F(Service, TheOldestCutGivesWayToTheLimitAndComesBackWhenAskedFor) {
  add("other.mp4");
  // Room for one and a half films: if a film had 100 bytes, the limit would be 150, enough for one
  // cut but not for two.
  restart({.cache = mHome / "kept", .cacheLimitBytes = file_size(mFilms / "other.mp4") * 3 / 2});
  const fs::path first = mService->films().find("a film")->segments[0].file;
  EXPECT_EQ(get("/media/other/0.mp4").status, 200);
  EXPECT_FALSE(exists(first));
  EXPECT_EQ(get("/media/a%20film/0.mp4").status, 200);
}

TEST_F(Service, ACutThatAPowerFailureHasDamagedIsMadeAgain) {
  const ServiceOptions options{.segmentSeconds = 1, .cache = mHome / "kept"};
  restart(options);
  const std::string whole = segmentBytes(0);
  // Empty, half as long, and of full length but all zeros. The size alone can't reveal the last
  // one.
  for (const std::string& damaged :
       {std::string(), whole.substr(0, whole.size() / 2), std::string(whole.size(), '\0')}) {
    const fs::path file = mService->films().find("a film")->segments[0].file;
    ASSERT_TRUE(WriteWholeFile(file, damaged));
    restart(options);
    EXPECT_TRUE(segmentBytes(0) == whole) << damaged.size();
  }
}

TEST_F(Service, AFolderThatItCannotHaveKeepsItFromNothing) {
  // A folder can't be made below an ordinary file, so the service falls back to a temporary one
  // and makes the sample's poster there.
  restart({.cache = mHome / "private.mp4" / "cache"});
  EXPECT_EQ(get("/picture/sampleFilm1-wide.jpg").status, 200);
}

TEST_F(Service, ADamagedListOfViewersLosesOnlyWhatIsDamaged) {
  const fs::path list = mHome / "viewers/viewers.json";
  const Account ann = mService->viewers().signIn("Ann"), bob = mService->viewers().signIn("Bob");
  for (const std::string& viewer : {ann.id, bob.id}) {
    for (const char* film : {"first", "second"})
      mService->viewers().addPlay(viewer, {film, "", "", 0, 0, 0, ""});
  }
  const std::string whole = *ReadWholeFile(list);
  const struct {
    size_t from;
    std::string bytes;  // in place of others
    bool hasBob;
    size_t playsOfBob;
  } cases[] = {{whole.find("\"Bob\""), std::string(6, '\0'), false, 2},
               {whole.size() - 20, std::string(20, '\0'), true, 1},
               {whole.rfind("\"time\":0"), R"("time":[],")", true, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.from);
    // Bytes are overwritten, not inserted, so the length stays the same. Each case starts from the
    // whole list, not from what the last one left.
    const std::string damaged = std::string(whole).replace(c.from, c.bytes.size(), c.bytes);
    ASSERT_TRUE(WriteWholeFile(list, damaged));
    restart();
    restart();  // It has been written too.
    const ViewerStore& viewers = mService->viewers();
    EXPECT_TRUE(viewers.accountOf(ann.stoken()));
    EXPECT_EQ(viewers.accountOf(bob.stoken()).has_value(), c.hasBob);
    EXPECT_EQ(viewers.plays(ann.id).size(), 2u);
    EXPECT_EQ(viewers.plays(bob.id).size(), c.playsOfBob);
    // Bob's plays can outlast his account, as in the first case. A new viewer must not be given
    // his id and so inherit them.
    EXPECT_TRUE(viewers.plays(mService->viewers().signIn("Eve").id).empty());

    // The damaged list must survive byte for byte in the same folder, under whatever name.
    bool isKept = false;
    for (const auto& each : fs::directory_iterator(list.parent_path()))
      isKept |= ReadWholeFile(each.path()) == damaged;
    EXPECT_TRUE(isKept);
  }
}

TEST_F(Service, AListOfViewersKeepsWhatALaterVersionHasAdded) {
  const fs::path list = mHome / "viewers/viewers.json";
  ASSERT_TRUE(WriteWholeFile(list, R"({"accounts":{},"subscriptions":["Dark"],"version":2})"));
  restart();
  // A sign-in makes the store write its list, and with it what it doesn't know itself.
  mService->viewers().signIn("Ann");
  EXPECT_THAT(*ReadWholeFile(list), HasSubstr(R"("subscriptions":["Dark"],"version":2)"));
}

TEST_F(Service, AListOfViewersThatTellsNothingIsSetAsideOnce) {
  const fs::path list = mHome / "viewers/viewers.json";
  ASSERT_TRUE(WriteWholeFile(list, "nothing"));
  restart();
  restart();
  std::vector<std::optional<std::string>> kept;
  for (const auto& each : fs::directory_iterator(list.parent_path()))
    kept.push_back(ReadWholeFile(each.path()));
  // Exactly one file: the second restart has set nothing aside again.
  EXPECT_THAT(kept, testing::ElementsAre("nothing"));
}

TEST_F(Service, NamesCanHarmNeitherPagesNorAnswers) {
  // Markup, quotes and a byte that is never valid in UTF-8. The film must still be found and lead
  // to its id, but its name may appear only in a form that a page can show.
  add("<img src=x onerror='y'> \xFF.mp4");
  const std::string page = get("/search/q_%3Cimg+src").body;
  EXPECT_THAT(page, HasSubstr("x|play|x|videoid|x|" + idOf("onerror")));
  EXPECT_THAT(page, testing::Not(HasSubstr("<img src=x")));
  EXPECT_THAT(get("/?callback=http://a/%22%3E%3Cscript%3E").body,
              testing::Not(HasSubstr("<script")));
  // A line break taken over from the callback would end the header and start one called "X".
  EXPECT_THAT(get("/cross.htm?callback=http://a/%0D%0AX:1").head, testing::Not(HasSubstr("X:1")));
  EXPECT_THAT(get("/columnbus?channel=精选").body,
              testing::AllOf(HasSubstr("onerror"), testing::Not(HasSubstr("\xFF"))));
}

TEST_F(Service, SamplesHaveQualitiesLanguagesAndFileIdsOfTheirOwn) {
  restart({});
  const Json::Value data = playInfo(std::string("vid=") + samples::kFilm);
  const Json::Value english = playInfo("vid=" + data["dvd"]["audiolang"][1]["vid"].asString());
  EXPECT_EQ(jsonText(data["video"]["stream_types"]["en"]), R"(["flvhd","mp4hd","mp4hd2"])");
  EXPECT_EQ(english["stream"][0]["audio_lang"], "en");
  EXPECT_NE(english["stream"][0]["size"], data["stream"][0]["size"]);
  EXPECT_THAT(get(data["subtitle"][0]["url"].asString()).body, HasSubstr(" --> "));
  for (const Json::Value& stream : data["stream"]) {
    // ffprobe prints an empty line for the sound, which has no height, hence the second line end.
    EXPECT_EQ(probe("stream=height", stream["segs"][3]["cdn_url"]),
              stream["height"].asString() + "\n\n");
  }
  const Json::Value episode = playInfo(std::string("showid=") + samples::kLongShow);
  EXPECT_EQ(episode["videos"]["list"].size(), 130u);
  EXPECT_NE(episode["stream"][0]["segs"][0]["fileid"], data["stream"][0]["segs"][0]["fileid"]);
}

TEST_F(Service, APasswordAndAMembershipOpenTheirFilms) {
  restart({});
  const std::string locked = std::string("vid=") + samples::kLockedFilm;
  // Two codes tell a missing password from a wrong one. The password travels as the text of its
  // MD5.
  EXPECT_EQ(playInfo(locked)["error"]["code"], -2002);
  EXPECT_EQ(playInfo(locked + "&password=" + md5Text("4321"))["error"]["code"], -2003);
  EXPECT_TRUE(playInfo(locked + "&password=81aaec388138a8a2b5d0e79943c660c6").isMember("stream"));

  const std::string paid = std::string("vid=") + samples::kPaidFilm;
  EXPECT_EQ(playInfo(paid)["trial"]["time"], samples::kTrialSeconds);
  for (const bool isMember : {false, true}) {
    const std::string token = mService->viewers().signIn("Ann", isMember).stoken();
    // Two truths that must differ: a member gets no trial, and a viewer who is signed in without
    // membership does.
    EXPECT_NE(playInfo(paid, "Cookie: a=b; P_sck=" + token + "\r\n").isMember("trial"), isMember);
  }
}

TEST_F(Service, ATestCanFailReplaceAndDelayOneInterface) {
  // The count falls to zero with the first request, which removes the script, so the second gets
  // the true answer.
  mService->script("/check", {.status = 503, .times = 1});
  EXPECT_EQ(get("/check?action=init").status, 503);
  EXPECT_EQ(get("/check?action=heartbeat").json()["e"]["code"], 200);

  // Without a status the body is sent with 200, and without a number of times the script stays
  // until restore().
  mService->script("mirvo.show.info.nuv", {.body = R"({"other":1})"});
  EXPECT_EQ(openApi("show.info.nuv", {})["other"], 1);
  EXPECT_TRUE(openApi("video.info.nuv", {}).isMember("results"));
  mService->restore("mirvo.show.info.nuv");
  EXPECT_TRUE(openApi("show.info.nuv", {}).isMember("results"));
  EXPECT_EQ(mService->requests("mirvo.show.info.nuv").size(), 2u);

  // The delay waits on a timer and holds no thread, so another request is answered meanwhile.
  // Ending the service must not wait for the ten minutes either: the held client gets no answer,
  // which reads as status 0.
  mService->script("/media/", {.delay = 10min});
  auto held = std::async(std::launch::async, [&] { return get("/media/a%20film/0.mp4"); });
  ASSERT_TRUE(support::waitUntil([&] { return !mService->requests("/media/").empty(); }));
  EXPECT_EQ(get("/pclog", "", "x").status, 200);
  mService.reset();
  EXPECT_EQ(held.get().status, 0);
}

}  // namespace
}  // namespace service
