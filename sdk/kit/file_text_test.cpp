/*
 * Checks that files stay reachable through text, whatever bytes their names hold, and that what a
 * viewer names becomes a path or an address.
 */
#include <gtest/gtest.h>

#include <QDir>

#include "common/osal/whole_file.h"
#include "sdk/kit/file_text.h"
#include "tests/support/temp_folder.h"

TEST(FileText, LeadsToFilesWhoseNamesAreNotUtf8) {
  const support::TempHome folder;
  // The first two names look the same as text, so their links must not clash; each file holds its
  // own name to show which one was reached. "50%41.mp4" would become "50A.mp4" if it were decoded
  // twice.
  for (const char* name : {"caf\xe9.mp4", "caf\xe8.mp4", "50%.mp4", "50%41.mp4", "第1集.mp4"}) {
    const std::string path = folder.path() / name;
    ASSERT_TRUE(WriteWholeFile(path, name));
    const QByteArray encoded = QByteArray::fromStdString(path).toPercentEncoding("/");
    const QString fromUrl = kit::pathOfUrl(QUrl::fromEncoded("file://" + encoded));
    EXPECT_EQ(ReadWholeFile(fromUrl.toStdString()), name);
    EXPECT_EQ(kit::textOfPath(path.c_str()), fromUrl);
    EXPECT_TRUE(fromUrl.endsWith(".mp4") && !fromUrl.contains(QChar::ReplacementCharacter));
  }
  EXPECT_EQ(kit::pathOfUrl(QUrl("http://host/50%25.mp4")), "");
}

TEST(FileText, NamesAFilmByItsPathOrAddress) {
  const std::pair<const char*, QString> cases[] = {
      {"File:///films/a%20b.mp4", "/films/a b.mp4"},
      {"file:/films/a.mp4", "/films/a.mp4"},
      {"/films/50%25#1.mp4", "/films/50%25#1.mp4"},
      {"a.mp4", QDir::current().filePath("a.mp4")},
      {"HTTP://Host/A.mp4?b=%25", "http://Host/A.mp4?b=%25"},
  };
  for (const auto& [named, address] : cases) EXPECT_EQ(kit::filmAddress(named), address) << named;
}
