/*
 * Tests the settings and the file helper together on real files in a temporary home. Most checks
 * change a setting and then read the file through onDisk(), which carries out a waiting write
 * first and so needs no pause. Others look at damaged and older files, at the tokens, and at the
 * order of writes when the disk is slow or the program ends.
 */
#include "app/ComponentCenter/settings/data_manager.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTest>

#include <algorithm>
#include <future>

#include "app/ComponentCenter/settings/file_helper.h"
#include "common/osal/product_folders.h"
#include "sdk/kit/plist.h"
#include "sdk/values/safe_value.h"
#include "tests/support/temp_folder.h"

namespace {

constexpr char kFile[] = "UserDefaults.plist";

struct Settings : testing::Test {
  // value() throws when the file is missing or holds no dictionary, which fails the test.
  static QVariantMap onDisk() {
    return NUVFileHelper::mutableDictionaryFromApplicationSupportWithFileName(kFile).value();
  }

  support::TempHome home;
  // No bus answers at this address, so the tokens live in memory and the tests do not touch the
  // real keyring of whoever runs them.
  support::ScopedVariable noKeyring{"DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent"};
};

TEST_F(Settings, AreOnDiskAfterEachChange) {
  THDataManager settings;
  settings.importWithObject(60, "volume");
  settings.importWithObject("", "empty");
  settings.importWithObject("hd2", "quality");
  // An absent value removes "quality", whereas the empty text above is a value and stays. The null
  // key below changes nothing.
  settings.importWithObject({}, "quality");
  settings.importWithObject(1, QString());
  EXPECT_EQ(onDisk(), (QVariantMap{{"volume", 60}, {"empty", ""}}));
  EXPECT_TRUE(isPresent(THDataManager().exportWithObjectForKey("empty")));
}

TEST_F(Settings, GoOnBeingSavedBesideAValueThatNoFileCanHold) {
  // The null is tried both as the value itself and inside a list, since either makes the entry
  // unfit for the file.
  for (const QVariant& odd : {JsonNull::value(), QVariant(QVariantList{JsonNull::value()})}) {
    THDataManager settings;
    settings.importWithObject(odd, "odd");
    settings.importWithObject(odd.typeName(), "later");
    EXPECT_EQ(settings.exportWithObjectForKey("odd"), odd);
    EXPECT_EQ(onDisk(), (QVariantMap{{"later", odd.typeName()}}));
  }
}

TEST_F(Settings, KeepWhatStandsBeforeADamage) {
  const std::filesystem::path file = FolderPath(ProductFolder::kData) / kFile;
  ASSERT_TRUE(kit::writePlist(QString::fromStdString(file),
                              QVariantMap{{"quality", "hd2"}, {"volume", QString(500, '6')}}));
  // The cut takes the end of the file and part of the 500 digits. "quality" sorts before "volume"
  // in the map and so survives.
  resize_file(file, file_size(file) - 300);
  EXPECT_EQ(THDataManager().exportWithObjectForKey("quality"), "hd2");
  // Loading has already saved the salvaged rest under the usual name, and the damaged file stays
  // beside it under another.
  EXPECT_EQ(onDisk(), (QVariantMap{{"quality", "hd2"}}));
  const std::filesystem::directory_iterator files(file.parent_path());
  EXPECT_TRUE(std::ranges::any_of(files, [](const auto& each) {
    return each.path().filename().string().starts_with("UserDefaults.plist.damaged-");
  }));
}

TEST_F(Settings, MoveInFromTheOlderPlaceAndLeaveTheirTokensOutOfEveryFile) {
  const QString older = NUVFileHelper::homeDirectoryAppendingFilename(kFile);
  ASSERT_TRUE(kit::writePlist(older, QVariantMap{{"user_id", "7"}, {"user_stoken", "PLANTED"}}));
  // With a damaged file in the current place, loading has to set it aside before the older one can
  // move in.
  NUVFileHelper::saveDataToApplicationSupport("damaged", kFile);

  THDataManager settings;
  settings.importWithObject("PLANTED TOO", "user_mvtk");
  settings.importWithObject(true, "user_autoLogin");
  EXPECT_FALSE(QFile::exists(older));
  EXPECT_EQ(onDisk(), (QVariantMap{{"user_id", "7"}, {"user_autoLogin", true}}));
  EXPECT_EQ(settings.exportWithObjectForKey("user_stoken"), "PLANTED");
  settings.importWithObject({}, "user_stoken");
  EXPECT_FALSE(settings.exportWithObjectForKey("user_stoken").isValid());
}

TEST_F(Settings, TellWhenTheTokensAreKnownAndKeepOneThatWasGivenMeanwhileAsBytes) {
  THDataManager settings;
  QObject context;
  int calls = 0;
  // This context is destroyed at the end of the statement, before the event loop runs, so its
  // function must not be called.
  settings.whenTokensAreKnown(std::make_unique<QObject>().get(), [] { FAIL(); });
  settings.whenTokensAreKnown(&context, [&] { ++calls; });
  // Given while the keyring is still being asked: the later answer must not replace it.
  settings.importWithObject(QByteArray("令牌"), "user_ptoken");
  EXPECT_EQ(calls, 0);
  ASSERT_TRUE(QTest::qWaitFor([&] { return calls > 0; }, 30'000));
  // Ten is added so that the sum tells the calls apart: 1 + 10 = 11 means that each function ran
  // once.
  settings.whenTokensAreKnown(&context, [&] { calls += 10; });
  ASSERT_TRUE(QTest::qWaitFor([&] { return calls > 10; }, 30'000));
  EXPECT_EQ(calls, 11);
  EXPECT_EQ(settings.exportWithObjectForKey("user_ptoken"), "令牌");
}

TEST_F(Settings, FilesComeBackAsSavedAndStayInTheirFolder) {
  NUVFileHelper::archiveObjectToApplicationSupport(QStringList{"正\a片", "b"}, "history");
  // The control character, which the file cannot hold, is gone, and the list of texts comes back
  // as a list of values.
  EXPECT_EQ(NUVFileHelper::unarchivedObjectFromApplicationSupportWithFileName("history"),
            (QVariantList{"正片", "b"}));
  NUVFileHelper::saveDataToApplicationSupport("x", "../outside");
  EXPECT_FALSE(std::filesystem::exists(home / "outside"));
  EXPECT_FALSE(NUVFileHelper::dataFromApplicationSupportWithFileName("missing"));
}

TEST_F(Settings, ChangedJustBeforeTheProgramEndsAreWritten) {
  const auto changeAndQuit = [] {
    // Keeps the queue busy for 300 ms, so the setting is still waiting when the application object
    // is destroyed. _exit() skips static destructors, so the write has to be done by then.
    NUVFileHelper::writeLater([] { QTest::qSleep(300); });
    THDataManager().importWithObject(60, "volume");
    std::destroy_at(qApp);
    _exit(0);
  };
  EXPECT_EXIT(changeAndQuit(), testing::ExitedWithCode(0), "");
  EXPECT_EQ(onDisk(), (QVariantMap{{"volume", 60}}));
}

TEST_F(Settings, ABusyDiskHoldsBackNeitherAReaderOfAnotherFileNorAllValuesOfADrag) {
  std::promise<void> disk;
  // Blocks the queue until the promise is fulfilled, so what is written before that is written by
  // a reader.
  NUVFileHelper::writeLater([isFree = disk.get_future().share()] { isFree.wait(); });
  int writes = 0;
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename("drag");
  for (int i = 0; i < 100; ++i) NUVFileHelper::replaceLater(path, [&] { ++writes; });
  THDataManager settings;
  for (int volume = 0; volume <= 100; ++volume) settings.importWithObject(volume, "volume");
  // The reader writes the settings itself, and only the newest of the 101 volumes. The writes for
  // "drag" go on waiting.
  EXPECT_EQ(onDisk(), (QVariantMap{{"volume", 100}}));
  EXPECT_EQ(writes, 0);
  disk.set_value();
  NUVFileHelper::finishReplacing(path);
  // The 100 requests for one path end in a single write, whether the queue or this thread got to
  // it first.
  EXPECT_EQ(writes, 1);
}

}  // namespace
