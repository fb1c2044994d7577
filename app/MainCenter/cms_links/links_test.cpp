/*
 * Sends item links and H5 protocol texts through their parsers and compares what follows with one
 * expected line of text. Both tests walk a table of cases and hand each route to outcomeOf. That
 * observes a fixed set of commands, runs the route, lets the event loop turn and then adds a word
 * for each visible top-level window. An empty outcome thus means that neither an observed command
 * nor a window followed. MIRVO_SERVICE is given a local address, which the expected page addresses
 * repeat.
 */
#include <QApplication>

#include "app/MainCenter/cms_links/h5_protocol.h"
#include "app/MainCenter/cms_links/native_protocol.h"
#include "app/MainCenter/cms_view_models/item_view_model.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

// Stands for a visible window, whatever its text says.
constexpr char kRefused[] = "message";

// What follows from a link: "Command key=value …", the message, or nothing.
QString outcomeOf(const std::function<void()>& route) {
  QStringList words;
  // Declared after words, so it is destroyed before the list that the observers write to.
  QObject listener;
  for (const QString name :
       {"PlayVideo", "DownloadVideo", "ShowSearchPage", "GoFloat", "BuildinWebView", "GoWebBrowser",
        "ShowLogin", "Logout", "FullScreenPlay"}) {
    // The name is copied, since the loop variable is gone when a command arrives.
    kit::Notifications::observe("MVMAC" + name, &listener, [&, name](const QVariant& param) {
      const QVariantMap payload = param.toMap();
      words << name;
      // A QVariantMap is sorted by key, so the expected pairs stand in that order: fid, pagename,
      // playlist_id.
      for (const auto& [key, value] : payload.asKeyValueRange())
        words << key + '=' + value.toString();
    });
  }
  route();
  // Play commands are posted asynchronously and arrive once the event loop runs.
  QTest::qWait(1);
  for (QWidget* alert : QApplication::topLevelWidgets()) {
    if (!alert->isVisible()) continue;
    words << kRefused;
    // Otherwise the next case would count this window too.
    alert->hide();
  }
  return words.join(' ');
}

struct Case {
  const char* link;
  const char* outcome;
};

TEST(Links, AnItemsLinkGivesOneCommand) {
  const support::ScopedVariable address("MIRVO_SERVICE", "http://127.0.0.1:9");
  // The position code a.b.c.d lends its first three parts to scm, and the id takes the place of
  // the last. In the third case vid is there but empty: it still wins over videoid=b, and no scm
  // is made.
  const Case cases[] = {
      {"mirvo://play?vid=a%20&playlist_id=7",
       "PlayVideo fid=7 pagename=p playlist_id=7 scm=a.b.c.a%20 spm-url=a.b.c.d vid=a%20"},
      {"mirvo://play?showid=s&scm=x",
       "PlayVideo pagename=p scm=a.b.c.s showid=s spm-url=a.b.c.d type=showid vid=s"},
      {"mirvo://play?vid=&videoid=b", "PlayVideo pagename=p spm-url=a.b.c.d vid= videoid=b"},
      {"mirvo://play?url=http://h/?a=1&b=2", "BuildinWebView url=http://h/?a=1&b=2"},
      {"mirvo://play?liveid=5", kRefused},
      {"mirvo://live?liveid=5", "BuildinWebView url=http://127.0.0.1:9/live/ilproom?id=5"},
      {"mirvo://download?vid=v&showid=s", "DownloadVideo showid=s"},
      {"mirvo://search?key=a=b", "ShowSearchPage searchKey=a=b"},
      {"mirvo://float?url=http://h", "GoFloat url=http://h"},
      {"mirvo://passport/login?redirectURL=", "ShowLogin jumpurl="},
      {"mirvo://passport/login?", kRefused},
      {"mirvo://play", ""},
      {"mirvo://Play?vid=a", ""},
      {"http://127.0.0.1:9/v_page/id_X.html", "PlayVideo vid=X"},
      {"https://h/x", "GoWebBrowser url=https://h/x"},
      {"ftp://h", ""},
  };
  for (const auto& [link, outcome] : cases) {
    CMSItemViewModel item;
    item.action.emplace().extra.value = link;
    item.spmString = "a.b.c.d";
    item.pageName = "p";
    EXPECT_EQ(outcomeOf([&] { CMSNativeProtocol::parseNativeProtocol(item); }).toStdString(),
              outcome)
        << link;
  }
}

TEST(Links, APagesProtocolTextGivesOneCommand) {
  const support::ScopedVariable address("MIRVO_SERVICE", "http://127.0.0.1:9");
  // One bar can decide: do-login with three bars after it gives an empty jumpurl, with two it
  // gives nothing.
  const Case cases[] = {
      {"|play||videoid||7|fid=3",
       "PlayVideo fid=3 pagename=page_other scm=a2hai.other.H5.7 type=videoid vid=7"},
      {"|play||videourl||http://h/id_X_y.html?f=2&lang=英语",
       "PlayVideo fid=2 lang=英语 langcode=en pagename=page_other scm=a2hai.other.H5.X vid=X"},
      {"|play||videoid||", ""},
      {"|play||videoid|7", ""},
      {"|play||checkurl||http://127.0.0.1:9/live/1",
       "BuildinWebView url=http://127.0.0.1:9/live/1"},
      {"|play||checkurl|quilo|http://h/?a", "GoWebBrowser url=http://h/?a&from=quilo"},
      {"|play||click|liveplayer|fullscreen", "FullScreenPlay"},
      {"|interface|goto_buildin|roomid|5|", "GoWebBrowser url=http://127.0.0.1:9/nuv/5"},
      {"|interface||gofloat|floaturl|no address", ""},
      {"|download||videourl||http://h/id_X.html", "DownloadVideo videoid=X"},
      {"|download||videourl||http://h/", ""},
      {"|search||skkeyword||山", "ShowSearchPage searchKey=山"},
      {"|buildin||do-login||", ""},
      {"|buildin||do-login|||", "ShowLogin jumpurl="},
      {"|buildin||do-logout||", "Logout"},
      {R"(|buildin||goweb|quilo|json|{"url":"http://h"})", "GoWebBrowser url=http://h?from=quilo"},
      {"|buildin||goweb||json|[1]", ""},
  };
  for (const auto& [text, outcome] : cases) {
    EXPECT_EQ(outcomeOf([&] { CMSH5Protocol::parseH5Protocol(text, {}); }).toStdString(), outcome)
        << text;
  }
}

}  // namespace
