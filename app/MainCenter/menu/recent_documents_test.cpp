#include "app/MainCenter/menu/recent_documents.h"

#include <QStandardPaths>

#include <gmock/gmock.h>

#include "common/osal/whole_file.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// As the desktop's own library writes it.
constexpr char kOfOthers[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<xbel version="1.0"
      xmlns:bookmark="http://www.freedesktop.org/standards/desktop-bookmarks"
      xmlns:mime="http://www.freedesktop.org/standards/shared-mime-info">
  <bookmark href="file:///letter.txt" added="2026-01-02T03:04:05Z" modified="2026-01-02T03:04:05Z" visited="2026-01-02T03:04:05Z">
    <info><metadata owner="http://freedesktop.org">
      <mime:mime-type type="text/plain"/>
      <bookmark:applications>
        <bookmark:application name="Editor" exec="&apos;editor %u&apos;" modified="2026-01-02T03:04:05Z" count="1"/>
      </bookmark:applications>
    </metadata></info>
  </bookmark>
</xbel>)";

std::filesystem::path listFile() {
  return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation).toStdString() +
         "/recently-used.xbel";
}

std::string listed() { return ReadWholeFile(listFile()).value_or(""); }

TEST(RecentDocuments, ClearingTakesOnlyOurOwn) {
  ASSERT_TRUE(WriteWholeFile(listFile(), kOfOthers));
  RecentDocuments::note(QUrl::fromLocalFile("/films/a b.mp4"));
  EXPECT_THAT(listed(), AllOf(HasSubstr("file:///films/a%20b.mp4"), HasSubstr("video/mp4"),
                              HasSubstr("file:///letter.txt")));
  RecentDocuments::note(QUrl("file:///letter.txt"));
  RecentDocuments::clear();
  EXPECT_THAT(listed(), AllOf(HasSubstr("file:///letter.txt"), HasSubstr("Editor"),
                              Not(HasSubstr("a%20b")), Not(HasSubstr("Mirvo"))));
}

TEST(RecentDocuments, TheListStaysPrivateAndKeepsNoFilmByAddress) {
  remove(listFile());
  for (const char* film : {"file:http://viewer:secret@nas/a.mp4", "file:///a.mp4"}) {
    RecentDocuments::note(QUrl(film));
    EXPECT_EQ(status(listFile()).permissions(), std::filesystem::perms(0600));
  }
  EXPECT_THAT(listed(), AllOf(HasSubstr("file:///a.mp4"), Not(HasSubstr("secret"))));
}

TEST(RecentDocuments, AListThatCannotBeReadIsLeftAlone) {
  ASSERT_TRUE(WriteWholeFile(listFile(), "<xbel"));
  RecentDocuments::note(QUrl("file:///a.mp4"));
  RecentDocuments::clear();
  EXPECT_EQ(listed(), "<xbel");
}

}  // namespace
