// Whole files over HTTP, as a player reads them.

#include <gmock/gmock.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <random>
#include <thread>

#include "media/libnetcache/api/test_fixture.h"
#include "media/libnetcache/manager/test_doubles.h"
#include "media/libnetcache/tools/mvplog.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_url.h"
#include "tests/support/nginx.h"
#include "tests/support/wait_until.h"

namespace {
using namespace std::chrono_literals;
using support::HttpReply;
using support::HttpRequest;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Reads films over HTTP through the cache and compares the bytes, the final error, the requests
// made and what a listener heard with what a test expects. In the common path a test hands replies
// to serve or serveInTurn, opens the url they return with a Reader, and reads in order or at
// chosen offsets. The server's record of requests then shows whether bytes came over the network,
// and restart() between two readers leaves the second with what lies on disk. Readers are mostly
// held in an inner scope or are temporaries, so that they are gone before the restart or before
// the next one opens the same url.
constexpr int32_t kMiB = 1 << 20;
// Both the urls made by SliceUri and the calls by player id use this number; they have to agree
// for a call to reach the reader that the test has opened.
constexpr int32_t kPlayer = 7;

class WholeFile : public CacheOverHttp {
 protected:
  // Without those for a first byte, which ask whether the film is still the one on disk.
  size_t filmRequests() const {
    // The exact range "bytes=0-0" is left out of the count. A test can therefore take the count
    // after a restart, read from disk, and expect the same count again, even if the cache has
    // asked the server for one byte in between.
    return std::ssize(ranges()) - std::ranges::count(ranges(), "bytes=0-0");
  }

  // 2,097,252 bytes, which the cache stores as blocks 0, 1 and 2 of 1 MiB, the last holding just
  // 100 bytes. Offset 2 * kMiB is thus the first byte of a short last block.
  const std::string mFilm = noise(2 * kMiB + 100);
};

// The seed is fixed, so a second call asks for the same parts in the same order as the first, and
// a failure can be repeated. A failed assertion leaves this function but not the test that called
// it.
void ExpectRandomPartsOf(const std::string& film, Reader& reader) {
  std::mt19937 random(5);
  size_t offset = 0;
  // Odd rounds jump anywhere. Even rounds move from the last offset by -300,000 to +599,999 bytes;
  // the film's size is added first because the numbers are unsigned, and a step back from offset 0
  // would otherwise wrap. The remainder brings the sum back into the film, so a step back from its
  // start lands near its end.
  for (int i = 0; i < 60; ++i) {
    // Far and near, forwards and backwards.
    offset = (i % 2 ? random() : offset + film.size() + random() % 900'000 - 300'000) % film.size();
    // From 1 to 300,000 bytes. A part may reach past the film's end, where substr stops at the
    // last byte, and the reader is expected to return the same shortened part.
    const size_t count = random() % 300'000 + 1;
    ASSERT_TRUE(reader.readAt(offset, count) == film.substr(offset, count)) << "at " << offset;
  }
}

TEST_F(WholeFile, IsReadAtRandomAndAfterARestartFromDiskAlone) {
  const std::string film = noise(19 * kMiB + 77);
  const std::string url = serve("/film.mp4", {.body = film});
  set_property(10, "3");  // blocks in the reader's queue
  {
    Reader reader(url);
    ExpectRandomPartsOf(film, reader);
    // Asking for one byte more than there is makes the reader run into the end, so that its error
    // becomes MVERR_EOF. A read of exactly the size could be satisfied without meeting it. It also
    // puts the parts that the random reads left out on disk before the restart.
    EXPECT_TRUE(reader.readAt(0, film.size() + 1) == film);
    EXPECT_EQ(reader.error, MVERR_EOF);
  }
  restart();
  const size_t requests = filmRequests();
  Reader reader(url);
  ExpectRandomPartsOf(film, reader);
  EXPECT_EQ(filmRequests(), requests);
  EXPECT_EQ(reader.heard->infos(MV_INFO_PRELOAD_RESULT).at(0).int32Or("result", 0), 1);
}

TEST_F(WholeFile, IsKeptOnDiskWhenItsLastBlockWasReadBackwards) {
  const std::string url = serve("/film", {.body = mFilm + mFilm.substr(0, kMiB / 2)});
  {
    Reader reader(url);
    // The last block holds 512 KiB and 100 bytes. The reads begin 400, 200 and 0 KiB into it and
    // run to the film's end, so its tail arrives first and the later reads overlap what is there.
    // The block must still count as complete and be stored.
    for (const size_t offset : {400, 200, 0}) reader.readAt(2 * kMiB + offset * 1024, kMiB);
    reader.readAt(0, 2 * kMiB);  // which the next reader looks for first
  }
  restart();
  const size_t requests = filmRequests();
  Reader reader(url);
  EXPECT_EQ(reader.readAt(2 * kMiB, 100), mFilm.substr(2 * kMiB, 100));
  EXPECT_EQ(filmRequests(), requests);
}

TEST_F(WholeFile, IsReadToItsEndWhateverItsSize) {
  // The sizes lie on and beside the borders of blocks: a single byte, one byte less than a block,
  // exactly one block, exactly eight, and one byte into a ninth.
  for (const size_t size : {1, 1024, kMiB - 1, kMiB, 8 * kMiB, 8 * kMiB + 1}) {
    const std::string film = noise(size);
    Reader reader(serve("/" + std::to_string(size), {.body = film}));
    EXPECT_TRUE(reader.read(size + 1) == film) << size;
    EXPECT_EQ(reader.error, MVERR_EOF);
    // Asks for two bytes where one is left, and expects the one. For the film of size 1 this is a
    // read at offset 0.
    EXPECT_EQ(reader.readAt(size - 1, 2), film.substr(size - 1));
  }
}

TEST_F(WholeFile, IsRightBeyondTwoGiB) {
  // 2,684,354,683, which is above the largest int32_t, 2,147,483,647. The braces make the product
  // 64 bits wide; in int it would overflow. The same holds for the size of 3 GiB below.
  constexpr int64_t kOffset = int64_t{2560} * kMiB + 123;
  const std::string part = mFilm.substr(0, kMiB);
  // Writing behind the end leaves a gap that reads as zeros, so the test needn't produce gigabytes
  // of data. The stream is a temporary and closes at the end of the statement, so the part is in
  // the file before it is resized.
  std::ofstream(mHome / "big").seekp(kOffset) << part;
  std::filesystem::resize_file(mHome / "big", int64_t{3072} * kMiB);

  Reader reader(serve("/big", {.file = mHome / "big"}));
  EXPECT_EQ(mvcache_seek(reader.id, 0, MV_SEEK_SIZE), int64_t{3072} * kMiB);
  EXPECT_TRUE(reader.readAt(kOffset, kMiB) == part);
}

TEST_F(WholeFile, SeeksStayWithinTheFile) {
  const std::string url = serve("/film", {.body = mFilm});
  const int32_t unopened = mvcache_create_from_uri(url, nullptr);
  char byte = 0;
  EXPECT_EQ(mvcache_seek(unopened, 5, SEEK_SET), -1);
  EXPECT_EQ(mvcache_read(unopened, &byte, 1), MVERR_AGAIN);

  Reader reader(url);
  const int64_t size = std::ssize(mFilm);
  // Adding this offset to the size would overflow an int64_t, so the result has to be clamped to
  // the size. A read there gives MVERR_EOF.
  EXPECT_EQ(mvcache_seek(reader.id, INT64_MAX, SEEK_END), size);
  EXPECT_EQ(mvcache_read(reader.id, &byte, 1), MVERR_EOF);
  EXPECT_EQ(mvcache_seek(reader.id, -10, SEEK_END), size - 10);
  // A refused seek must leave the position alone. The next line shows it: 4 bytes on from size -
  // 10 is size - 6, and the read after it starts there.
  EXPECT_EQ(mvcache_seek(reader.id, -5, SEEK_SET), -5);
  EXPECT_EQ(mvcache_seek(reader.id, 4, SEEK_CUR), size - 6);
  EXPECT_EQ(reader.read(3), mFilm.substr(size - 6, 3));

  mvcache_close(reader.id);
  EXPECT_THAT(reader.heard->infos(MV_INFO_CLOSING).at(0).stringOr("vpm_info"), HasSubstr(url));
  // The id outlives a close and can be opened again. Reading then begins at byte 0, not at the
  // position from before the close.
  ASSERT_EQ(mvcache_open(reader.id, false), 0);
  EXPECT_EQ(reader.read(10), mFilm.substr(0, 10));
}

TEST_F(WholeFile, AFaultyServerGivesRightBytesOrAnErrorAlsoOnDisk) {
  const HttpReply good = {.body = mFilm};
  // Ends 2000 bytes before the first block is full, so the next reply has to complete a block that
  // is partly there.
  const HttpReply cut = {.body = mFilm, .cutAfter = kMiB - 2000};
  const HttpReply lost = {.body = mFilm, .cutAfter = 0};
  const std::string page(4096, 'x');
  const auto refusal = [&](int status) {
    return HttpReply{.body = page, .status = status, .ignoreRange = true};
  };
  serve("/page.html", {.body = page});
  serve("/moved", good);
  // A case that names no error must give the whole film and then MVERR_EOF, however its replies
  // fail on the way. The name is also the path, which keeps the replies of one case apart from
  // those of the others, as the cases run at the same time.
  const struct {
    const char* name;
    std::vector<HttpReply> replies;
    int32_t error = MVERR_EOF;
  } cases[] = {
      {"lower", {{.body = mFilm, .lowerCaseHeaders = true}}},
      {"via", {{.body = mFilm, .headers = {"Via: HTTP/1.1 x", "Content-Location: /page.html"}}}},
      {"cut", {cut, cut, good}},
      {"no-ranges", {cut, {.body = mFilm, .ignoreRange = true}}},
      {"chunked", {{.body = mFilm, .chunked = true}}},
      {"redirect", {{.headers = {"Location: moved"}, .status = 302, .ignoreRange = true}}},
      {"404-once", {cut, refusal(404), good}},
      {"404", {refusal(404)}, mv_error_tag("H404")},
      {"404-midway", {cut, refusal(404)}, mv_error_tag("H404")},
      {"503-twice", {refusal(503), cut, refusal(503), good}},
      {"503-midway",
       {cut, refusal(503), refusal(503), refusal(503), refusal(503), refusal(503), refusal(503),
        refusal(503), good}},
      {"503", {refusal(503)}, mv_error_tag("H503")},
      {"lost-disk", {cut, lost, lost, lost, lost, lost, lost, lost, lost, lost, lost, lost, good}},
      {"portal", {{.headers = {"Location: /page.html"}, .status = 302}}, MVERR_ILLEGAL_URL},
      {"headcut", {cut, {.body = mFilm, .cutHeadAfter = 40}, good}},
      {"login",
       {{.body = "<html>Log in</html>",
         .headers = {"Content-Type: text/html"},
         .ignoreRange = true},
        good}},
      {"mistyped", {{.body = mFilm, .headers = {"Content-Type: text/html"}}}},
      {"gzip", {{.body = "packed", .headers = {"Content-Encoding: gzip"}}, good}},
      {"unplaced", {cut, {.body = mFilm, .status = 206, .ignoreRange = true}, good}},
      {"replaced",
       {{.body = mFilm, .headers = {"ETag: 1"}, .cutAfter = 100'000},
        {.body = noise(mFilm.size(), 2), .headers = {"ETag: 2"}}},
       MVERR_SIZE},
      {"other-file", {cut, {.body = noise(3 * kMiB, 2)}}, MVERR_SIZE},
  };
  const auto read = [&](const auto& c) {
    // A trace holds for the thread that sets it, so it has to be set here and not where the
    // threads are started.
    SCOPED_TRACE(c.name);
    const std::string path = std::string("/") + c.name;
    {
      Reader reader(serveInTurn(path, c.replies));
      const std::string got = reader.read(mFilm.size() + 1);
      EXPECT_EQ(reader.error, c.error);
      // Where an error is expected, the bytes before it must still be the film's. In "replaced",
      // up to 100,000 bytes of the first film may come out, but none of the second.
      EXPECT_TRUE(c.error == MVERR_EOF ? got == mFilm : mFilm.starts_with(got));
    }
    // The reader above is closed by now. The same path answers properly here, so a wrong byte, for
    // instance from an error page or the other film, would show up if it had been stored.
    EXPECT_TRUE(Reader(serve(path, good)).read(mFilm.size()) == mFilm);
  };
  // At once, as some wait for seconds before they try again.
  std::vector<std::jthread> readers;
  // The threads hold references to the lambda and to the cases. Both are declared before the
  // vector, so they outlive it, and its destructor joins the threads at the end of the test.
  for (const auto& c : cases) readers.emplace_back([&read, &c] { read(c); });
}

TEST_F(WholeFile, ALaterSliceOutlastsAnOutageThatEndsTheFirst) {
  const std::pair<std::string, int32_t> cases[] = {{"0", mv_error_tag("H503")}, {"1", MVERR_EOF}};
  for (const auto& [slice, error] : cases) {
    // Seven refusals come before the film, so a reader needs an eighth request to get it. Slice 0
    // is expected to give up before that with H503, while slice 1 goes on. Separate paths give
    // each slice its own row of refusals.
    std::vector<HttpReply> replies(7, {.status = 503});
    replies.push_back({.body = mFilm});
    const std::string url = serveInTurn("/slice" + slice, replies);
    Reader reader(
        MVSchemeParser::encode(url, {{"playerid", "0"}, {"ads", "0"}, {"sliceid", slice}}));
    reader.read(mFilm.size() + 1);
    EXPECT_EQ(reader.error, error) << slice;
  }
}

TEST_F(WholeFile, ANewOneIsReadWhenOnlyTheSizeOfTheOldOneIsLeftOnDisk) {
  for (const size_t size : {mFilm.size(), size_t{4 * kMiB}}) {
    SCOPED_TRACE(size);
    EXPECT_TRUE(Reader(serve("/film.mp4", {.body = mFilm})).read(mFilm.size()) == mFilm);
    restart();
    // Takes the first folder in the store as the film's. remove() returns false for a file that
    // isn't there, so the assertions below also make sure that the film had been stored as three
    // blocks before they were taken away.
    const std::filesystem::directory_iterator stored(mHome / "cache/using");
    for (const char* block : {"0", "1", "2"})
      ASSERT_TRUE(std::filesystem::remove(stored->path() / block));
    // The first round serves the same film again. The second serves 4 MiB of other bytes, and the
    // size of 2,097,252 that is still on disk must not cut it short.
    const std::string film = size == mFilm.size() ? mFilm : noise(size, 3);
    Reader reader(serve("/film.mp4", {.body = film}));
    EXPECT_TRUE(reader.read(size + 1) == film);
    EXPECT_EQ(reader.error, MVERR_EOF);
  }
}

TEST_F(WholeFile, IsNoMixtureWhenItIsReplacedWhileAPartIsOnDisk) {
  const std::string oldFilm = noise(12 * kMiB, 1);
  const std::string newFilm = noise(12 * kMiB, 2);
  set_property(10, "3");  // blocks in the reader's queue
  // Both arguments are seconds within the same minute. They need two digits, since to_string
  // doesn't put a zero in front.
  const auto dates = [](int modified, int answered) {
    const std::string day = "Mon, 01 Jan 2024 00:00:";
    return std::vector{"Last-Modified: " + day + std::to_string(modified) + " GMT",
                       "Date: " + day + std::to_string(answered) + " GMT"};
  };
  const auto both = [&](const std::string& tag, int modified, int answered) {
    std::vector<std::string> lines = dates(modified, answered);
    lines.push_back("ETag: " + tag);
    return lines;
  };
  // In the second and third case the new film dates from second 40 and is first answered for at
  // 41, then at 43, so its change is one second old and then three. In the fourth the old film was
  // answered for in the very second of its change.
  const struct {
    std::vector<std::string> before, just, later;
  } cases[] = {{{"ETag: 1"}, {"ETag: 2"}, {"ETag: 2"}},
               {both("1", 10, 30), both("2", 40, 41), both("2", 40, 43)},
               {dates(10, 30), dates(40, 41), dates(40, 43)},
               {dates(10, 10), dates(40, 43), dates(40, 44)}};
  for (const auto& c : cases) {
    // The index of the case. It is right because c is a reference into the array; a copy would
    // have an unrelated address.
    const std::string path = "/film" + std::to_string(&c - cases);
    SCOPED_TRACE(path);
    const auto neverWhole = [] { return false; };
    // The store shall hold a part of the old film. The reader takes 2 of its 12 MiB, and the
    // answer is set never to finish.
    serve(path, {.body = oldFilm, .headers = c.before, .mayFinish = neverWhole});
    Reader(mServer.url(path)).read(2 * kMiB);
    restart();
    // The first answer, which the opener waits for, still is the old film's.
    serveInTurn(path, {{.body = oldFilm, .headers = c.before},
                       {.body = newFilm, .headers = c.just},
                       {.body = newFilm, .headers = c.later}});
    {
      Reader reader(mServer.url(path));
      // The reader has accepted the old film, so it may give out as much of that as it has and
      // must then fail. It must not go on with bytes of the new one, although both are 12 MiB long
      // and the size tells nothing.
      EXPECT_TRUE(oldFilm.starts_with(reader.read(oldFilm.size())));
      EXPECT_EQ(reader.error, MVERR_SIZE);
    }
    // After that error the old part must be out of the way, so the next reader of the same url
    // gets the new film from its first byte.
    EXPECT_TRUE(Reader(mServer.url(path)).read(newFilm.size()) == newFilm);
  }
}

TEST_F(WholeFile, ANewOneIsReadInPlaceOfTheStoredOneIfTheServerSaysSoInTime) {
  const std::string date = "Last-Modified: Mon, 01 Jan 2024 00:00:0";
  const std::string newFilm = noise(mFilm.size(), 2);
  const struct {
    HttpReply stored, now;
    bool isRead;
    const char* query = "";
  } cases[] = {
      {{.headers = {"ETag: 1"}}, {.body = newFilm, .headers = {"ETag: 2"}}, true},
      {{.headers = {date + "1 GMT"}}, {.body = newFilm, .headers = {date + "2 GMT"}}, true},
      {{}, {.body = newFilm + "and more"}, true},
      {{.headers = {"ETag: 1"}},
       {.body = newFilm, .headers = {"ETag: 2"}, .ignoreRange = true},
       true},
      {{.headers = {"ETag: 1"}}, {.body = newFilm, .headers = {"ETag: 2"}, .delay = 10min}, false},
      {{.headers = {"ETag: 1"}}, {.status = 404}, false},
      // The service names a file after its content.
      {{.headers = {"ETag: 1"}}, {.body = newFilm, .headers = {"ETag: 2"}}, false, "?ccode=1"},
  };
  for (const auto& c : cases) {
    const std::string path = "/v/film" + std::to_string(&c - cases) + ".mp4";
    SCOPED_TRACE(path);
    HttpReply stored = c.stored;
    stored.body = mFilm;
    const std::string url = SliceUri(serve(path, stored) + c.query, kPlayer);
    EXPECT_TRUE(Reader(url).read(mFilm.size()) == mFilm);
    restart();
    serve(path, c.now);
    const auto begin = std::chrono::steady_clock::now();
    // Where the new film isn't to be read, the stored one must come out whole: when the server
    // would take ten minutes, when it answers 404, and when the url has the ccode query.
    const std::string expected = c.isRead ? c.now.body : mFilm;
    EXPECT_TRUE(Reader(url).read(expected.size() + 1) == expected);
    // Without this bound, the case with the delay of ten minutes would pass even if the reader sat
    // waiting for the server.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
  }
}

TEST_F(WholeFile, APlaylistComesFromTheServerEachTime) {
  const std::string url = serve("/get.php", {.body = "#EXTM3U\nfirst"});
  // One from before playlists were known.
  external_storage_t storage;
  // The cache is shut down first because the test now opens the same folder as a store of its own.
  // finalizePool below gives the folder up again before restart() brings the cache back.
  mvcache_finish();
  ASSERT_TRUE(storage.initPool(mHome / "cache", 64 * kMiB));
  storage.waitUntilReady(10s);
  const std::unique_ptr<MVBlock> block = MVBlock::create();
  block->id = 0;
  block->writePage(std::vector<uint8_t>{'#', 'E', 'X', 'T', 'M', '3', 'U', ' ', 'o', 'l', 'd'}, 0);
  // 11 is the length of the text written above, "#EXTM3U old". The size and the block are filed
  // under the id derived from the url, where the cache will look for them.
  ASSERT_TRUE(storage.setFileSize(mv_file_id_from_hash(url), 11));
  ASSERT_TRUE(storage.saveBlock(mv_file_id_from_hash(url), 0, *block, 1, 0));
  storage.finalizePool();
  restart();

  // The three texts are equally long, so each list has 13 bytes. A list left on disk by the round
  // before can't be told from the new one by its size.
  for (const char* text : {"first", "again", "other"}) {
    const std::string list = std::string("#EXTM3U\n") + text;
    serve("/get.php", {.body = list});
    EXPECT_EQ(Reader(url).read(list.size()), list);
    restart();
  }
}

TEST_F(WholeFile, IsKeptWhenTheMachinesOfItsServerNameItApart) {
  const std::string film = noise(12 * kMiB, 1);
  set_property(10, "3");  // blocks in the reader's queue
  const std::string date = "Last-Modified: Mon, 01 Jan 2024 00:00:0";
  const std::vector<std::vector<std::string>> cases[] = {
      {{"ETag: 1"}, {"ETag: 2"}},
      {{"ETag: 1"}, {"ETag: 2"}, {"ETag: 3"}, {"ETag: 4"}, {"ETag: 5"}, {"ETag: 6"}, {"ETag: 7"}},
      {{date + "1 GMT"}, {date + "2 GMT"}},
      {{"ETag: 1", date + "1 GMT"}, {date + "1 GMT"}, {"ETag: W/1"}, {}},
  };
  for (const auto& names : cases) {
    const std::string path = "/film" + std::to_string(&names - cases);
    SCOPED_TRACE(path);
    size_t asked = 0;
    // Each request gets the next set of headers, going round, while the bytes stay the same. The
    // counter is copied into the handler because the handler stays with the server after this
    // round of the loop, when the variable is gone.
    mServer.serve(path, [&, asked](const support::HttpRequest&) mutable {
      return support::HttpReply{.body = film, .headers = names[asked++ % names.size()]};
    });
    // Grows from 2 to 5 to 12 MiB with a restart after each read, so a reader meets blocks stored
    // under another name. As the content is equal, these must be neither refused nor mixed up.
    for (const size_t size : std::vector<size_t>{2 * kMiB, 5 * kMiB, film.size(), film.size()}) {
      EXPECT_TRUE(Reader(mServer.url(path)).read(size) == film.substr(0, size)) << size;
      restart();
    }
    const size_t requests = filmRequests();
    EXPECT_TRUE(Reader(mServer.url(path)).read(film.size()) == film);
    EXPECT_EQ(filmRequests(), requests) << "it lies on disk";
  }
}

TEST_F(WholeFile, AServerWithoutRangesServesMoreThanOneWindow) {
  const std::string film = noise(30 * kMiB + 5);
  set_property(10, "3");  // blocks in the reader's queue
  // The film has 31 blocks and the queue takes 3. The single transfer must be held back until the
  // reader has made room, since it can't be dropped and taken up again further on.
  Reader reader(serve("/film", {.body = film, .ignoreRange = true}));
  EXPECT_TRUE(reader.read(film.size()) == film);
  EXPECT_EQ(mServer.requests().size(), 1u) << "each would bring the film from its start";
}

TEST_F(WholeFile, ItsEndComesFromAServerWithoutRangesThatTakesLong) {
  const std::string url = serve("/film", {.body = mFilm});
  Reader(url).read(1);  // for the size
  // At this speed the film takes about 13 seconds to reach its last 50 bytes. The reader has to
  // wait for the running transfer instead of starting others. The limit of four requests includes
  // the first reader's.
  Reader reader(serve("/film", {.body = mFilm, .bytesPerSecond = 160'000, .ignoreRange = true}));
  EXPECT_EQ(reader.readAt(std::ssize(mFilm) - 50, 50), mFilm.substr(mFilm.size() - 50));
  EXPECT_LE(mServer.requests().size(), 4u) << "each begins with the film's start";
}

TEST_F(WholeFile, AnOpenerWaitsForAServerThatIsAwayUntilTheTotalTimeoutIsOver) {
  set_property(308, "500");
  Reader reader("http://127.0.0.2:" + std::to_string(mServer.port()) + "/f");
  EXPECT_EQ(reader.error, MVERR_HTTP_TIMEOUT);
  EXPECT_LE(reader.heard->infos(MV_INFO_DOWNLOAD_URL).size(), 3u) << "pauses between the tries";
  char byte = 0;
  // The failure stays with the id. A read repeats the opener's error and doesn't answer
  // MVERR_AGAIN, as it does for an id that was never opened.
  EXPECT_EQ(mvcache_read(reader.id, &byte, 1), MVERR_HTTP_TIMEOUT);
}

TEST_F(WholeFile, AnOpenerSoonHearsOfAServerThatNeverSendsAFilm) {
  const struct {
    HttpReply reply;
    int32_t error = MVERR_HTTP_TIMEOUT;
  } cases[] = {
      {{.status = 204, .ignoreRange = true}},
      {{.body = "packed", .headers = {"Content-Encoding: gzip"}}},
      {{.body = "a part", .headers = {"Content-Range: bytes 0-5/*"}, .ignoreRange = true}},
      // Nor is there https.
      {{.headers = {"Location: /f"}, .status = 302}, MVERR_TOO_MANY_REDIRECTS},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(Reader(serve("/f", c.reply)).error, c.error);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);
  }
}

TEST_F(WholeFile, AnOpenerHearsAtOnceThatTheServersCertificateIsntTrusted) {
  const support::TempFolder folder;
  const support::Nginx server(folder.path(), "127.0.0.1");
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(Reader("https://127.0.0.1:" + server.tlsPort() + "/conf").error, MVERR_CERTIFICATE);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 2s);
}

TEST_F(WholeFile, EndsWhereItsServerHasNoMoreOfIt) {
  const std::string film = noise(6 * kMiB + 100);
  set_property(10, "3");  // blocks in the reader's queue
  for (const size_t lacking : {50'000, 5 * kMiB}) {
    const std::string path = "/lacks" + std::to_string(lacking);
    // It may answer when the test has ended.
    mServer.serve(path, [film, lacking](const HttpRequest& request) {
      const std::string range = request.header("range");  // "bytes=5-"
      const size_t start = range.empty() ? 0 : std::stoul(range.substr(range.find('=') + 1));
      // The reply claims more bytes than it sends. cutAfter counts from the start of the range:
      // asked from 5 MiB, it sends 1 MiB and 100 bytes. A start behind the film gives 0, where a
      // plain subtraction would wrap around.
      return HttpReply{.body = film + std::string(lacking, ' '),
                       .cutAfter = film.size() - std::min(start, film.size())};
    });
    Reader reader(mServer.url(path));
    for (const size_t start : {5 * kMiB, 0}) {
      SCOPED_TRACE(path + " from " + std::to_string(start));
      // The film has 100 bytes more than 6 MiB, but these don't fill a page and aren't given out.
      // From 5 MiB exactly 1 MiB is expected, and from 0 exactly 6 MiB.
      EXPECT_TRUE(reader.readAt(start, film.size()) == film.substr(start, 6 * kMiB - start));
      EXPECT_EQ(reader.error, MVERR_EOF) << "behind the last whole page";
    }
  }
}

TEST_F(WholeFile, AnOpenerSoonHearsThatNoServerListens) {
  const std::string nobody = "http://127.0.0.2:" + std::to_string(mServer.port());
  for (const char* path : {"/f", "/list.m3u8"}) {
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(Reader(nobody + path).error, MVERR_HTTP_TIMEOUT);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 15s);
  }
}

TEST_F(WholeFile, NeedsNoSizeWhenItIsShort) {
  for (const char* kind : {"?ts_seg_no=1", ""}) {
    for (const size_t size : {size_t{188}, size_t{2 * kMiB}, size_t{9 * kMiB + 7}}) {
      SCOPED_TRACE(kind + std::to_string(size));
      std::string film = noise(size);
      film.replace(4, 4, "ftyp");  // for other films that take long, nobody waits
      // With chunks and without ranges, the reply names no size. The first one also breaks off
      // after 100 bytes, and since the second starts at byte 0 again, the reader must not put its
      // first 100 bytes behind those it has.
      const support::HttpReply whole{.body = film, .ignoreRange = true, .chunked = true};
      support::HttpReply cut = whole;
      cut.cutAfter = 100;
      Reader reader(serveInTurn("/s.ts", {cut, whole}) + kind);
      EXPECT_TRUE(reader.read(size + 1) == film);
      EXPECT_EQ(reader.error, MVERR_EOF);
      // Goes back after the end was reached, across byte 100, where the first reply broke off.
      EXPECT_TRUE(reader.readAt(5, 100) == film.substr(5, 100));
    }
  }
}

TEST_F(WholeFile, AStreamWithoutAnEndIsToldFromAFilmThatTakesItsTime) {
  // The lengths 12 and 20 are given because the texts begin with zero bytes, at which a plain C
  // string would end. The literals are split after \x18 because the f of "ftyp" is a hex digit and
  // would be read as part of the escape.
  const struct {
    std::string start;
    int32_t error;
  } cases[] = {{"FLV", MVERR_SIZE},
               {std::string("\0\0\0\x18"
                            "ftypmp42",
                            12),
                MVERR_EOF},
               {std::string("\0\0\0\x18"
                            "ftypmp42\0\0\x9\x9moov",
                            20),
                MVERR_SIZE}};
  for (const auto& c : cases) {
    // At 100,000 bytes per second this takes about four seconds, and no reply names a size. What
    // the reader does meanwhile has to follow from the first bytes, the one thing in which the
    // cases differ.
    const std::string film = c.start + mFilm.substr(0, 400'000);
    Reader reader(serve(
        "/f", {.body = film, .bytesPerSecond = 100'000, .ignoreRange = true, .chunked = true}));
    reader.read(film.size() + 1);
    EXPECT_EQ(reader.error, c.error) << &c - cases;
  }
}

TEST_F(WholeFile, ASchedulerMustRedirect) {
  mv_set_scheduling_host("127.0.0.3");
  EXPECT_EQ(Reader(serve("/k", {.body = "no film", .ignoreRange = true})).error,
            mv_error_tag("K404"));
}

TEST_F(WholeFile, ComesFromTheNextAddressWhenOneFails) {
  serve("/film", {.body = mFilm});
  const support::HttpServer withoutIt("127.0.0.4", mServer.port());
  // These are static because the callbacks are plain function pointers, whose lambdas can't
  // capture anything.
  static const char* answer;
  mvcache_set_httpdns_resolver(
      [](const char*, char* out, int32_t size) { return snprintf(out, size, "%s", answer); });
  const struct {
    const char* addresses;
    int invalidAddresses;  // which the download library skips by itself
    size_t failedTransfers;
  } cases[] = {{"127.0.0.2;127.0.0.3", 1, 0}, {"127.0.0.4;127.0.0.3", 0, 1}};
  static std::atomic<int> invalid;
  mvplog_set_callback(nullptr,
                      [](void*, const char* line) { invalid += !!strstr(line, "invalid ip:"); });
  for (const auto& c : cases) {
    answer = c.addresses;
    invalid = 0;
    // Character 8 is the last digit of the first address, 2 or 4. It makes the two urls differ, so
    // the second round can't be served with what the first one stored.
    Reader reader(namedUrl("/film?") + c.addresses[8]);
    EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
    EXPECT_EQ(reader.heard->infos(MV_INFO_DOWNLOAD_FAILED).size(), c.failedTransfers);
    EXPECT_EQ(invalid, c.invalidAddresses);
    const MVMessage address = reader.heard->infos(MV_INFO_ADDRESS_CHANGED).back();
    EXPECT_EQ(address.stringOr("upload cdn ip"), "127.0.0.3");
    EXPECT_EQ(address.stringOr("httpdns_iplist"), c.addresses);
  }
}

TEST_F(WholeFile, ADeadAddressIsAskedOnceAndNotForEachPart) {
  const std::string film = noise(20 * kMiB);
  // Closing each connection forces a new one for the next range. The dead address could be tried
  // again every time, but it must be logged as invalid just once.
  serve("/film", {.body = film, .headers = {"Connection: close"}});
  static std::atomic<int> invalid;
  invalid = 0;
  mvplog_set_callback(nullptr,
                      [](void*, const char* line) { invalid += !!strstr(line, "invalid ip:"); });
  Reader reader(namedUrl("/film?corvacdn_ip=127.0.0.2,127.0.0.3"));
  EXPECT_TRUE(reader.read(film.size()) == film);
  EXPECT_GT(ranges().size(), 2u);
  EXPECT_EQ(invalid, 1);
}

TEST_F(WholeFile, ComesFromTheNextUrlOfAListAndEndsWhenNoneHasIt) {
  set_property(30, "1");  // use all URLs
  // Two urls, each ending in the semicolon that separates it from the next. The server has neither
  // path, so the first reader succeeds with the third url, and the last one, which gets these two
  // alone, ends with H404.
  const std::string bad = mServer.url("/a.htm;") + mServer.url("/missing?corvacdn_ip=127.0.0.3;");
  Reader reader(bad + serve("/film", {.body = mFilm}));
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
  EXPECT_FALSE(reader.heard->infos(MV_INFO_CDN_SWITCH).empty());
  EXPECT_EQ(Reader(bad).error, mv_error_tag("H404"));
}

TEST_F(WholeFile, MayHaveASemicolonInItsUrl) {
  const std::string url = serve("/a;b.mp4", {.body = mFilm});
  for (const char* others : {"", ";http://films.invalid/"}) {
    Reader reader(url + others);
    EXPECT_TRUE(reader.read(mFilm.size()) == mFilm) << others;
    EXPECT_EQ(reader.heard->infos(MV_INFO_OPENED).at(0).stringOr("upload cdn url"), url);
  }
}

TEST_F(WholeFile, APlayerMayLeaveASlowAddress) {
  serve("/film", {.body = mFilm});
  support::HttpServer slow("127.0.0.4", mServer.port());
  slow.serve("/film", HttpReply{.body = mFilm, .bytesPerSecond = 30'000});
  Reader reader(SliceUri(namedUrl("/film?corvacdn_ip=127.0.0.4,127.0.0.3&x"), kPlayer));
  // These bytes make sure that the slow server is already sending when the player asks to leave
  // it. The film would take about 70 seconds from there. What is read later has to join on without
  // a gap.
  const std::string start = reader.read(2000);

  const MVSwitchIpRequest request = {.waterLevelMs = 250};
  ASSERT_EQ(mvcache_config_by_player_id(kPlayer, MV_SET_SWITCH_IP, &request), 0);
  EXPECT_TRUE(start + reader.read(mFilm.size()) == mFilm);
  ASSERT_TRUE(support::waitUntil([&] { return !reader.heard->infos(MV_INFO_SWITCH_IP).empty(); }));
  EXPECT_THAT(reader.heard->infos(MV_INFO_SWITCH_IP)[0].stringOr("switch_ip_slice_info"),
              StartsWith("isSuccess=1;beforeIP=127.0.0.4;afterIP=127.0.0.3;"
                         "realUseIp=127.0.0.4;bufferState=250;"));
}

TEST_F(WholeFile, GoesThroughTheProxyAndAroundOneThatIsGone) {
  const std::string host = "127.0.0.3:" + std::to_string(mServer.port());
  serve("/film", {.body = mFilm});
  std::optional<support::HttpServer> proxy(std::in_place, "127.0.0.1");
  proxy->serve("/" + host + "/film", HttpReply{.body = mFilm, .cutAfter = 5000});
  static std::atomic<int> stops;
  stops = 0;
  mvcache_set_pcdn_callbacks(
      [](const char* command, const char*) { stops += command == std::string("stop-cur-load"); },
      nullptr);

  Reader reader(SliceUri(proxy->url("/" + host + "/film?iscdn=p2p&corvacdn_ip=127.0.0.3"), 8));
  // Has to be checked before the proxy is destroyed, since its record of requests goes with it.
  // The iscdn parameter is gone from the target, and the address appears once more as ips.
  EXPECT_EQ(proxy->requests().at(0).target,
            "/" + host + "/film?corvacdn_ip=127.0.0.3&ips=127.0.0.3");
  proxy.reset();
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
  EXPECT_EQ(stops, 1);
}

TEST_F(WholeFile, TurnsToTheProxyWhenThePlayerAsksOrTheProxyHasTheFile) {
  const std::string path = "/127.0.0.3:" + std::to_string(mServer.port()) + "/film";
  serve("/film", {.body = mFilm, .bytesPerSecond = 30'000});
  support::HttpServer proxy("127.0.0.1");
  proxy.serve(path, HttpReply{.body = mFilm});
  const std::string url = proxy.url(path + "?iscdn=p2p&corvacdn_ip=127.0.0.3");
  static std::atomic<bool> hasFile;
  static std::atomic<int> starts;
  mvcache_set_pcdn_callbacks(
      [](const char* command, const char*) { starts += command == std::string("start-load"); },
      [](const char* key, const char*, char* answer, int32_t size) {
        snprintf(answer, size, "%d", hasFile && key == std::string("dsize"));
      });
  set_property(72, "1");  // playing begins around the proxy

  // In the first round reading starts at the slow origin, and the player's request moves it to the
  // proxy, which is told to start and is asked for a later part. In the second the proxy has the
  // file and is used from byte 0 without being told.
  for (const bool has : {false, true}) {
    hasFile = has;
    starts = 0;
    MVMessage options;
    options.setInt32("first_slice", 1);
    Reader reader(SliceUri(url + (has ? "&has" : ""), kPlayer), options);
    const std::string start = reader.read(2000);
    if (!has) mvcache_config_by_player_id(kPlayer, MV_SET_SWITCH_TO_P2P, nullptr);
    EXPECT_TRUE(start + reader.read(mFilm.size()) == mFilm);
    // The count runs on over both rounds. It stays at 1 because the second round never asks the
    // origin.
    EXPECT_EQ(mServer.requests().size(), 1u);
    EXPECT_EQ(starts, has ? 0 : 1);
    EXPECT_EQ(proxy.requests().back().headers.at("range").starts_with("bytes=0-"), has);
  }
}

TEST_F(WholeFile, AProxyThatHasRestartedGetsOneMoreTry) {
  serve("/film", {.body = mFilm});
  mvcache_set_pcdn_callbacks(nullptr, [](const char*, const char*, char* answer, int32_t size) {
    snprintf(answer, size, "p2p_started");
  });
  Reader reader("http://127.0.0.1:1/127.0.0.3:" + std::to_string(mServer.port()) +
                "/film?iscdn=p2p");
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
  // One failure for the first attempt and one for the extra try that the answer "p2p_started"
  // earns. After that the film must come from the origin named in the path.
  EXPECT_EQ(reader.heard->infos(MV_INFO_DOWNLOAD_FAILED).size(), 2u);
}

TEST_F(WholeFile, EndlessRedirectsAreTriedOnceMoreOverHttps) {
  Reader reader(serve("/loop", {.headers = {"Location: /loop"}, .status = 302}), MVMessage(), true);
  ASSERT_TRUE(
      support::waitUntil([&] { return reader.heard->infos(MV_INFO_DOWNLOAD_URL).size() > 1; }));
  const std::vector<MVMessage> tries = reader.heard->infos(MV_INFO_DOWNLOAD_URL);
  EXPECT_THAT(tries[1].stringOr("netcache_cur_download_url"), StartsWith("https://127.0.0.3"));
}

TEST_F(WholeFile, ASilentServerGetsTheTriesOfTheList) {
  mv_set_scheduling_host("127.0.0.3");
  // Two entries stand for two tries, which is the number of downloads expected below.
  set_property(1, "1,1");  // each is raised to 3 s
  Reader reader(serve("/k", {.delay = 10min}));
  EXPECT_EQ(reader.error, MVERR_SCHEDULER_TIMEOUT);
  EXPECT_EQ(reader.heard->infos(MV_INFO_DOWNLOAD_URL).size(), 2u);
}

TEST_F(WholeFile, ASpeedLimitHoldsUntilItIsLiftedAndTheSlowTimeIsReported) {
  set_property(61, "40");     // KiB per second at first
  set_property(178, "1");     // ms that are worth a report
  set_property(179, "2000");  // kbit/s that count as slow
  const auto begin = std::chrono::steady_clock::now();
  Reader reader(SliceUri(serve("/film", {.body = mFilm}), kPlayer));
  // At 40 KiB per second these bytes take nearly 5 seconds, so the bound of 1 second leaves ample
  // room. The speed is about 328 kbit/s, well under the 2000 that count as slow, so a report is
  // due once the limit is lifted.
  const std::string start = reader.read(200'000);
  EXPECT_GT(std::chrono::steady_clock::now() - begin, 1s);

  const int32_t speed = 100 * kMiB;
  ASSERT_EQ(mvcache_config_by_player_id(kPlayer, MV_SET_LIMIT_SPEED, &speed), 0);
  EXPECT_TRUE(start + reader.read(mFilm.size()) == mFilm);
  ASSERT_TRUE(support::waitUntil([&] { return !reader.heard->infos(MV_INFO_JITTER).empty(); }));
  EXPECT_EQ(reader.heard->infos(MV_INFO_JITTER)[0].stringOr("jitter_event_ip"), "127.0.0.3");
}

TEST_F(WholeFile, IsWholeOnDiskWhenTheClientHearsOfItsEnd) {
  struct Client : IMVCacheListener {
    void notify(const MVMessage& message) override {
      if (message.msgCode != MV_NOTICE_COMPLETE || blocks >= 0) return;
      // Counts inside the callback, so the result is the state of the disk at the moment of the
      // notice and not some time later. -1 means that no notice has come yet, and a second notice
      // doesn't change the count.
      blocks = std::ranges::count_if(
          std::filesystem::recursive_directory_iterator(folder),
          [](const auto& entry) { return entry.is_regular_file() && entry.file_size() > kMiB; });
    }
    std::filesystem::path folder;
    std::atomic<int64_t> blocks = -1;
  };
  const auto client = std::make_shared<Client>();
  client->folder = mHome / "cache/using";
  const std::string url = serve("/film.mp4", {.body = noise(7 * kMiB + 5)});
  ASSERT_EQ(mvcache_open(mvcache_create_from_uri_with_listener(url, nullptr, client), false), 0);
  ASSERT_TRUE(support::waitUntil([&] { return client->blocks >= 0; }));
  // 7 MiB and 5 bytes make eight blocks. The file of the last one is also expected to be larger
  // than 1 MiB, though it holds just 5 bytes of the film.
  EXPECT_EQ(client->blocks, 8);
}

TEST_F(WholeFile, APreloadStopsAtItsAmountAndAPlayerGoesOnFromThere) {
  const std::string url = serve("/v/film.mp4", {.body = mFilm});
  MVMessage options;
  options.setInt64("preload_source", 300'000);
  Reader preload(SliceUri(url, MV_PLAYER_PRELOAD), options, true);
  ASSERT_TRUE(
      support::waitUntil([&] { return !preload.heard->all(MV_NOTICE_BUFFER_FULL).empty(); }));
  EXPECT_EQ(mServer.requests().at(0).headers.at("user-agent"), "mirvo-pellano;Preload:feeds");

  Reader player(SliceUri(url, kPlayer));
  EXPECT_EQ(player.id, preload.id);
  EXPECT_EQ(preload.heard->infos(MV_INFO_PRELOAD_RESULT).back().int32Or("result", 0), 5);
  EXPECT_TRUE(player.read(mFilm.size()) == mFilm);
  // The amount of 300,000 is rounded up to 293 * 1024 = 300,032 bytes, so the first range ends at
  // 300031. The player takes over the same id and goes on with the very next byte, up to the
  // film's last, 2097251.
  EXPECT_THAT(ranges(), ElementsAre("bytes=0-300031", "bytes=300032-2097251"));
}

TEST_F(WholeFile, AStoppedDownloadRestsUntilItsPlayerResumesIt) {
  Reader reader(SliceUri(
      serveInTurn("/film", {{.body = mFilm, .bytesPerSecond = 30'000}, {.body = mFilm}}), kPlayer));
  mvcache_config_by_player_id(kPlayer, MV_SET_STOP_DOWNLOAD, nullptr);
  ASSERT_TRUE(support::waitUntil([] {
    MVDownloadStatInfo info;
    return mvcache_get_download_stat_info(kPlayer, info) == 0 && info.download_status == 0;
  }));
  char byte = 0;
  // At 30,000 bytes per second the transfer can't have come this far yet, so the byte is missing.
  // While the download rests, the read must say so and not start a request of its own.
  mvcache_seek(reader.id, kMiB, SEEK_SET);
  EXPECT_EQ(mvcache_read(reader.id, &byte, 1), MVERR_STALL);
  EXPECT_EQ(ranges().size(), 1u);

  mvcache_config_by_player_id(kPlayer, MV_SET_RESUME_DOWNLOAD, nullptr);
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm.substr(kMiB));
}

TEST_F(WholeFile, EndsEarlyWhenItsTimeLimitHasPassed) {
  MVMessage options;
  options.setInt32("dl_timeout", 1);
  Reader reader(serve("/film", {.body = mFilm, .bytesPerSecond = 30'000}), options);
  const std::string got = reader.read(mFilm.size());
  EXPECT_TRUE(got.size() < mFilm.size() && mFilm.starts_with(got));
  EXPECT_TRUE(support::waitUntil([&] { return !reader.heard->all(MV_NOTICE_COMPLETE).empty(); }));
}

TEST_F(WholeFile, ATransferThatStallsIsStartedAnew) {
  const HttpReply silent = {.body = mFilm, .delay = 10min};
  // The second reply would stay silent for ten minutes. The film is whole only if that transfer is
  // given up and a third one is made, which goes on behind the first 5000 bytes.
  Reader reader(serveInTurn("/film", {{.body = mFilm, .cutAfter = 5000}, silent, {.body = mFilm}}));
  EXPECT_TRUE(reader.read(mFilm.size()) == mFilm);
}

TEST_F(WholeFile, AReleaseWaitsForTheLoaderThatAnotherThreadIsClosing) {
  // Holds the loader inside a callback until the test is about to release it, and notes when the
  // callback is done. If mvcache_release returned earlier, returned would still be false.
  struct SlowClient : IMVCacheListener {
    void notify(const MVMessage& message) override {
      if (message.int32Or("info_code", 0) != MV_INFO_ADDRESS_CHANGED) return;
      called = true;
      EXPECT_TRUE(support::waitUntil([this] { return releasing.load(); }));
      std::this_thread::sleep_for(100ms);  // lets a release that doesn't wait get ahead
      returned = true;
    }
    std::atomic<bool> called = false, releasing = false, returned = false;
  };
  const auto client = std::make_shared<SlowClient>();
  const int32_t id =
      mvcache_create_from_uri_with_listener(serve("/film", {.body = mFilm}), nullptr, client);
  ASSERT_EQ(mvcache_open(id, true), 0);
  ASSERT_TRUE(support::waitUntil([&] { return client->called.load(); }));

  const std::jthread closer([id] { mvcache_close(id); });
  // Waits until the close on the other thread has begun, so that the release meets a loader that
  // is being closed. If the source doesn't fill in the value, the default of 1 counts as running.
  ASSERT_TRUE(support::waitUntil([&] {
    MVMessage query;
    query.setInt32("is_running", 1);
    mvcache_get_source(id)->getInfo(query);
    return query.int32Or("is_running", 1) == 0;
  }));
  // Must be set before the release, as the callback waits for it and the release waits for the
  // callback.
  client->releasing = true;
  mvcache_release(id, 0);
  EXPECT_TRUE(client->returned);
}

TEST_F(WholeFile, MayBeClosedAtAnyMomentOfOpeningSeekingAndReading) {
  const std::string url = serve("/film", {.body = mFilm, .delay = 2ms, .bytesPerSecond = 400'000});
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    const int32_t id = mvcache_create_from_uri(SliceUri(url, kPlayer), nullptr);
    // The offset is drawn here, on the test's own thread, before the player starts. The generator
    // is thus never used by two threads at once.
    std::jthread player([&, offset = random() % mFilm.size()](const std::stop_token& stop) {
      if (mvcache_open(id, false) < 0) return;
      for (size_t at = offset; !stop.stop_requested(); at = at * 7 % mFilm.size()) {
        char bytes[3000];
        if (mvcache_seek(id, at, SEEK_SET) < 0) return;
        // An error counts as zero bytes, which compare as equal. A read may therefore fail at any
        // moment, but whatever it returns has to be right.
        const int32_t count = std::max(mvcache_read(id, bytes, sizeof(bytes)), 0);
        ASSERT_TRUE(mFilm.compare(at, count, bytes, count) == 0) << "at " << at;
      }
    });
    std::this_thread::sleep_for(random() % 12'000 * 1us);
    mvcache_get_download_speed(kPlayer);
    if (round % 3 == 0) mvcache_interrupt(id);
    // Closes while the player may be in the middle of a call; that is the point of the test. The
    // id is released only after the thread has been joined, so the player never uses an id that
    // was given up.
    mvcache_close(id);
    player.request_stop();
    player.join();
    mvcache_release(id, 0);
  }
}
}  // namespace
