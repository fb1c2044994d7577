/*
 * Checks the records without a daemon or a service: how one episode's event changes the state of
 * its show, how finished videos become local cards, how answers become numbered cards, and when
 * the player's information keeps its card list. Tasks are built in memory by a helper, and the
 * service's answers are written out as literals.
 */
#include <gmock/gmock.h>

#include "app/DownloadCenter/records/task_states.h"
#include "app/DownloadCenter/records/video_play_info.h"

namespace {

using namespace task_states;

// The number doubles as the title, so tests can look videos up by it. Videos hold their task
// weakly, so the caller must keep the returned pointer.
TaskPtr showWith(const QList<std::pair<QString, QString>>& episodes) {
  const auto task = std::make_shared<DownloadTaskItem>(DownloadTaskItem::kShow);
  for (const auto& [seq, state] : episodes) {
    const auto video = std::make_shared<VideoItem>();
    video->task = task;
    video->title = video->seq = seq;
    video->state = state;
    task->videos << video;
  }
  return task;
}

TEST(TaskStates, AShowTakesTheStateOfItsLastEpisodeThatRanksHigher) {
  const struct {
    const char* event;
    QString second, third, expected;
  } cases[] = {{"DL_SUCCEEDED", kPaused, kDownloading, kDownloading},
               {"DL_WAITING", kFailed, kPaused, kPaused},
               {"DL_MEDIA_MERGE_FAILED", kFinished, kDownloading, kFailed},
               {"DL_SUCCEEDED", kFinished, kFinished, kFinished}};
  for (const auto& c : cases) {
    // The event concerns the first episode, whose own state starts empty; the other two supply the
    // competing states.
    const TaskPtr task = showWith({{"1", ""}, {"2", c.second}, {"3", c.third}});
    showTaskState(*task, *task->videos[0], downloadState(c.event));
    EXPECT_EQ(task->taskState(), c.expected) << c.event;
  }
}

TEST(LocalCardList, ListsFinishedEpisodesByNumber) {
  const TaskPtr task = showWith({{"10", kFinished}, {"2", kPaused}, {"3", kFinished}});
  VideoPlayInfo info;
  info.parseLocalAllVideo(task->videos[0].get());
  EXPECT_EQ(info.localVideoList->total, 2);
  // Episodes 3 and 10 become cards 0 and 1, so 10 follows 3 although it stands first in the task.
  // Nothing follows 10, and the paused 2 has no card.
  EXPECT_EQ(info.localVideoList->getNextCard("3"), task->videos[0]);
  EXPECT_FALSE(info.localVideoList->getNextCard("10"));
  EXPECT_FALSE(info.localVideoList->getNextCard("2"));
}

TEST(MPCardsInfo, NumbersEpisodesByTheirPlaceOnTheirPage) {
  const QVariantList items{
      QVariantMap{{"videoid", "a"}}, 7,
      QVariantMap{{"videoid", "c"}, {"download_status", QVariantList{"DISABLED", "VIP_ALLOW"}}}};
  MPCardsInfo cards;
  cards.parseShowsVideos({{"total", 81}, {"results", items}}, 2, 40);
  // The total came as a number, so the page was refused; the same page with a text is taken below.
  EXPECT_TRUE(cards.listMPCard.isEmpty());
  cards.parseShowsVideos({{"total", "81"}, {"results", items}}, 2, 40);
  EXPECT_EQ(cards.countPage, 3);
  // Page 2 starts at 41, and the 7, being no dictionary, leaves 42 empty.
  EXPECT_EQ(cards.listMPCard.keys(), (QList{41, 43}));
  EXPECT_EQ(cards.getCurrentCard("c")->operationLimit, "VIP_ALLOW");
}

TEST(VideoPlayInfo, KeepsItsCardsOnlyWithinOneShow) {
  const QString answer = R"({"data":{"video":{"id":7,"seconds":12},"show":{"encodeid":"%1"},
      "dvd":{"audiolang":[{"lang":"粤语","langcode":"yue","vid":"y"},{"lang":"普通话","langcode":"p","vid":"p"}]},
      "stream":[{"audio_lang":"yue","stream_type":"mp4hd"},{"audio_lang":"guoyu","stream_type":"mp4hd"},
                {"audio_lang":"en","stream_type":"cmaf4hd"}]}})";
  VideoPlayInfo info;
  info.oldShowEncodeid = "s";
  info.cardList.emplace();
  info.parseOnlineVideo(answer.arg("s"));
  EXPECT_TRUE(info.cardList);
  EXPECT_EQ(info.onlineVideoInfo->numid, "7");
  EXPECT_TRUE(info.onlineVideoInfo->during.isNull());
  EXPECT_EQ(info.onlineVideoInfo->qualityDic.keys(), (QStringList{"guoyu", "yue"}));
  // Of the two audio languages, only the one whose code, yue, has a stream is expected here.
  EXPECT_EQ(info.onlineVideoInfo->langArray, QStringList{"粤语"});
  EXPECT_EQ(info.getProjVideoStream("mp4", "粤语")["audio_lang"], "yue");

  info.parseOnlineVideo(answer.arg("other"));
  EXPECT_FALSE(info.cardList);
  // An error answer has to clear the previous video's information and leave its code behind.
  info.parseOnlineVideo(R"({"data":{"error":{"code":-1}}})");
  EXPECT_FALSE(info.onlineVideoInfo);
  EXPECT_EQ(info.errorCode.toInt(), -1);
}

}  // namespace
