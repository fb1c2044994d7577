/*
 * Runs the real PreloadManager on a clock that the tests set, inside a cache manager with made-up
 * sources. ask adds films, end sends the notice that ends a film's loading, and sources shows as
 * one string which films have a source and which of them are open. The worker handles notices on
 * its own thread, so the results of end are awaited with become.
 */
#include "media/libnetcache/preload/preload_manager.h"

#include <gmock/gmock.h>

#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/manager/test_doubles.h"
#include "media/libnetcache/preload/playlist_segment.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {
// Films are named by a letter.
class FeedPreloads : public testing::Test {
 protected:
  FeedPreloads() {
    MockPreloadManager* unused = nullptr;
    MVMakers makers = MadeUpMakers(&unused);
    makers.preloadManager = [this](IMVCacheManager& cache) {
      auto made = std::make_unique<PreloadManager>(cache, [this] { return mNowMs * kUsPerMs; });
      mPreloads = made.get();
      return made;
    };
    mCache.setMakers(makers);
    mCache.initManager(mHome.path(), 64, 0, nullptr, 0);
  }
  ~FeedPreloads() override { mCache.finishManager(); }

  static std::string urlOf(char film) { return std::string("http://h/v/") + film + ".mp4"; }

  // One burst.
  void ask(int64_t afterMs, std::string_view films) {
    mNowMs += afterMs;
    for (const char film : films) {
      // Times 1 ms apart are near enough for one burst, and still tell its tasks apart.
      ++mNowMs;
      const int32_t id = mCache.addPreloadTask(urlOf(film), 4000);
      ASSERT_GE(id, 0) << film;
      mSources[film] = std::static_pointer_cast<MadeUpSource>(mCache.getSource(id));
    }
  }
  void end(char film) {
    MVMessage notice(MV_NOTICE_BUFFER_FULL);
    notice.setInt32("source_id", idOf(film));
    mSources[film]->notify(notice);
  }
  int32_t play(char film) { return mCache.createFromUri(SliceUri(urlOf(film), 1), nullptr); }
  int32_t idOf(char film) { return mSources[film]->request.sourceId; }

  // The films that have a source; capitals for the open ones.
  std::string sources() {
    std::string films;
    for (const auto& [film, source] : mSources) {
      // Compares the source and not only the id, which may belong to another film by now.
      if (mCache.getSource(idOf(film)) == source) films += source->isOpen ? film - 'a' + 'A' : film;
    }
    return films;
  }
  testing::AssertionResult become(std::string_view films) {
    if (support::waitUntil([&] { return sources() == films; })) return testing::AssertionSuccess();
    return testing::AssertionFailure() << sources();
  }

  support::TempHome mHome;
  std::atomic<int64_t> mNowMs{1000};
  CMVCacheManager& mCache = CMVCacheManager::getInstance();
  PreloadManager* mPreloads = nullptr;
  std::map<char, std::shared_ptr<MadeUpSource>> mSources;
};

TEST_F(FeedPreloads, RunOneByOneAndTheLastThreeStayOpen) {
  ask(0, "abcde");
  EXPECT_EQ(sources(), "Abcde");
  EXPECT_EQ(mCache.addPreloadTask(urlOf('b'), 4000), -1);
  const std::pair<char, const char*> steps[] = {
      {'a', "ABcde"}, {'b', "ABCde"}, {'c', "ABCDe"}, {'d', "BCDE"}, {'e', "CDE"}};
  // With d the finished list would hold four, so a is released; with e it is b's turn.
  for (const auto& [film, after] : steps) {
    end(film);
    end(film);  // loaders tell it in more than one way
    ASSERT_TRUE(become(after));
  }
}

TEST_F(FeedPreloads, ALaterBurstGoesFirstAndWhatFallsOffIsReleased) {
  ask(0, "abcde");
  // f drops a and starts; g and h go ahead of b to d, and e becomes the sixth in the waiting list
  // and falls off.
  ask(150, "fgh");
  EXPECT_EQ(sources(), "AbcdFgh");
  end('f');
  EXPECT_TRUE(become("AbcdFGh"));
  // After 61 s g has run too long and is dropped into the finished list, h and b to d have waited
  // too long and are released, and the new e starts.
  ask(61'000, "e");
  EXPECT_TRUE(become("AEFG"));
}

TEST_F(FeedPreloads, LetGoOfWhatAPlayerHasTaken) {
  ask(0, "abcd");
  EXPECT_EQ(play('b'), idOf('b'));
  // Taking the running a frees its place for c, as b has left the waiting list and isn't opened.
  EXPECT_EQ(play('a'), idOf('a'));
  EXPECT_TRUE(become("AbCd"));
  mPreloads->clearAll();
  EXPECT_TRUE(become("Ab"));
}

TEST_F(FeedPreloads, DoNotMistakeANewSourceForAFinishedOneWithItsId) {
  ask(0, "abcde");
  for (const char film : {'a', 'b', 'c'}) end(film);
  ASSERT_TRUE(become("ABCDe"));
  mCache.releaseSource(play('a'), 0);
  ask(0, "f");
  // f now has the id that a had in the finished list. Were it still there, the end of d would
  // release f.
  ASSERT_EQ(idOf('f'), idOf('a'));
  end('d');
  ASSERT_TRUE(become("BCDEf"));
  end('e');
  EXPECT_TRUE(become("CDEF"));
}

TEST_F(FeedPreloads, RefuseToLoadNothing) {
  EXPECT_EQ(mCache.addPreloadTask(urlOf('a'), 0), -1);
  // The key is there without a number, so the default size doesn't apply.
  EXPECT_EQ(mPreloads->addPreloadTaskWithHeader(urlOf('a'), "preload_size=x"), -1);
  EXPECT_EQ(mCache.getSource(0), nullptr);
}

TEST(SegmentAt, FindsTheSegmentOfASecond) {
  // 10.9 counts as 10, so second 10 is already in b.
  const std::string list =
      "#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10.9,\na.ts\n#EXTINF:10,\nb.ts\n#EXT-X-ENDLIST\n";
  const struct {
    std::string text;
    int32_t second;
    const char* segment;
  } cases[] = {{list, 9, "http://h/v/a.ts"},
               {list, 10, "http://h/v/b.ts"},
               {list, 500, "http://h/v/b.ts"},
               {"#EXTM3U\n#EXT-X-ENDLIST\n", 0, ""},
               {"<html>\n", 0, ""}};
  for (const auto& c : cases)
    EXPECT_EQ(SegmentAt(c.text, "http://h/v/list.m3u8", c.second), c.segment) << c.second;
}
}  // namespace
