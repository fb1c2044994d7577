/*
 * Checks the session helpers at their edges. The queue test uses the real thread, held back by a
 * start hook until the order of events is settled. The impairment test replaces the clock with a
 * counter, which makes its times and scores exact.
 */
#include <gmock/gmock.h>

#include <future>

#include "player/session/base/impair_info.h"
#include "player/session/base/message_dispatcher.h"
#include "player/session/base/session_log.h"
#include "player/session/base/session_utils.h"
#include "player/session/base/timed_event_queue.h"

namespace MirvoPlayerNS {
namespace {

using testing::ElementsAre;

struct Call : TimedEventQueue::Event {
  explicit Call(std::function<void()> function) : body(std::move(function)) {}
  void fire(TimedEventQueue*, int64_t) override { body(); }
  std::function<void()> body;
};

TEST(TimedEventQueue, FiresByDueTimeThenByOrderOfPosting) {
  TimedEventQueue queue;
  std::string fired;
  // The letter is copied into the closure, while fired is shared by reference and written on the
  // queue's thread. It is read only after stop() has joined that thread.
  const auto mark = [&](char name) { return std::make_shared<Call>([&, name] { fired += name; }); };
  EXPECT_EQ(queue.postImmediateEvent(mark('n')), -1);
  std::promise<void> allPosted;
  // The hook holds the thread before its first event, so the result depends on due times and not
  // on how fast the posts are made.
  queue.start("test", [&] { allPosted.get_future().wait(); });
  queue.postEventAtBack(mark('e'));
  queue.postTimedEvent(mark('c'), 5);
  queue.postTimedEvent(mark('d'), 5);
  EXPECT_TRUE(queue.cancelEventById(queue.postTimedEvent(mark('x'), 4)));
  queue.postImmediateEvent(mark('a'));
  queue.postImmediateEvent(mark('b'));
  allPosted.set_value();
  queue.stop(true);
  EXPECT_EQ(fired, "abcde");

  queue.start("again");
  queue.postEventWithDelay(mark('x'), 3'600'000'000);
  queue.stop(false);
  EXPECT_EQ(fired, "abcde");
}

TEST(MessageDispatcher, KeepsOnlyPersistentEntries) {
  MessageDispatcher dispatcher;
  Para para;
  dispatcher.registerCallback(1, kOnPrepared, [](Para&) { return 7; });
  dispatcher.registerCallback(
      1, kOnSeekComplete, [](Para&) { return 8; }, MessageDispatcher::kPersistent);
  std::vector<int> results;
  for (const int code : {kOnPrepared, kOnPrepared, kOnSeekComplete, kOnSeekComplete}) {
    results.push_back(dispatcher.dispatch(1, code, para));
  }
  dispatcher.deleteCallbacks(1);
  results.push_back(dispatcher.dispatch(1, kOnSeekComplete, para));
  EXPECT_THAT(results, ElementsAre(7, -1, 8, 8, -1));
}

TEST(SessionLog, TagsALineAndBlanksItsSecrets) {
  struct Sink : ZlogBase {
    void log(const char* text) override { line = text; }
    int sessionLogId() override { return 0; }
    std::string line;
  } sink;
  playerLogTagged(&sink, 7, kLogInfo, "", "open %s", "http://h/a?sign=abc");
  EXPECT_EQ(sink.line, "[-1][MVPLOG][ZPLAYER][7]:open http://h/a?sign=***");
}

TEST(CommaLists, TreatEmptyPiecesEachInTheirWay) {
  std::vector<int> list;
  splitIntList("1,2,,3,", list);
  EXPECT_THAT(list, ElementsAre(1, 2, 0, 3));
  int entries[] = {7, 8, 9};
  // The fourth piece is ignored because count is 3.
  parseLoadingTimeout("1,,3,4", entries, 3);
  EXPECT_THAT(entries, ElementsAre(1, 8, 3));
}

TEST(ImpairInfo, TellsWhereTheBufferTurned) {
  int64_t now = 0;
  // Each reading adds 1000. The leading level 0 reads nothing, as it equals the assumed start, so
  // 1000 is stamped 1000, the peak 5000 is stamped 3000 and the report reads 6000.
  MVImpairInfo info([&] { return now += 1000; });
  for (const int level : {0, 1000, 3000, 5000, 4000, 6000}) info.updateBufferLevel(level);
  EXPECT_EQ(info.getImpairInfoStr(),
            "maxBufLevelInMs:6000&bufInflectPoints:1000,5000,4000,6000,0&"
            "timeIntervForInflectPoints:0,2000,1000,1000,1000");
  info.addBufferSample(300'000, false);
  // Only 1000 ms after the sample before, so it is dropped.
  info.addBufferSample(1, false);
  info.addBufferSample(0, true);
  EXPECT_EQ(info.bufferLevelsText(), "300000,0");
  // For 300 s and 0 s there is one empty level and a shortfall of 90 / 2 = 45, so 40 * (1 +
  // tanh(-1)) + 60 / 46 = 10.8406.
  EXPECT_EQ(info.healthScoresText(), "100,10.8406");
}

}  // namespace
}  // namespace MirvoPlayerNS
