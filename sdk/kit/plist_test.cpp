/*
 * Writes and reads property lists in temporary folders. The tests cover round trips of each kind,
 * what is saved from a cut file, a write that fails for lack of room, and input that must be
 * refused.
 */
#include "sdk/kit/plist.h"

#include <gtest/gtest.h>

#include <QDateTime>
#include <QFile>
#include <QPoint>
#include <QTemporaryDir>

#include <limits>

#include "tests/support/full_disk.h"

TEST(Plist, KeepsEveryKindOfValue) {
  const QTemporaryDir folder;
  const QString path = folder.filePath("settings.plist");
  // The values sit at the edges: text with markup and outer spaces, an empty text that must not
  // vanish, a number beyond the signed range, bytes with a zero among them and an empty list.
  const QVariantMap settings = {
      {"text", "  <a> & \"b\"\n\t中文 "},
      {"empty", ""},
      {"negative", qlonglong(-5)},
      {"largest", std::numeric_limits<qulonglong>::max()},
      {"count", QVariant::fromValue(int64_t{1} << 40)},
      {"real", 0.1},
      {"flag", false},
      {"date", QDateTime::fromSecsSinceEpoch(1700000000, Qt::UTC)},
      {"data", QByteArray("\0\xff", 2)},
      {"list", QVariantList{true, QVariantMap{{"inner", "value"}}, QVariantList{}}},
  };
  ASSERT_TRUE(kit::writePlist(path, settings));
  EXPECT_EQ(kit::readPlist(path), settings);

  // Neither has a property list form. The last check shows that the failed writes left the file as
  // it was.
  for (const QVariant& bad : {QVariant(), QVariant(QPoint())}) {
    EXPECT_FALSE(kit::writePlist(path, QVariantMap{{"bad", bad}})) << bad.typeName();
  }
  EXPECT_EQ(kit::readPlist(path), settings);
}

TEST(Plist, GivesTheWholeValuesBeforeTheDamage) {
  const QTemporaryDir folder;
  QFile file(folder.filePath("file.plist"));
  ASSERT_TRUE(file.open(QIODevice::WriteOnly));
  // The text ends inside the value of b, so b is dropped, while a and the map and list around it
  // survive.
  file.write("<plist><array><dict><key>a</key><string>one</string><key>b</key><string>tw");
  file.close();
  EXPECT_EQ(kit::readDamagedPlist(file.fileName()), QVariantList{(QVariantMap{{"a", "one"}})});
}

TEST(Plist, KeepsTheOldFileOnAFullDisk) {
  const QTemporaryDir folder;
  const QString path = folder.filePath("settings.plist");
  ASSERT_TRUE(kit::writePlist(path, "old"));
  // The write must report its failure and leave the old text readable.
  EXPECT_FALSE(support::onFullDisk(10, [&] { return kit::writePlist(path, "new"); }));
  EXPECT_EQ(kit::readPlist(path), "old");
}

TEST(Plist, RefusesMalformedFiles) {
  const QTemporaryDir folder;
  // Far beyond the nesting limit: the reader has to stop with an error before its recursion uses
  // up the stack.
  const QByteArray deep = "<plist>" + QByteArray("<array>").repeated(200'000);
  // Besides wrong structure and an unknown kind, the last text holds one whole value in a list
  // that never ends; readPlist() must not return even that.
  for (const char* text : {
           deep.constData(),
           "",
           "text",
           "<plist/>",
           "<plist><dict><key>a</key></dict></plist>",
           "<plist><dict><string>a</string><true/></dict></plist>",
           "<plist><dict><key>a</key><colour/></dict></plist>",
           "<plist><array><true/>",
       }) {
    QFile file(folder.filePath("file.plist"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(text);
    file.close();
    EXPECT_FALSE(kit::readPlist(file.fileName()).isValid()) << text;
  }
  EXPECT_FALSE(kit::readPlist(folder.filePath("missing")).isValid());
}
