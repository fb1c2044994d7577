// The kinds of source that the real players are given.

#include <QElapsedTimer>

#include <algorithm>
#include <filesystem>

#include "common/osal/whole_file.h"
#include "player/playercore/facade/playing_fixture.h"
#include "player/playercore/native/playlist_text.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace support;

// A film in segments of a second. Its playlists name them by their whole paths.
struct Segments {
  explicit Segments(MediaOptions film) {
    film.container = "m3u8";
    film.more += " -hls_time 1 -hls_playlist_type vod";
    const std::filesystem::path playlist = mediaFile(film);
    for (const QString& line :
         QString::fromStdString(ReadWholeFile(playlist).value()).split('\n')) {
      if (line.endsWith(".ts")) files.push_back(playlist.parent_path() / line.toStdString());
    }
  }

  std::string playlist(size_t first, size_t count) const {
    std::string text =
        "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + std::to_string(first) + '\n';
    for (size_t i = first; i < first + count && i < files.size(); ++i) {
      text += "#EXTINF:1,\n" + files[i] + '\n';
    }
    return first + count >= files.size() ? text + "#EXT-X-ENDLIST\n" : text;
  }

  std::vector<std::string> files;
};

TEST_P(BothSchemes, ABareUrlOfUnknownLengthPlaysToItsEndWithItsPositions) {
  for (const MediaOptions& film : {filmOf("lime", 3), MediaOptions{.seconds = 3, .video = ""}}) {
    journal.events.clear();
    journal.positions.clear();
    double duration = 0;
    journal.onEvent = [&](const QString& entry) {
      if (entry == "start 1") duration = player.duration();
    };
    QElapsedTimer clock;
    clock.start();
    player.playWithURL(serve(film).first()->url, GetParam(), false, false);
    ASSERT_TRUE(await("stop 100")) << story();
    EXPECT_EQ(story(), "prepared, start 1, stop 100");
    EXPECT_GT(clock.elapsed(), 2500);
    EXPECT_NEAR(duration, 3, 0.2);
    EXPECT_THAT(journal.positions,
                testing::Contains(testing::AllOf(testing::Gt(0), testing::Lt(2.9))));
  }
  journal.onEvent = nullptr;
}

TEST_F(NativeScheme, TwoFilmsOfOneFileNameAreNotConfused) {
  for (const std::string colour : {"red", "blue"}) {
    const std::string path = '/' + colour + "/film.mp4";
    server.serve(path, HttpReply{.file = mediaFile(filmOf(colour, 2))});
    journal.events.clear();
    player.playWithURL(server.url(path).c_str(), kSchemeSoftwareDecoding, false, false);
    ASSERT_TRUE(await("stop 100")) << story();
    EXPECT_TRUE(awaitColour(QColor(colour.c_str())));
  }
}

TEST_P(BothSchemes, ALiveStreamPlaysOnBeyondItsFirstWindow) {
  constexpr size_t kWindow = 4;
  const Segments segments(filmOf("lime", 90));
  for (const std::string& file : segments.files) server.serve(file, HttpReply{.file = file});
  QElapsedTimer onAir;
  onAir.start();
  server.serve("/live.m3u8", [segments, onAir](const HttpRequest&) {
    return HttpReply{.body = segments.playlist(onAir.elapsed() / 1000, kWindow)};
  });
  // The platform's player need not be told.
  player.playWithURL(server.url("/live.m3u8").c_str(), GetParam(), isNative(), false);
  EXPECT_TRUE(awaitColour(kLime));
  EXPECT_TRUE(awaitPosition(kWindow + 1));
  EXPECT_EQ(story(), "prepared, start 1");
}

TEST_F(NativeScheme, ARawMasterBlockPlaysAndASeekBeforeItsStartIsNoFault) {
  const QString block = "#EXT-RAW-MASTER-START\n#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=100000\n" +
                        serveAsHls(filmOf("red", 90)).first()->url +
                        "\n#EXT-X-ENDLIST\n#EXT-RAW-MASTER-END";
  play(itemOf(urlItem(block, 90)), kSchemeSoftwareDecoding);
  ASSERT_TRUE(awaitColour(Qt::red)) << story();
  ASSERT_TRUE(awaitPosition(0.5));
  player.seekToTime(-5);
  EXPECT_TRUE(await("sought"));
  EXPECT_EQ(story(), "prepared, start 1");
}

TEST_F(NativeScheme, APreloadedFilmIsNotAskedForAgain) {
  MediaOptions options = filmOf("lime", 2);
  options.more += " -movflags faststart";
  const MXCoreURLItems film = serve(options);
  const auto storedFilms = [] {
    const std::string cache = MXCorePlayer::getMirvoFileCacheSystemPath().toStdString();
    std::error_code error;
    return std::ranges::count_if(
        std::filesystem::recursive_directory_iterator(cache + "/using", error),
        [](const auto& file) { return file.path().filename() == "0"; });
  };
  const auto before = storedFilms();
  ASSERT_GE(MXCorePlayer::preloadUrl(MXCoreSoftwarePlayerBuildPlayList({.videoURLs = film}, false)),
            0);
  // A player doesn't share a transfer that is still under way.
  ASSERT_TRUE(runUntil([&] { return storedFilms() > before; }));
  play(itemOf(film), kSchemeSoftwareDecoding);
  ASSERT_TRUE(await("stop 100")) << story();
  const std::vector<HttpRequest> requests = server.requests();
  ASSERT_EQ(requests.size(), 2);
  EXPECT_EQ(requests[1].headers.at("range"), "bytes=0-0")
      << "more than whether it is the same film";
}

TEST_F(NativeScheme, APreloadedLocalPlaylistPlays) {
  const Segments segments(filmOf("lime", 90));
  const TempFolder folder;
  const QString path = (folder.path() / "film.m3u8").c_str();
  ASSERT_TRUE(WriteWholeFile(path.toStdString(), segments.playlist(0, segments.files.size())));
  ASSERT_EQ(MXCorePlayer::preloadDownloadFile(path, 0), 0);
  player.playWithURL(path, kSchemeSoftwareDecoding, false, true);
  EXPECT_TRUE(awaitColour(kLime)) << story();
  EXPECT_EQ(MXCorePlayer::cancelPreloadDownloadFile(path), 0);
  EXPECT_TRUE(awaitPosition(2.5)) << story();
}

}  // namespace
