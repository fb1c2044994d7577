/*
 * Checks how far a stop reaches, with a chain of a, b and c registered ahead of a lone d, by
 * recording the marks of the handlers that ran.
 */
#include "player/playercore/contracts/core_messages.h"

#include <gtest/gtest.h>

namespace {

TEST(MessageDispatcher, AStopEndsTheDispatchAtTheHeadAndOnlyTheChainBehindIt) {
  const struct {
    char stopsAt;
    // A mark of 0 matches no handler, so everything runs; a stop at b skips c but not d, which
    // gives "abd".
    const char* ran;
  } cases[] = {{0, "abcd"}, {'a', "a"}, {'b', "abd"}};
  for (const auto& c : cases) {
    std::string ran;
    const auto message = [&](char mark, MXCoreMsg::Ptr next) {
      // The mark is captured by value because the handler outlives this call.
      const auto handler = [&, mark](const QVariantMap&, const void*) {
        ran += mark;
        return MXResult{int{mark}, mark == c.stopsAt};
      };
      return MXCoreMsg::newMsg("name", handler, next);
    };
    MXCoreMsgDispatcher dispatcher;
    dispatcher.registerMsg(message('a', message('b', message('c', nullptr))));
    dispatcher.registerMsg(message('d', nullptr));
    const QVariant answer = dispatcher.sendMsg("name", {}, nullptr);
    EXPECT_EQ(ran, c.ran);
    EXPECT_EQ(answer.toInt(), ran.back());
  }
}

}  // namespace
