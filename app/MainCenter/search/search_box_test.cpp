/*
 * Checks two promises of the search popup's data: a slow answer to an older text must not replace
 * newer suggestions, and recorded searches must outlast the object that took them. The first test
 * sends real requests to a local server whose delays fix the order of the answers. The second
 * writes through one manager and reads through another.
 */
#include "app/MainCenter/search/search_box.h"

#include "app/ComponentCenter/network/gateway_interface.h"
#include "app/MainCenter/search/search_data.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(SearchBox, KeepsTheSuggestionsOfTheLastTextWhenAnEarlierOneIsAnsweredLater) {
  support::HttpServer server;
  const support::ScopedVariable address("MIRVO_SERVICE", server.url(""));
  KgateSDKInterface::sharedClient()->initKgate();
  const auto answerWith = [&](const std::string& word, int delayMs) {
    server.serve(
        "/gw/kgate.mirvo.quilo.suggest.appsearch/1.0/",
        support::HttpReply{.body = R"({"ret":["SUCCESS::"],"data":{"r":[{"w":")" + word + "\"}]}}",
                           .headers = {"Content-Type: application/json"},
                           .delay = std::chrono::milliseconds(delayMs)});
  };
  NUVSearchBox box;
  answerWith("apple", 500);
  box.loadSearchSuggestWithKeyword("a");
  // The first request must have arrived before the reply is swapped, or "a" would be answered with
  // "about" too.
  ASSERT_TRUE(support::runUntil([&] { return server.requests().size() == 1; }));
  answerWith("about", 0);
  box.loadSearchSuggestWithKeyword("ab");
  ASSERT_TRUE(support::runUntil([&] { return box.isSearchingAssociate(); }));

  // An answer that is slower still shows that the first one has come.
  bool lastHasCome = false;
  // Sent after the request for "a" and held for 700 ms against its 500, so the older answer is in
  // before this one.
  answerWith("last", 700);
  NUVSearchViewModel::requestSuggestWithKeyWord("z",
                                                [&](const QStringList&) { lastHasCome = true; });
  ASSERT_TRUE(support::runUntil([&] { return lastHasCome; }));
  EXPECT_EQ(box.associationResult(), QStringList{"about"});
}

TEST(SearchHistory, HasEachSearchOnceAndNewestFirstAfterARestart) {
  const support::TempHome home;
  NUVSearchDataManager history;
  // After "b" the list is "b", "a". The blank text adds nothing, and " a\t" is trimmed and moves
  // "a" back to the front.
  for (const char* text : {"a", "b", " \t", " a\t"}) history.addHistroyRecord(text);
  EXPECT_EQ(NUVSearchDataManager().historyRecords(), (QStringList{"a", "b"}));
}

}  // namespace
