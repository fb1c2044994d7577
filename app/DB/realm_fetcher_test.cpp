/*
 * Drives the fetcher and the page records against an actual database file and compares what comes
 * back, often as a string of video ids in the order of the history. The tests of damaged files
 * work on threads that they join before going on, so that the file is next opened over another
 * connection. The last test needs no database and checks how the service's answer is mapped.
 */
#include "app/DB/realm_fetcher.h"

#include <gtest/gtest.h>

#include <QDateTime>
#include <QDir>
#include <QThreadPool>

#include <thread>

#include "app/ComponentCenter/settings/file_helper.h"
#include "app/DB/database.h"
#include "app/DB/page_records.h"
#include "app/DB/play_log_item_model.h"
#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr int kDay = 24 * 3600;

// Items get a title, as localRecordsWithCount leaves out untitled records, and the present time,
// which `age` sets back by seconds. `home` is new for each test, while the fetcher is one shared
// object.
struct Database : testing::Test {
  static NUVPlayLogItemModel item(const QString& video, const QString& show = {}, int tp = 0,
                                  int age = 0) {
    NUVPlayLogItemModel made;
    made.videoid = video;
    made.videoTitle = made.showName = "title";
    made.showid = show;
    made.tp = tp;
    made.cg = "drama";
    made.lastUpdateTimestamp = QDateTime::currentSecsSinceEpoch() - age;
    return made;
  }
  static std::string videos(const QList<NUVLocalPlayRecord>& records) {
    std::string ids;
    for (const auto& record : records) ids += record.videoid.toStdString() + ";";
    return ids;
  }
  static QByteArray file() {
    return NUVFileHelper::dataFromApplicationSupportWithFileName("default.realm").value();
  }
  void add(const NUVPlayLogItemModel& item) {
    fetcher.addOrUpdateLocalPlayerRecordWithPlayLogModel(item);
  }
  std::string history() { return videos(fetcher.localRecordsWithCount(0)); }

  support::TempHome home;
  NUVRealmFetcher& fetcher = *NUVRealmFetcher::sharedInstance();
};

TEST_F(Database, GivesAPlayBackInSecondsAndWithoutItsPassword) {
  NUVPlayLogItemModel played = item("it's");
  // 90,500 ms of a 100 s video resume at second 90 and make 90 percent, both rounded down. The
  // empty subtitle and the unset albumid must come back as empty and null.
  played.currentTime = "90500";
  played.duration = 100;
  played.subtitle = "";
  played.playParam = {{"scm", "a.b"}, {"password", "secret"}};
  add(played);
  const auto back =
      NUVPlayLogItemModel::initWithLocalPlayRecord(fetcher.localRecordsWithCount(1).value(0));
  EXPECT_EQ(back.videoid, "it's");
  EXPECT_EQ(back.lastUpdateTimestamp, played.lastUpdateTimestamp);
  EXPECT_EQ(back.resumePoint(), 90);
  EXPECT_EQ(back.playpercent, 90);
  EXPECT_EQ(back.playParam, (QVariantMap{{"scm", "a.b"}}));
  EXPECT_TRUE(back.albumid.isNull());
  EXPECT_FALSE(back.subtitle.isNull());
}

TEST_F(Database, KeepsOneRecordForAVideoAndOneForAWholeShow) {
  // The second "a" replaces the first and moves ahead of clip. e2 replaces e1, as both stand for
  // the same show, but clip, with tp 2, stays. c and d have an empty show id and so don't replace
  // each other. Eight adds leave six records.
  for (const auto& played :
       {item("a"), item("b", ""), item("e1", "show", 1), item("clip", "show", 2), item("a"),
        item("e2", "show", 1), item("c", "", 1), item("d", "", 1)}) {
    add(played);
  }
  EXPECT_EQ(history(), "d;c;e2;a;clip;b;");
  // This item has tp 0 and the record tp 1; the same video id is enough.
  fetcher.deleteLocalPlayerRecordWithPlayLogModel(item("d", ""));
  fetcher.deleteLocalPlayerRecordWithPlayLogModel(item("none"));
  fetcher.deleteLocalPlayerRecordWithPlayLogModel(item("clip", "show", 2));
  EXPECT_EQ(history(), "c;e2;a;b;");
}

TEST_F(Database, ForgetsWhatIsOld) {
  // "week" sits right on the limit of 7 days and drops out of the shows but not the history;
  // "month" is one second past its 30 days. The last item has no video.
  for (const auto& played :
       {item("new", "1", 1), item("week", "2", 1, 7 * kDay), item("clip", "3", 2, 9),
        item("month", "4", 1, 30 * kDay + 1), item({})}) {
    add(played);
  }
  EXPECT_EQ(videos(fetcher.localShowRecordsWithCount(20, "drama").value()), "new;");
  EXPECT_FALSE(fetcher.localShowRecordsWithCount(20, ""));
  fetcher.cleanInvalidLocalRecords();
  // The cleaning runs on the pool; without the wait the check could come before it.
  QThreadPool::globalInstance()->waitForDone();
  EXPECT_EQ(history(), "new;clip;week;");
}

TEST_F(Database, RemembersTheSubtitlesOfAFile) {
  // A delay set before there is a record must not create one.
  fetcher.updateSubtitleOffset(7, "film");
  EXPECT_TRUE(fetcher.subtitlesPathForFileTitle("film").isNull());
  fetcher.addOrUpdateLocalFilePlayWithTitle("film", "a.ass");
  fetcher.updateSubtitleOffset(1500.9f, "film");
  EXPECT_EQ(fetcher.subtitleOffsetForFilePath("film"), 1500);
  fetcher.addOrUpdateLocalFilePlayWithTitle("film", "b.ass");
  EXPECT_EQ(fetcher.subtitlesPathForFileTitle("film"), "b.ass");
  EXPECT_EQ(fetcher.subtitleOffsetForFilePath("film"), 0);
}

TEST_F(Database, KeepsOnePageRecordForAChannel) {
  EXPECT_FALSE(db::updatePageRecord({"精选", "{}", 1, 2}));
  EXPECT_FALSE(db::hasPageRecord("精选"));
  db::savePageRecord({"精选", "old", 1, 1});
  EXPECT_TRUE(db::updatePageRecord({"精选", "new", 5, 2}));
  const RLMCMSData page = db::pageRecord("精选").value();
  EXPECT_EQ(std::tie(page.jsonData, page.updateTimeStamp, page.savedPage), std::tuple("new", 5, 2));
  add(item("a"));
  db::removeAllPageRecords();
  EXPECT_FALSE(db::hasPageRecord("精选"));
  EXPECT_EQ(history(), "a;");
}

TEST_F(Database, ReplacesADamagedFileAndGoesOnInTheOneOfALaterVersion) {
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("default.realm");
  ASSERT_TRUE(WriteWholeFile(path.toStdString(), std::string(5000, 'x')));
  // A thread has a connection of its own, like another run of the program.
  std::thread([&] {
    fetcher.setup();
    add(item("a"));
    EXPECT_EQ(history(), "a;");
    db::write("PRAGMA user_version = 1000", {});
    for (const char* table :
         {"NUVLocalPlayRecord", "NUVLocalFilePlayRecord", "NUVFilmTrackRecord", "RLMCMSData"}) {
      // The column takes no null but has a default, so an insert works only if it leaves the
      // column out instead of filling it with null.
      const QString later = "ALTER TABLE %1 ADD COLUMN later TEXT NOT NULL DEFAULT 'new'";
      EXPECT_TRUE(db::write(later.arg(table), {}));
    }
  }).join();

  fetcher.setup();
  add(item("b"));
  EXPECT_EQ(history(), "b;a;");
  fetcher.addOrUpdateLocalFilePlayWithTitle("film", "a.ass");
  EXPECT_EQ(fetcher.subtitlesPathForFileTitle("film"), "a.ass");
  for (const int track : {3, 4}) fetcher.saveTracksOfFilm("film", {.soundTrack = track});
  EXPECT_EQ(fetcher.tracksOfFilm("film").soundTrack, 4);
  db::savePageRecord({"精选", "{}", 1, 1});
  EXPECT_TRUE(db::hasPageRecord("精选"));
  // setup() must leave the higher version number as it is.
  EXPECT_EQ(db::select("PRAGMA user_version")[0][0], 1000);
}

TEST_F(Database, TakesOverWhatCanBeReadOfAFileWithoutItsEndAndKeepsIt) {
  const auto path = NUVFileHelper::applicationSupportFileAppendingFilename("default.realm");
  std::thread([&] {
    // Ids of 1000 characters and more spread the rows over many pages of the file, so that cutting
    // it in half leaves some of them whole.
    for (int i = 0; i < 100; ++i) add(item(QString(1000, 'a') + QString::number(i)));
    fetcher.addOrUpdateLocalFilePlayWithTitle("film", "a.ass");
    fetcher.saveTracksOfFilm("film", {.soundTrack = 3});
    // Other versions of the program have other columns.
    EXPECT_TRUE(db::write("ALTER TABLE NUVFilmTrackRecord DROP COLUMN offeredSubtitles", {}));
    EXPECT_TRUE(db::write("ALTER TABLE NUVLocalPlayRecord ADD COLUMN later TEXT", {}));
  }).join();
  const QByteArray whole = file();
  std::filesystem::resize_file(path.toStdString(), whole.size() / 2);
  std::thread([&] {
    fetcher.setup();
    EXPECT_GT(fetcher.localRecordsWithCount(0).size(), 20);
    EXPECT_EQ(fetcher.subtitlesPathForFileTitle("film"), "a.ass");
    EXPECT_EQ(fetcher.tracksOfFilm("film").soundTrack, 3);
    add(item("new"));
    EXPECT_EQ(videos(fetcher.localRecordsWithCount(1)), "new;");
  }).join();
  const QStringList kept = QDir(QFileInfo(path).path()).entryList({"default.realm.damaged-*"});
  ASSERT_EQ(kept.size(), 1);
  EXPECT_EQ(NUVFileHelper::dataFromApplicationSupportWithFileName(kept[0]),
            whole.first(whole.size() / 2));
}

TEST(PlayLog, IsReadFromTheServicesAnswerAndStartsAFinishedVideoAnew) {
  // For a video of 600 s, 120,000 is far past the end and is read as milliseconds, giving 120; 610
  // is just past it and counts as the end, giving 0. Without a duration there is nothing to
  // compare with, so 120,000 stays. 101 percent also starts anew.
  const struct {
    int point, duration, percent, resumed;
  } cases[] = {{120, 600, 20, 120},   {599, 600, 99, 0},       {120, 0, 0, 120},
               {120, 600, 101, 0},    {120'000, 600, 20, 120}, {610, 600, 99, 0},
               {599'000, 600, 99, 0}, {120'000, 0, 0, 120'000}};
  for (const auto& c : cases) {
    const QVariantMap entry{
        {"point", c.point}, {"duration", c.duration}, {"playpercent", c.percent}};
    const auto model = NUVPlayLogDataModel::initWithDictionary({{"results", QVariantList{entry}}});
    EXPECT_EQ(model.value().results.value(0).resumePoint(), c.resumed) << &c - cases;
  }
  // An answer without "results" is still valid; one where it is a text is not.
  EXPECT_TRUE(NUVPlayLogDataModel::initWithDictionary({}));
  EXPECT_FALSE(NUVPlayLogDataModel::initWithDictionary({{"results", "none"}}));
}

}  // namespace
