/*
 * Runs the floating page with a real web view against small local servers. Since loading is
 * asynchronous, a page's script leaves a trace, such as its title or a call to the router, and
 * runUntil waits for it. Failures come from a 503 status, an answer that is held back or a killed
 * page process, and are read from showsFailure, the signals or the server's list of requests.
 */
#include "app/MainCenter/floating_page/floating_page.h"

#include <QSignalSpy>

#include "app/ComponentCenter/web/web_view.h"
#include "app/UserCenter/session/user_manager.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/http_server.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using support::runUntil;

support::HttpReply pageWith(const std::string& script) {
  return {.body = "<script>" + script + "</script>", .headers = {"Content-Type: text/html"}};
}

TEST(FloatingPage, ObeysItsOwnPageButNotOneThatALinkLeadsTo) {
  support::HttpServer own;
  // Another loopback address counts as another host, which sets this server's pages apart from the
  // one given to loadURL.
  support::HttpServer foreign("127.0.0.2");
  own.serve("/", pageWith("external.execute('flag', 'own')"));
  // Calls arrive in order, so the last page shows that the first call has been judged.
  foreign.serve("/", pageWith("external.execute('flag', 'foreign'); open('/next', 'named')"));
  foreign.serve("/next", pageWith("document.title = 'last'"));
  QStringList calls;
  const auto note = [&](const QString& url) { calls.append(url); };
  WebFloatingViewController page(
      {[&](const QString& flag, const QString& text) { note(flag + '|' + text); }, note, note,
       note});

  page.loadURL(QUrl(own.url("/").c_str()));
  ASSERT_TRUE(runUntil([&] { return !calls.isEmpty(); }));
  // The page moves on by script and not through loadURL, so the first server stays the loaded
  // host.
  page.flaoatWebView()->page()->runJavaScript(("location = '" + foreign.url("/") + "'").c_str());
  ASSERT_TRUE(runUntil([&] { return page.flaoatWebView()->title() == "last"; }));
  // The router functions all write to one list, so this also shows that the named window went to
  // no route; its page came up in the same view.
  EXPECT_EQ(calls, QStringList{"flag|own"});
}

TEST(FloatingPage, SaysWhenThereIsNoPageAndTriesItAgain) {
  support::HttpServer server;
  server.serve("/", {.status = 503});
  // The router's functions are empty here, and calling one would throw, so the pages of such tests
  // must not use external.
  WebFloatingViewController page({});
  const MVWebView* view = page.flaoatWebView();
  // An address without a scheme is neither http, https nor the blank page, so it must end in the
  // failure display.
  page.loadURL(QUrl("/search/without-a-service"));
  ASSERT_TRUE(QSignalSpy(view, &MVWebView::loadFinished).wait(30'000));
  EXPECT_TRUE(view->showsFailure());

  page.loadURL(QUrl(server.url("/").c_str()));
  // Checked before the event loop runs again: the old failure has to go when the new load starts,
  // not when it ends.
  EXPECT_FALSE(view->showsFailure());
  ASSERT_TRUE(runUntil([&] { return view->showsFailure(); }));

  // The same address now answers with a page, so the refresh can succeed without another loadURL.
  server.serve("/", pageWith("document.title = 'back'"));
  page.refreshCurrentFloat();
  EXPECT_TRUE(runUntil([&] { return view->title() == "back" && !view->showsFailure(); }));
}

TEST(FloatingPage, AFailedPageComesByItselfAndIsSilentUntilThen) {
  support::HttpServer server;
  server.serve("/", {.status = 503});
  WebFloatingViewController page({});
  MVWebView* view = page.flaoatWebView();
  page.resize(400, 300);
  page.show();
  page.loadURL(QUrl(server.url("/").c_str()));
  ASSERT_TRUE(runUntil([&] { return view->showsFailure(); }));

  // The spy is made after the first failure, so it hears only what the later attempts tell.
  QSignalSpy told(view, &MVWebView::loadingChanged);
  // The test asks for the page once, so further requests show that the view tries again by itself.
  ASSERT_TRUE(runUntil([&] { return server.requests().size() > 2; }));
  EXPECT_TRUE(told.isEmpty() && view->showsFailure());
  server.serve("/", pageWith("document.title = 'back'"));
  EXPECT_TRUE(runUntil([&] { return view->title() == "back" && !view->showsFailure(); }));
}

TEST(FloatingPage, APageThatTakesThePlaceOfOneThatNeverComesTellsItsStart) {
  support::HttpServer server;
  // The answer is held back far longer than the test runs, so neither load can finish.
  server.serve("/", {.delay = 1h});
  WebFloatingViewController page({});
  QStringList started;
  QObject::connect(page.flaoatWebView(), &MVWebView::loadingChanged, [&](const WebLoad& load) {
    if (load.status == WebLoad::kStarted) started.append(load.url.query());
  });
  // The second round expects both starts: the first load never ended, yet the one that replaces it
  // must still be told.
  for (const QStringList& expected : {QStringList{"1"}, {"1", "2"}}) {
    page.loadURL(QUrl(server.url("/?").c_str() + expected.back()));
    EXPECT_TRUE(runUntil([&] { return started == expected; }));
  }
}

TEST(FloatingPage, APageOpensNoWindowsOfTheClient) {
  support::HttpServer server;
  server.serve("/", pageWith("alert(1); document.title = `${confirm(2)} ${prompt(3)}`"));
  WebFloatingViewController page({});
  page.loadURL(QUrl(server.url("/").c_str()));
  // The script gets past alert, and confirm and prompt give what a dismissed dialog would: false
  // and null. A dialog that waited for the viewer would keep the title from being set.
  EXPECT_TRUE(runUntil([&] { return page.flaoatWebView()->title() == "false null"; }));
}

TEST(FloatingPage, APageWhoseProcessDiesCanBeLoadedAgain) {
  support::HttpServer server;
  server.serve("/", pageWith("document.title = 'here'"));
  WebFloatingViewController page({});
  MVWebView* view = page.flaoatWebView();
  page.loadURL(QUrl(server.url("/").c_str()));
  ASSERT_TRUE(runUntil([&] { return view->title() == "here"; }));
  // This address makes the web engine end the page's process. It goes to the view directly, as
  // loadURL takes only http, https and the blank page.
  view->load(QUrl("chrome://kill"));
  ASSERT_TRUE(runUntil([&] { return view->showsFailure(); }));
  page.refreshCurrentFloat();
  // A second request proves that the refresh went to the server and did not merely clear the
  // failure.
  EXPECT_TRUE(runUntil([&] { return !view->showsFailure() && server.requests().size() > 1; }));
}

TEST(FloatingPage, PutsPaperUnderABarePageOnly) {
  support::HttpServer server;
  server.serve("/bare", {.body = "text", .headers = {"Content-Type: text/html"}});
  server.serve("/dark", {.body = "<body style='background: #222'>text",
                         .headers = {"Content-Type: text/html"}});
  WebFloatingViewController page({});
  MVWebView* view = page.flaoatWebView();
  // A page without a background of its own gets "canvas" as an inline style, while one that has
  // its own is left alone and reads as empty. The brackets turn even an empty value into a title
  // that can be waited for.
  for (const auto& [path, ground] : {std::pair{"/bare", "[canvas]"}, {"/dark", "[]"}}) {
    page.loadURL(QUrl(server.url(path).c_str()));
    ASSERT_TRUE(QSignalSpy(view, &MVWebView::loadFinished).wait(30'000));
    view->page()->runJavaScript(
        "document.title = `[${document.documentElement.style.backgroundColor}]`");
    EXPECT_TRUE(runUntil([&] { return view->title() == ground; })) << path;
  }
}

TEST(FloatingPage, SendsTheLoginUntilTheViewerSignsOut) {
  support::HttpServer server;
  // Makes the test server the service's address within this test, so that the login belongs to its
  // host.
  const support::ScopedVariable address("MIRVO_SERVICE", server.url(""));
  server.serve("/", pageWith("document.title = location.search + document.cookie"));
  UserManager::sharedInstance()->user_info.stoken = "planted";
  UserManager::loadCooike();
  WebFloatingViewController page({});
  const auto cookiesAt = [&](const std::string& query) {
    page.loadURL(QUrl(server.url("/" + query).c_str()));
    // The query at the start of the title tells the new page from the one before, whose title
    // would otherwise be read too early.
    EXPECT_TRUE(runUntil([&] { return page.flaoatWebView()->title().startsWith(query.c_str()); }));
    return page.flaoatWebView()->title();
  };
  EXPECT_TRUE(cookiesAt("?1").contains("P_sck=planted"));
  // No cookies are loaded by hand after signing out, so the next loadURL itself must keep the old
  // login from being sent.
  UserManager::reSet();
  EXPECT_FALSE(cookiesAt("?2").contains("planted"));
}

}  // namespace
