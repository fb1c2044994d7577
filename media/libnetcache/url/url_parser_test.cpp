#include <gtest/gtest.h>

#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/url_parser_manager.h"

namespace {
class FileId : public testing::Test {
 protected:
  FileId() {
    mParsers.registerParser(std::make_shared<FileIdUrlParser>());
    mParsers.registerParser(std::make_shared<CdnUrlParser>());
  }

  std::string idOf(const std::string& url) const {
    std::string id = "old";
    const bool found = mParsers.parse(url, &id);
    EXPECT_EQ(found, !id.empty()) << url;
    return id;
  }

  UrlParserManager mParsers;
};

TEST_F(FileId, ComesFromTheFirstParserThatKnowsTheUrl) {
  const std::pair<std::string, std::string> cases[] = {
      {"http://h/fileid/AbC12/seg.ts", "AbC12"},
      {"http://h/FILEID/q9?x=1", "q9"},
      {"http://h/fileid/" + std::string(300, 'x'), std::string(255, 'x')},
      {"http://h/v/a.mp4?x=1&mvfile_id=F7", "F7"},
      {" HTTPS://h/v/path/Video01.MP4?ts_seg_no=12&k=v.w/x", "video01-12"},
      {"http://mirror/token/0300AB.mp4?ccode=1&expire=9", "0300ab"},
      {"http://h/profileid/7/a.mp4?ccode=1", "a"},
      {"http://mirror/only.mp4?ccode=1", "only"},
      {"ftp://h/v/a.mp4", ""},
  };
  for (const auto& [url, id] : cases) EXPECT_EQ(idOf(url), id) << url;
}

// Also of the service's addresses: "film" alone would stand for all that are asked for so.
TEST_F(FileId, IsMadeOfTheAddressWhereThatHasNoUsableName) {
  for (const std::string url :
       {"http://h/fileid/..?ccode=1", "http://h/a?mvfile_id=../../x", "http://h/v/...mp4?ccode=1",
        "http://h/v/a.ts?ts_seg_no=/../..", "http://h/v/w/.mp4", "http://h/v/v1.2/film",
        "http://h/film?ccode=1", "http://h/"})
    EXPECT_EQ(idOf(url), mv_file_id_from_hash(url)) << url;
  EXPECT_EQ(idOf("http://h/fileid/../a.mp4?ccode=1"), "a");
}

TEST_F(FileId, OfAForeignFileIsNotThatOfItsNamesake) {
  const std::string film = idOf("http://a/v/0.ts?vid=123&x");
  EXPECT_EQ(idOf("http://a/v/0.ts?vid=123&x"), film);
  for (const char* other :
       {"http://b/v/0.ts?vid=123&x", "http://a:81/v/0.ts?vid=123&x", "http://a/w/0.ts?vid=123&x",
        "http://a/V/0.ts?vid=123&x", "http://a/v/0.mp4?vid=123&x", "http://a/v/0.ts?vid=124&x"})
    EXPECT_NE(idOf(other), film) << other;
}

TEST_F(FileId, ParsersAreHeldOnceAndCanBeRemoved) {
  EXPECT_EQ(mParsers.registerParser(nullptr), -1);
  EXPECT_EQ(mParsers.registerParser(std::make_shared<FileIdUrlParser>()), 0);
  EXPECT_EQ(mParsers.getParser(2), nullptr);
  mParsers.removeParser(FileIdUrlParser::kId);
  EXPECT_EQ(idOf("http://h/fileid/AbC/seg.ts?ccode=1"), "seg");
  mParsers.clear();
  EXPECT_EQ(idOf("http://h/fileid/AbC/seg.ts"), "");
}

TEST_F(FileId, OfAPlainUrlStaysTheSameFromRunToRun) {
  EXPECT_EQ(mv_file_id_from_hash("http://h/ab.mp4"), "3279395963663038997");
  EXPECT_EQ(mv_file_id_from_hash("http://h/abc.mp4"), "8680784269122538334");
}

TEST_F(FileId, OfAStreamIsItsVidAndType) {
  const std::pair<const char*, const char*> cases[] = {
      {"a.ts?vid=ABCD==&streamtypecode=hd2&x=1", "ABCD-hd2"},
      {"a.ts?vid=ABCD==", "ABCD=="},
      {"a.ts?vid=AB&x=1", ""},
      {"a.ts?vid=A&x=1", "A&x=1"},
      {"a.ts?x=1&streamtypecode=hd2", "NOVID-hd2"},
  };
  for (const auto& [url, key] : cases) EXPECT_EQ(mv_vid_key(url), key) << url;
}
}  // namespace
