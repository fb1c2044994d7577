// Plays that were got ready while another film was on screen.

#include "player/playerengine/engine/test_engine.h"
#include "player/playerengine/prerequest/prerequest_manager.h"

namespace {

using namespace support;
using namespace std::chrono_literals;

// The film on screen is "film", in red, and the one to prepare is "next", in lime. What was
// prepared shows in two ways: the server counts the requests for answers and for the film itself,
// and the engine commits a record of whether a play hit its preparation.
class Prepared : public EngineTest {
 protected:
  Prepared() { serveNext(); }

  // At an address of its own.
  void serveNext() {
    nextFilm = serve(filmOf("lime", 20));
    const QVariantList languages = {QVariantMap{{"langcode", "guoyu"}, {"vid", "next"}},
                                    QVariantMap{{"langcode", "en"}, {"vid", "nextInEnglish"}}};
    next = dataWith({segmentsStream(nextFilm)}, {{"dvd", QVariantMap{{"audiolang", languages}}}});
    answerWith(next);
  }

  void answerWith(const QVariantMap& data) {
    // All three answers are replaced together. "nextInEnglish" leads to the same file as "next",
    // so isFetched(nextFilm) holds for either language.
    answer({{"film", dataWith({segmentsStream(serve(filmOf("red", 30)))})},
            {"next", data},
            {"nextInEnglish", dataWith({segmentsStream(nextFilm, "mp4hd", "en")})}});
  }
  qsizetype requests(const std::string& path) const {
    return std::ranges::count(server.requests(), path, &HttpRequest::path);
  }
  bool isFetched(const MXCoreURLItems& film) const {
    return requests(QUrl(film[0]->url).path().toStdString()) > 0;
  }
  // While the first film plays.
  void prepare(const QVariantMap& extraInfo = {}) {
    // The viewer is the source of the user id, which a test can change after the preparation.
    makeEngine({.adDataSource = &viewer});
    playOnline();
    ASSERT_TRUE(awaitPosition(0.5));
    engine->prepareMirvoVid("next", "mp4", extraInfo);
  }
  // "none" means that no play has committed a record yet, which is different from a miss, "0".
  static QString lastHit() {
    const auto hits = commits("play_preloadvid_hitrate");
    return hits.isEmpty() ? "none" : hits.last().text("isSuccess");
  }

  struct Viewer : QObject, MXEnginePlayerAdDataSource {
    QString userId() const override { return id; }
    QString id;
  };

  Viewer viewer;
  MXCoreURLItems nextFilm;
  QVariantMap next;
};

TEST_F(Prepared, APlayTakesItsAnswersAndItsFilmFromThePreparation) {
  // English needs two answers, that of "next" to find the vid and that of "nextInEnglish", so both
  // have to be prepared.
  for (const char* language : {"", "en"}) {
    SCOPED_TRACE(language);
    const QVariantMap extraInfo = {{"langcode", language}};
    serveNext();
    prepare(extraInfo);
    ASSERT_TRUE(runUntil([&] { return isFetched(nextFilm); }));
    engine->stop();
    // The service knows no film from here on. A play that asked again would fail instead of
    // quietly passing.
    answer({});
    const qsizetype before = requests("/ups/get.json");
    makeEngine();
    playOnline(extraInfo, "next");
    ASSERT_TRUE(awaitPlaying()) << heard->story();
    EXPECT_TRUE(awaitColour(QColor(0, 255, 0)));
    EXPECT_EQ(heard->story(), "Requesting VideoInfoReady AssetReady Prepared VideoPlaying");
    EXPECT_EQ(requests("/ups/get.json"), before);
    EXPECT_EQ(lastHit(), "1");
  }
}

TEST_F(Prepared, APlayGetsTheAnswerThatIsUnderWay) {
  makeEngine();
  playOnline();
  ASSERT_TRUE(awaitPosition(0.5));
  HttpReply reply = answerOf(next);
  // The delay keeps the second request open while the play starts. The count of 2 before and after
  // shows that the play waited for that request and sent none of its own.
  reply.delay = 500ms;
  server.serve("/ups/get.json", reply);
  engine->prepareMirvoVid("next", "mp4", {});
  ASSERT_TRUE(runUntil([&] { return requests("/ups/get.json") == 2; }));
  playOnline({}, "next");
  ASSERT_TRUE(awaitPlaying());
  EXPECT_EQ(engine->vid(), "next");
  EXPECT_EQ(requests("/ups/get.json"), 2);
  EXPECT_EQ(lastHit(), "1");
}

TEST_F(Prepared, AnotherPlayThanThePreparedOneAsksAnew) {
  // Each row departs in one point from what prepare() asked for: "next" in "mp4", without a
  // language, for a viewer with an empty id. An age limit of 0 makes the preparation too old at
  // once.
  const struct {
    const char* name;
    const char* vid;
    const char* quality;
    QVariantMap extraInfo;
    std::chrono::milliseconds longestAge = 5min;
    const char* viewer = "";
  } cases[] = {{"video", "film", "mp4", {}},
               {"quality", "next", "hd2", {}},
               {"language", "next", "mp4", {{"langcode", "en"}}},
               {"too late", "next", "mp4", {}, 0ms},
               {"viewer", "next", "mp4", {}, 5min, "another"}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    serveNext();
    prepare();
    ASSERT_TRUE(runUntil([&] { return isFetched(nextFilm); }));
    const qsizetype before = requests("/ups/get.json");
    // The limit is static and so shared with the other tests, which is why the usual value is kept
    // and put back at the end of the row.
    const auto usualAge = std::exchange(MXEPrerequestManager::longestAge, row.longestAge);
    // Changed only now, so that the preparation was still made for the empty id.
    viewer.id = row.viewer;
    engine->playWithMirvoVid(row.vid, row.quality, kSchemeSoftwareDecoding, row.extraInfo);
    ASSERT_TRUE(awaitPlaying());
    EXPECT_GT(requests("/ups/get.json"), before);
    EXPECT_EQ(lastHit(), "0");
    MXEPrerequestManager::longestAge = usualAge;
  }
}

TEST_F(Prepared, NothingIsFetchedOfAFilmThatIsRefusedOrOnlyATrial) {
  for (const QVariantMap& more :
       {QVariantMap{{"error", QVariantMap{{"code", -2002}}}},
        QVariantMap{{"trial", QVariantMap{{"type", "time"}, {"time", 10}}}}}) {
    QVariantMap data = next;
    // Adds the refusal or the trial to an otherwise playable answer, so nothing else can be the
    // reason that the film is not fetched.
    data.insert(more);
    answerWith(data);
    const qsizetype before = requests("/ups/get.json");
    prepare();
    // One request is for "film" and one for "next".
    ASSERT_TRUE(runUntil([&] { return requests("/ups/get.json") == before + 2; }));
    // Two more seconds of play give a wrong fetch or a repeated request the time to show up.
    ASSERT_TRUE(awaitPosition(position() + 2));
    EXPECT_FALSE(isFetched(nextFilm));
    EXPECT_EQ(requests("/ups/get.json"), before + 2) << "it is asked for again and again";
  }
}

TEST_F(Prepared, TheFilmOnScreenHasASlowLineForItself) {
  MediaOptions slow = filmOf("red", 30);
  // Noise is hard to compress, so the file really gets big enough for the line to matter.
  slow.more += " -vf noise=alls=60:allf=t -b:v 2M";
  const std::filesystem::path file = mediaFile(slow);
  // The line needs 25 seconds for a film of 30, only 1.2 times the speed of the play, so it has
  // little to spare for a second film.
  server.serve("/slow.mp4", {.file = file, .bytesPerSecond = file_size(file) / 25});
  answer({{"film", dataWith({segmentsStream(urlItem(server.url("/slow.mp4").c_str(), 30))})},
          {"next", next}});
  prepare();
  ASSERT_TRUE(awaitPosition(4));
  // The one request is that of the film on screen. Even the answer for "next" has to wait.
  EXPECT_EQ(requests("/ups/get.json"), 1);
  EXPECT_FALSE(isFetched(nextFilm));
}

}  // namespace
