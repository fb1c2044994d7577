/*
 * Runs the whole container against a local service whose answers are scripted by path, and checks
 * the widgets, requests and commands that come of it. The fixture puts the service's address into
 * the environment before a container is built, and the tests wait with runUntil, because answers
 * arrive through the event loop. Pages stay cached from one container to the next, so tests that
 * script a page of their own open it past the cache, while those about the cache open the home
 * page twice. Settings and records live in singletons, and a test that changes the sign-in or the
 * configuration puts it back.
 */
#include <QBuffer>
#include <QJsonDocument>
#include <QScrollBar>
#include <QSignalSpy>

#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/ComponentCenter/network/service_call.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/ComponentCenter/tabs/tab_views.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/ConfigCenter/prismo/network_state.h"
#include "app/DB/realm_fetcher.h"
#include "app/MainCenter/cms_components/carousel_component.h"
#include "app/MainCenter/cms_components/tabbed_components.h"
#include "app/MainCenter/cms_data/request.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_modules/load_tip_view.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_modules/ui_cache.h"
#include "app/MainCenter/cms_page/container.h"
#include "app/MainCenter/cms_page/load_indicator.h"
#include "app/MainCenter/cms_page/page_view.h"
#include "app/MainCenter/cms_page/page_view_model.h"
#include "app/MainCenter/cms_view_models/page_cache.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "sdk/tracking/tracking.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using support::runUntil;

constexpr char kPages[] = "/columnbus";
// The modules of the home page once its later pages have been loaded by scrolling; openHome waits
// for the first 7 only.
constexpr int kHomeModules = 12;

// As in the client without a graphics card. A software OpenGL takes seconds for each web view.
[[maybe_unused]] const bool kDrawsPlainly =
    qputenv("QT_XCB_GL_INTEGRATION", "none") && qputenv("QT_QUICK_BACKEND", "software");

// The dynamic_cast finds the exact class even where it declares no meta object of its own.
// isVisible is true also for a widget that is scrolled out of sight, so the result is not limited
// to what the window shows.
template <class View>
QList<View*> shownIn(QWidget* parent) {
  QList<View*> views;
  for (QWidget* child : parent->findChildren<QWidget*>()) {
    if (auto* view = dynamic_cast<View*>(child); view && view->isVisible()) views << view;
  }
  return views;
}

class Pages : public testing::Test {
 protected:
  Pages() {
    // Items change under the pointer, as the summary that turns into 下载 does, so the pointer
    // starts far from the top left corner.
    QCursor::setPos(1900, 1000);
    NUVRealmFetcher::sharedInstance()->setup();
    service.script("/picture/", {.status = 404});  // They take long to make.
  }
  // The process must not end while an answer is still being written into the cache.
  ~Pages() override {
    CMSRequest::sharedInstance()->completionQueue->sync([] {});
  }

  void open(int width = 1256) {
    // Destroys the old container before the new one is built; the assignment alone would let both
    // live for a moment.
    container.reset();
    container = std::make_unique<CMSContainerViewController>();
    container->resize(width, 900);
    container->show();
  }
  // The cached page of another test would stay for minutes.
  void openUncached() {
    open();
    container->refreshCurrentPage();
  }
  // The 7 modules may come from the cache as well as from the service, so a true result does not
  // prove that a request was answered.
  [[nodiscard]] bool openHome(int width = 1256) {
    open(width);
    return runUntil([&] { return moduleIds().size() >= 7; });
  }

  CMSViewModel& model() const { return *container->cmsVC->cmsViewModel; }
  QScrollBar& position() const { return *container->cmsVC->list->scrollView->verticalScrollBar(); }
  QString tip() const { return container->loadIndicator->cmsLoadTipView->loadTip(); }
  // Ends at the first row that has no view or whose view is no module, so the ids are those of the
  // unbroken run of modules from the top.
  QList<int64_t> moduleIds() const {
    QList<int64_t> ids;
    for (int row = 0;
         auto* view = dynamic_cast<CMSModuleView*>(container->cmsVC->list->tableView->rowView(row));
         ++row) {
      ids << view->moduleViewModel->moduleModel.moduleId;
    }
    return ids;
  }
  // Of the list beside the carousel, the topmost first.
  QList<CMSPlayListItemView*> recentRows() const {
    auto rows = shownIn<CMSPlayListItemView>(container.get());
    std::ranges::sort(rows, {}, [](const QWidget* row) { return row->y(); });
    return rows;
  }
  // value(0) gives null for an empty list, which counts as not yet, so the wait also covers the
  // time before the rows exist.
  [[nodiscard]] bool firstBecomes(const QString& episode) const {
    return runUntil([&] {
      const CMSItemView* row = recentRows().value(0);
      return row && row->itemViewModel()->link() == "mirvo://play?vid=" + episode;
    });
  }
  void scrollTo(const QWidget* view) const {
    position().setValue(view->mapTo(container->cmsVC->list->tableView, QPoint()).y());
  }
  // A scroll bar says nothing when it is set to the value it has, so this alternates between the
  // end and one step before it: at a maximum of 3000 it sets 2999, then 3000 again. Each poll thus
  // scrolls, and the list learns that its end is in view even after a page came late or failed.
  [[nodiscard]] bool scrollThroughHome() {
    return runUntil([&] {
      position().setValue(position().maximum() - (position().value() == position().maximum()));
      return moduleIds().size() >= kHomeModules;
    });
  }
  // What several commands bring goes into the one list in the order of arrival, without the name
  // of the command.
  void listen(const char* command) {
    kit::Notifications::observe(command, &listener,
                                [this](const QVariant& param) { heard << param.toMap(); });
  }
  QPoint middleOf(QWidget* view) const {
    return view->mapTo(container.get(), view->rect().center());
  }

  // The service calls this through the fixture, so a test can put in its own handler after the
  // service has started. It is declared before the service in order to outlive it.
  std::function<void(const service::HttpRequest&)> onRequest = [](auto&) {};
  service::LocalService service{{.onRequest = [this](const auto& request) { onRequest(request); }}};
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  QObject listener;
  QList<QVariantMap> heard;
  // Declared last and therefore destroyed first, while the service and its address still exist.
  std::unique_ptr<CMSContainerViewController> container;
};

TEST_F(Pages, EveryModuleComesOnceThoughPagesAreLateOrFail) {
  // The second page is late by 400 ms whenever it is asked for. The third fails at its first
  // request only: the flag lives in the lambda and stays set through both rounds.
  onRequest = [this, failed = false](const service::HttpRequest& request) mutable {
    if (request.target.find("pageNo=2") != std::string::npos)
      service.script(kPages, {.delay = 400ms, .times = 1});
    if (request.target.find("pageNo=3") != std::string::npos && !std::exchange(failed, true))
      service.script(kPages, {.status = 500, .times = 1});
  };
  for (const char* start : {"from the service", "with two cached pages"}) {
    ASSERT_TRUE(openHome() && scrollThroughHome()) << start;
    const QList<int64_t> ids = moduleIds();
    EXPECT_EQ(ids.size(), kHomeModules);
    // adjacent_find with greater_equal looks for a neighbour pair such as 4, 3 or 3, 3. Finding
    // none means that the ids strictly rise, so no module is doubled or out of place.
    EXPECT_EQ(std::ranges::adjacent_find(ids, std::greater_equal()), ids.end());
    // The next round is to start from cached pages, so this one must not end before they are
    // written.
    ASSERT_TRUE(runUntil([] {
      return CMSCacheDataFetcher::sharedInstance()->cacheDataForChannel("精选") != nullptr;
    }));
  }
}

// With the service hanging up, the home page still opens from its cache, and a refresh that fails
// shows the tip and leaves the 7 modules standing. A channel without a cached page has nothing to
// keep and shows the error instead.
TEST_F(Pages, TheCachedPageOutlastsTheService) {
  ASSERT_TRUE(openHome());
  ASSERT_TRUE(runUntil(
      [] { return CMSCacheDataFetcher::sharedInstance()->hasLocalCacheForChannel("精选"); }));
  service.script(kPages, {.hangsUp = true});
  ASSERT_TRUE(openHome());
  container->refreshCurrentPage();
  ASSERT_TRUE(
      runUntil([&] { return model().lastRequestFailed() && tip() == "内容加载失败请刷新重试"; }));
  EXPECT_FALSE(container->loadIndicator->loadingView->animating());
  EXPECT_EQ(moduleIds().size(), 7);

  container->loadNativeChannel("动漫", {});
  EXPECT_TRUE(runUntil([&] { return container->cmsVC->showsError(); }));
}

// After the service is restored the test calls nothing more, so the page can come only through a
// retry that the client makes by itself.
TEST_F(Pages, APageThatCouldNotBeHadComesWhenItsServiceIsBack) {
  service.script(kPages, {.status = 500});
  open();
  container->loadNativeChannel("纪录片", {});
  ASSERT_TRUE(runUntil([&] { return container->cmsVC->showsError(); }));
  service.restore(kPages);
  EXPECT_TRUE(runUntil([&] { return !moduleIds().isEmpty(); }));
  EXPECT_FALSE(container->cmsVC->showsError());
}

// After tryAgain, lastRequestFailed is false when a new request is under way and still true when
// none was begun. An answer of the wrong form is worth asking for again; a well-formed one with
// nothing to show is not. The body serves as the channel's id too, so each case has a channel of
// its own.
TEST_F(Pages, APageWithNothingOnItIsNotAskedForAgainByItself) {
  const std::pair<const char*, bool> cases[] = {
      {"[]", true},
      {R"({"data":{"moduleList":[]}})", false},
      {R"({"data":{"moduleList":[{"type":"of another time"}]}})", false}};
  open();
  for (const auto& [body, comesAgain] : cases) {
    service.script(kPages, {.body = body});
    container->loadNativeChannel(body, {});
    ASSERT_TRUE(runUntil([&] { return container->cmsVC->showsError(); })) << body;
    model().tryAgain();
    EXPECT_EQ(model().lastRequestFailed(), !comesAgain) << body;
  }
}

TEST_F(Pages, ALateFailureOfTheChannelBeforeChangesNothing) {
  // The failure is scripted for one request, which the first channel uses up. The next channel
  // gets the usual answer.
  service.script(kPages, {.delay = 500ms, .status = 500, .times = 1});
  open();
  ASSERT_TRUE(runUntil([&] { return !service.requests(kPages).empty(); }));
  container->loadNativeChannel("综艺", {});
  ASSERT_TRUE(runUntil([&] { return !moduleIds().isEmpty(); }));
  // Outlasts the 500 ms by which the failure is late, so it has arrived when the checks are made.
  QTest::qWait(800);
  EXPECT_FALSE(container->cmsVC->showsError());
  EXPECT_FALSE(model().lastRequestFailed()) << tip().toStdString();
}

// Index 2 is the third of six titles. At width 226 two fit at a time, so it is on page 2 of 3; at
// 800 there are two pages and it is on the first; at 100 each title is a page, which gives 3/6.
// The return to 226 shows that the result depends on the width and not on the steps before.
TEST(CarouselBar, NamesFewerFilmsAtATimeWhereItIsNarrow) {
  NUVCarouselPageManagerBottomView bar(nullptr);
  bar.loadPageManagerBottomViewlData(
      {"远山来信", "晴空之下", "月落长河", "沙丘尽头", "青谷回声", "星夜航线"});
  bar.currentIndex(2);
  bar.show();
  const struct {
    int width;
    const char* page;
  } cases[] = {{226, "2/3"}, {800, "1/2"}, {100, "3/6"}, {226, "2/3"}};
  for (const auto& each : cases) {
    bar.resize(each.width, 36);
    EXPECT_EQ(bar.numberIndicateLabel->text(), each.page);
    EXPECT_EQ(bar.tabView->selectedButton()->text(), "月落长河");
  }
  // Wider than its text needs, as the buttons share out the room that is left over.
  EXPECT_GT(bar.tabView->selectedButton()->width(),
            bar.tabView->selectedButton()->sizeHint().width());
}

TEST_F(Pages, ANarrowWindowShowsAllTabsOfAChannel) {
  open();
  container->loadNativeChannel("电视剧", {});
  const ButtonStrip* strip = container->cmsVC->secondChannelVC->containerView;
  ASSERT_TRUE(runUntil([&] { return strip->isVisible() && strip->buttons().size() > 5; }));
  const int usualWidth = strip->buttons()[0]->width();
  container->resize(640, 400);
  // The last tab being wholly visible shows that the strip fits. The wait is there because the
  // layout may follow the resize later.
  EXPECT_TRUE(runUntil([&] {
    return view::visibleRect(strip->buttons().last()) == strip->buttons().last()->rect();
  }));
  container->resize(1072, 670);
  EXPECT_TRUE(runUntil([&] { return strip->buttons()[0]->width() == usualWidth; }));
}

TEST_F(Pages, AnAnswerLeavesTheViewerOnTheTabChosenMeanwhile) {
  open();
  container->loadNativeChannel("电影", {});
  ButtonStrip* strip = container->cmsVC->secondChannelVC->containerView;
  ASSERT_TRUE(runUntil([&] { return strip->isVisible(); }));
  // The spy must exist before the refresh, or an early answer would be missed and the wait below
  // would run out.
  QSignalSpy answers(&model(), &CMSViewModel::refreshUI);
  container->refreshCurrentPage();
  // Chosen while the answer is still out. When refreshUI comes, the filter page of this tab must
  // still be there; only another channel takes it away.
  strip->buttons()[1]->click();
  ASSERT_TRUE(answers.wait(30'000));
  EXPECT_TRUE(container->cmsVC->filterVC);
  container->loadNativeChannel("综艺", {});
  EXPECT_TRUE(runUntil([&] { return !container->cmsVC->filterVC; }));
}

// The network returns three times: with the list at 500, with the same list under the download
// page, and with the list at 0. Only the last may begin a load, hence the single command heard.
// The download page is still open then, so it is the position that decides.
TEST_F(Pages, TheReturnOfTheNetworkRefreshesOnlyAPageThatIsAtItsTop) {
  const auto comeBack = [] {
    kit::Notifications::post(networkChangeNotification, QVariantList{0, 2});
  };
  ASSERT_TRUE(openHome());
  service.script(kPages, {.hangsUp = true});
  container->refreshCurrentPage();
  ASSERT_TRUE(runUntil([&] { return model().lastRequestFailed(); }));

  // Listens only from here, after the refresh above, whose own beginning would otherwise be
  // counted.
  listen(commands::kCMSLoadBegin);
  position().setValue(500);
  comeBack();
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  comeBack();
  EXPECT_TRUE(model().lastRequestFailed()) << "the page is asked for";
  position().setValue(0);
  comeBack();
  ASSERT_TRUE(runUntil([&] { return !heard.isEmpty(); }));
  EXPECT_EQ(heard.size(), 1);
}

TEST_F(Pages, ANewListOfChannelsKeepsThePageInView) {
  const auto listOf = [](const QStringList& channels) {
    QVariantList list;
    for (const QString& id : channels) {
      const QVariantMap item{{"type", "native"}, {"channelId", id}};
      list << QVariantMap{{"title", id}, {"channelItmes", QVariantList{item}}};
    }
    return QVariantMap{{"data", list}};
  };
  // Puts a new list in place, has the client read it again, and returns the channel whose native
  // page is loaded after that.
  const auto configure = [&](const QStringList& channels) {
    OnlineConfigSource::sharedInstance()->configWithKey = [list = listOf(channels)](auto& key) {
      return key == "mvmac_channel" ? QVariant(list) : QVariant();
    };
    NUVNotification::syncPostNotify(commands::kPrismoRefresh);
    return container->cmsVC->currentChangeParam;
  };
  ASSERT_TRUE(openHome());
  const auto rows = shownIn<CMSChannelButton>(container->channelVC);
  // The buttons are fetched once and used after the lists have changed, so the test relies on the
  // column keeping them: rows[1] stands for 电影 after the first change and for 动漫 after the second.
  rows[2]->click();
  ASSERT_EQ(container->cmsVC->currentChangeParam, "电影");
  EXPECT_EQ(configure({"精选", "电影", "动漫"}), "电影");
  EXPECT_TRUE(rows[1]->selected());
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  // 电影 is no longer in the list, but its page lies under the download page, so both stay. Below,
  // the page is in view when its channel goes, and the first channel takes over.
  EXPECT_EQ(configure({"精选", "动漫"}), "电影");
  EXPECT_TRUE(container->isPageCovered());

  rows[1]->click();
  EXPECT_EQ(configure({"精选", "综艺"}), "精选");
  // The source is a singleton, and the tests after this one would otherwise get the list as well.
  OnlineConfigSource::sharedInstance()->configWithKey = [](auto&) { return QVariant(); };
}

// The 700 posters fill 100 rows of 7, and no picture arrives within the hour, so the requests of
// rows scrolled past never finish. A poster at the end is asked for only if it need not wait for
// those.
TEST_F(Pages, PostersInTheWindowNeedNotWaitForThoseScrolledPast) {
  QString items;
  for (int i = 100; i < 800; ++i) {
    items += QString(R"(,"%1":{"img":"%2/picture/%1"})")
                 .arg(i)
                 .arg(QString::fromStdString(service.baseAddress()));
  }
  service.script(kPages, {.body = R"({"data":{"moduleList":[{"type":"NORMAL","components":[{)"
                                  R"("template":{"tag":"NUV_TILE_V_LIST"},"line":100,"itemMap":{)" +
                                  items.mid(1).toStdString() + "}}]}]}}"});
  service.script("/picture/", {.delay = 1h});
  openUncached();
  ASSERT_TRUE(runUntil([&] { return position().maximum() > 10'000; }));
  // Steps of 300 in a window 900 high bring each row into view on the way, and the pause gives it
  // time to ask for its pictures.
  while (position().value() < position().maximum()) {
    position().setValue(position().value() + 300);
    QTest::qWait(20);
  }
  EXPECT_TRUE(runUntil([&] {
    return std::ranges::any_of(service.requests("/picture/"), [](const auto& request) {
      // 779 to 799 are 21 posters, three rows of 7. Comparing the texts works because the numbers
      // all have three digits.
      return request.target >= "/picture/779";  // in the last three rows
    });
  }));
}

// Of 5000 items, 11 get a poster. As shownIn also counts what is scrolled out of sight, a surplus
// of posters beside the window would show up here.
TEST_F(Pages, AFocusListMakesOnlyTheItemsThatHaveAPlace) {
  QString items;
  for (int i = 0; i < 5000; ++i) items += QString(R"(,"%1":{"title":"%1"})").arg(i);
  service.script(kPages,
                 {.body = R"({"data":{"moduleList":[{"type":"NORMAL","components":[{)"
                          R"("template":{"tag":"NUV_FOCUS_H_LIST"},"line":450,"itemMap":{)" +
                          items.mid(1).toStdString() + "}}]}]}}"});
  openUncached();
  ASSERT_TRUE(runUntil([&] { return moduleIds().size() == 1; }));
  EXPECT_EQ(shownIn<PosterView>(container.get()).size(), 11);
}

// Each page carries 1000 items in one component. With fewer than 1000 widgets in the whole
// container, there cannot be even one for each item.
TEST_F(Pages, LongRankingsAndTracksMakeOnlyWhatIsNearTheWindow) {
  QString items;
  for (int i = 0; i < 1000; ++i) items += QString(R"(,"%1":{"title":"%1"})").arg(i);
  const QString component = R"({"template":{"tag":"%1"},"line":800,"itemNum":1,"itemMap":{%2}})";
  const QString ranking = QString(R"("1":{"title":"a","itemData":{%1}})").arg(items.mid(1));
  const QString page = R"({"data":{"moduleList":[{"type":"NORMAL","components":[%1]}]}})";
  for (const QString& shown :
       {component.arg("NUV_RANK_A", ranking), component.arg("NUV_TRACK_SPECULATE", items.mid(1))}) {
    service.script(kPages, {.body = page.arg(shown).toStdString()});
    openUncached();
    ASSERT_TRUE(runUntil([&] { return moduleIds().size() == 1; }));
    EXPECT_LT(container->findChildren<QWidget*>().size(), 1000);
  }
}

TEST_F(Pages, APosterPlaysAndItsSummaryDownloads) {
  ASSERT_TRUE(openHome() && QTest::qWaitForWindowExposed(container.get()));
  listen(commands::kPlayVideo);
  listen(commands::kDownloadVideo);
  CMSItemView* card = shownIn<CMSBigHorizontalItemView>(container.get()).value(0);
  QWindow* window = container->windowHandle();
  // The pointer first rests on the channels, so that moving to the poster really enters it. The
  // summary shows 下载 once the pointer is over it, and the click there must come after that.
  QTest::mouseMove(window, middleOf(container->channelVC));
  QTest::mouseMove(window, middleOf(card->posterView));
  QTest::mouseClick(window, Qt::LeftButton, {}, middleOf(card->posterView));
  QTest::mouseMove(window, middleOf(card->summaryTextField));
  EXPECT_EQ(card->summaryTextField->text(), "下载");
  QTest::mouseClick(window, Qt::LeftButton, {}, middleOf(card->summaryTextField));
  ASSERT_TRUE(runUntil([&] { return heard.size() >= 2; }));
  // A QVariantMap keeps its keys sorted, so the list here is in alphabetical order.
  EXPECT_EQ(heard[0].keys(),
            QStringList({"pagename", "scm", "showid", "spm-url", "title", "type", "vid"}));
  // The rest of the list is compared as a whole, so exactly one command may follow the first. Its
  // showid holds what the first one calls vid.
  EXPECT_EQ(heard.mid(1), QList({QVariantMap{{"showid", heard[0]["vid"]}}}));
}

// What a guest has watched of a show.
void keepPlace(const QString& show, int episode, int percent) {
  NUVPlayLogItemModel played;
  played.showName = show;
  played.showid = "show " + show;
  played.videoid = show + QString::number(episode);
  played.img = "http://127.0.0.1:1/" + show;
  played.cg = "电视剧";
  played.tp = 1;
  played.showSeq = episode;
  played.duration = 100;
  // The duration counts seconds and this one milliseconds: 40 percent gives 40000, which is 40 of
  // 100 seconds and is shown as 看至40%.
  played.currentTime = QString::number(percent * 1000);
  played.lastUpdateTimestamp = QDateTime::currentSecsSinceEpoch();
  NUVRealmFetcher::sharedInstance()->addOrUpdateLocalPlayerRecordWithPlayLogModel(played);
}

// The list starts with 7 popular rows. One watched show makes 8, and two more make 10, as 千山 is
// watched twice but keeps one row, moved below the newest.
TEST_F(Pages, AGuestsRecentListFollowsTheHistoryOnceThePageIsInFrontAgain) {
  const auto first = [&] {
    const CMSItemView* row = recentRows().value(0);
    return row ? (row->titleTextField->text() + ' ' + row->subtitleTextField->text()) : QString();
  };
  // The popular ones.
  ASSERT_TRUE(openHome() && runUntil([&] { return recentRows().size() == 7; }));
  // The film's window lives until the return and holds the front meanwhile, so the result is what
  // the list shows behind it. Afterwards comeBack has to activate the container.
  const auto watch = [&](const QString& show, int episode) {
    support::TestWindow film;
    keepPlace(show, episode, 40);
    NUVNotification::syncPostNotify(commands::kHistoryChanged);
    return first();
  };
  const auto comeBack = [&] {
    container->activateWindow();
    return QTest::qWaitForWindowActive(container.get(), 30'000);
  };

  EXPECT_FALSE(watch("千山", 3).startsWith("千山")) << "it changes behind the film";
  ASSERT_TRUE(comeBack() && runUntil([&] { return first() == "千山 第3集 看至40%"; }));
  EXPECT_EQ(recentRows().size(), 8);

  auto* carousel = shownIn<CMSCarouselComponentView>(container.get()).value(0);
  carousel->carouselView->scrollToItemAtIndex(3, false);
  position().setValue(50);
  CMSItemView* row = recentRows()[0];
  row->posterView->setFocus();
  watch("远山", 1);
  watch("千山", 4);
  watch("归途", 1);
  ASSERT_TRUE(comeBack() && runUntil([&] { return first() == "归途 第1集 看至40%"; }));
  EXPECT_EQ(recentRows().size(), 10);
  // The row is the same widget as before, now in second place and with the new episode, which is
  // how it can keep the focus. The carousel and the scroll position must not move either.
  EXPECT_EQ(recentRows()[1], row);
  EXPECT_EQ(row->itemViewModel()->link(), "mirvo://play?vid=千山4");
  EXPECT_TRUE(row->posterView->hasFocus());
  EXPECT_EQ(carousel->carouselView->currentItemIndex(), 3);
  EXPECT_EQ(position().value(), 50);
}

// Signs a viewer in for a scope. The end of the scope empties both settings, even when an
// assertion leaves the test early, so the next test starts as a guest.
struct SignedIn {
  SignedIn(const std::string& token, const std::string& id) {
    keep(QString::fromStdString(token), QString::fromStdString(id));
  }
  ~SignedIn() { keep({}, {}); }
  static void keep(const QVariant& token, const QVariant& id) {
    THDataManager::sharedManager()->importWithObject(token, settings_keys::user_ptoken);
    THDataManager::sharedManager()->importWithObject(id, settings_keys::user_id);
  }
};

// The guest's own record must not show for a user, who has watched nothing yet and so sees the 7
// popular rows. After each play the command makes the list ask the service.
TEST_F(Pages, AUsersRecentListComesFromTheServiceThoughTheCachedPageStays) {
  const service::Account ann = service.viewers().signIn("Ann");
  const SignedIn user(ann.ptoken(), ann.id);
  const auto watch = [&](const std::string& episode) {
    service.viewers().addPlay(
        ann.id, {"sampleSeries8e" + episode, "sampleSeries8", "", 1000, 1, time(nullptr), ""});
  };
  keepPlace("千山", 3, 40);  // the guest's
  ASSERT_TRUE(openHome());
  EXPECT_TRUE(runUntil([&] { return recentRows().size() == 7; }));  // the popular ones
  container->activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(container.get(), 30'000));
  for (const char* episode : {"1", "2"}) {
    watch(episode);
    NUVNotification::syncPostNotify(commands::kHistoryChanged);
    EXPECT_TRUE(firstBecomes(QString("sampleSeries8e") + episode));
  }
  // No command tells of this play. The new container has the cached page to show and must still
  // fetch the list afresh.
  watch("3");  // elsewhere
  ASSERT_TRUE(openHome());
  EXPECT_TRUE(firstBecomes("sampleSeries8e3"));
}

// The search page covers the channel throughout, so the list has to follow the viewer while it is
// out of sight.
TEST_F(Pages, BelowASearchTheRecentListFollowsWhoSignsInAndOut) {
  const service::Account ann = service.viewers().signIn("Ann");
  service.viewers().addPlay(ann.id,
                            {"sampleSeries8e1", "sampleSeries8", "", 1000, 1, time(nullptr), ""});
  keepPlace("千山", 3, 40);
  openUncached();
  ASSERT_TRUE(firstBecomes("千山3"));
  NUVNotification::syncPostNotify(commands::kShowSearchPage, QVariantMap{{"searchKey", "山"}});
  {
    const SignedIn user(ann.ptoken(), ann.id);
    NUVNotification::syncPostNotify(
        commands::kUserStatusRefresh,
        QVariantMap{{command_keys::kUserId, QString::fromStdString(ann.id)}});
    EXPECT_TRUE(firstBecomes("sampleSeries8e1"));
  }
  NUVNotification::syncPostNotify(commands::kLogout);
  EXPECT_TRUE(firstBecomes("千山3"));
}

// Both loads come before the keyring's answer, and so before any request.
TEST_F(Pages, APageBuiltAheadIsThereAgainAfterAQuickLookElsewhere) {
  ASSERT_TRUE(openHome());
  ASSERT_TRUE(runUntil(
      [] { return CMSCacheDataFetcher::sharedInstance()->hasLocalCacheForChannel("精选"); }));
  // Saved while the container that built the modules still exists; open() below destroys it, and
  // the saved ones must outlast it.
  CMSUICache::sharedCache()->saveUICacheForChannel("精选", model().showDataSource());
  THDataManager::sharedManager()->importWithObject(true, settings_keys::user_autoLogin);
  open();
  for (const char* channel : {"精选", "电影", "精选"}) container->loadNativeChannel(channel, {});
  // deleteLater works only through the event loop. Sending these events by hand makes sure that
  // what was given up is gone before the modules are counted.
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  // Checked without a wait, since the modules must be back within the same turn of the event loop.
  EXPECT_EQ(moduleIds().size(), 7);
  THDataManager::sharedManager()->importWithObject({}, settings_keys::user_autoLogin);
}

TEST_F(Pages, APageThatReturnsHasItsPostersInItsFirstFrame) {
  QImage green(30, 20, QImage::Format_RGB32);
  green.fill(Qt::green);
  QBuffer file;
  green.save(&file, "PNG");
  service.script("/picture/", {.body = file.data().toStdString(), .contentType = "image/png"});
  // A poster that is partly out of sight passes unchecked, since its middle may lie outside the
  // frame. The check for recent rows is needed because all_of is true for an empty list.
  const auto showsAllPosters = [&] {
    const QImage frame = container->grab().toImage();
    const auto posters = shownIn<PosterView>(container.get());
    return !recentRows().isEmpty() && std::ranges::all_of(posters, [&](PosterView* poster) {
      return view::visibleRect(poster) != poster->rect() ||
             frame.pixelColor(middleOf(poster)) == Qt::green;
    });
  };
  openUncached();
  ASSERT_TRUE(runUntil(showsAllPosters));
  ASSERT_TRUE(runUntil(
      [] { return CMSCacheDataFetcher::sharedInstance()->hasLocalCacheForChannel("精选"); }));
  for (const int width : {1256, 1400}) {
    container->loadNativeChannel("电影", {});
    container->resize(width, 900);
    container->loadNativeChannel("精选", {});
    // No runUntil here: the first frame after the return has to have the pictures, at the width
    // they were loaded for and at a new one.
    EXPECT_TRUE(showsAllPosters()) << width;
  }
}

TEST_F(Pages, AUsersNumberIsSentWhole) {
  // The number is 2 to the power of 53, plus 1. A double cannot hold it and would turn the last
  // digit into 2, so the request shows whether the id ever passed through one.
  const SignedIn user("token", "9007199254740993");
  open();
  ASSERT_TRUE(runUntil([&] { return !service.requests(kPages).empty(); }));
  const std::string asked = service.requests(kPages)[0].target;
  EXPECT_NE(asked.find("userId=9007199254740993"), asked.npos) << asked;
}

// The ranking's items are made by scrolling to them and are then left below the window. The resize
// must still reach them, the poster as well as the item around it.
TEST_F(Pages, RowsOutOfSightFollowAResize) {
  ASSERT_TRUE(openHome());
  const QWidget* rank = shownIn<CMSRankComponentView>(container.get()).value(0);
  scrollTo(rank);
  ASSERT_TRUE(runUntil([&] { return !shownIn<CMSRankItemView>(container.get()).isEmpty(); }));
  position().setValue(0);
  const CMSItemView* low = shownIn<CMSRankItemView>(container.get()).value(0);
  container->resize(1072, 900);
  EXPECT_TRUE(runUntil([&] { return low->width() == 173 && low->posterView->width() == 173; }));
}

TEST_F(Pages, ARankingTurnsByWholePosters) {
  // The second number is the poster that stands at the left edge after one turn. The wider the
  // window, the more posters fit, and the fewer are left to turn past: 5 at 1072, but 3 at 1400.
  for (const auto& [width, first] : {std::pair{1072, 5}, {1256, 4}, {1400, 3}}) {
    ASSERT_TRUE(openHome(width));
    auto* rank = shownIn<CMSRankComponentView>(container.get()).value(0);
    scrollTo(rank);
    // The entries are null until their item is made, so the poster must exist before its place can
    // be measured.
    ASSERT_TRUE(runUntil([&] { return rank->allItemViews()[first] != nullptr; }));
    rank->nextButton->click();
    EXPECT_TRUE(runUntil([&] {
      const int left = rank->allItemViews()[first]->mapTo(rank, QPoint()).x();
      return rank->nextButton->isHidden() && left >= 0 && left <= 2;
    })) << width;
  }
}

// Moves from a tab of H tiles to one of V tiles and has the module lay itself out at once. The
// posters must then be neither cut off nor under the row of tabs.
TEST_F(Pages, ATabOfAnotherKindKeepsToItsModule) {
  const auto tab = [](const char* kind) {
    return QString(R"({"template":{"tag":"NUV_TILE_%1_LIST"},"title":"%1","line":1,"itemMap":)"
                   R"({"1":{},"2":{},"3":{},"4":{},"5":{},"6":{},"7":{}}})")
        .arg(kind);
  };
  const QString page = R"({"data":{"moduleList":[{"type":"NUV_TAB","components":[%1,%2]}]}})";
  service.script(kPages, {.body = page.arg(tab("H"), tab("V")).toStdString()});
  openUncached();
  ASSERT_TRUE(runUntil([&] { return moduleIds().size() == 1; }));
  auto* module = shownIn<CMSModuleTabView>(container.get()).first();
  module->mvTabView->selectAtIndex(1, true);
  module->updateModuleView(true);
  const PosterView* poster = shownIn<CMSItemView>(module).first()->posterView;
  EXPECT_EQ(view::visibleRect(poster), poster->rect());
  EXPECT_GT(poster->mapTo(module, QPoint()).y(), module->mvTabView->geometry().bottom());
}

TEST_F(Pages, AWebPageThatDoesNotComeEndsWithTheFailureTip) {
  ASSERT_TRUE(openHome());
  const auto hasFailed = [&] {
    return tip() == "内容加载失败请刷新重试" && !container->loadIndicator->loadingView->animating();
  };
  // An answer of status 204 has no page, so the load just stops. The failure is told only after
  // the delay that follows a stop.
  service.script("/discover", {.status = 204});
  container->loadH5Channel(QString::fromStdString(service.baseAddress()) + "/discover", {});
  EXPECT_TRUE(runUntil(hasFailed));

  service.script("/search/", {.status = 500});
  NUVNotification::syncPostNotify(commands::kShowSearchPage, QVariantMap{{"searchKey", "山"}});
  // The search starts a load of its own, which must have replaced the failure of the page before;
  // otherwise the wait below would succeed at once and prove nothing.
  EXPECT_FALSE(hasFailed());
  EXPECT_TRUE(runUntil(hasFailed));
  // The blank document that stands for the failed page finishes loading as well. This leaves it
  // time to do so, and the tip must still tell of the failure.
  QTest::qWait(300);
  EXPECT_TRUE(hasFailed());
}

// Qt moves the focus on when the widget that has it is hidden. It must come to the container
// itself and not to some other control in the window.
TEST_F(Pages, TheFocusOfAPageThatGoesStaysInTheContainer) {
  ASSERT_TRUE(openHome());
  container->activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(container.get(), 30'000));
  container->cmsVC->list->scrollView->setFocus();
  container->cmsVC->hide();
  EXPECT_TRUE(container->hasFocus());
}

TEST_F(Pages, WhatWasWhollySeenIsReportedOnce) {
  QStringList reported;
  QObject::connect(ZTAnalytics::getInstance()->getDefaultTracker(), &ZTTracker::sent, &listener,
                   [&](const QVariantMap& event) {
                     if (event["event_id"] == "2201")
                       reported << event["args"].toMap()["spm"].toString();
                   });
  // Items of the recent list are left out, as are those that are partly hidden. The others must
  // have been reported under their own spm.
  const auto allSeenAreReported = [&] {
    return std::ranges::all_of(shownIn<CMSItemView>(container.get()), [&](CMSItemView* item) {
      return dynamic_cast<CMSPlayListItemView*>(item) || view::visibleRect(item) != item->rect() ||
             reported.contains(item->itemViewModel()->spmString);
    });
  };
  ASSERT_TRUE(openHome() && runUntil(allSeenAreReported));
  auto* rank = shownIn<CMSRankComponentView>(container.get()).value(0);
  scrollTo(rank);
  ASSERT_TRUE(runUntil([&] { return rank->allItemViews()[0] && allSeenAreReported(); }));
  const qsizetype before = reported.size();
  // The other tab brings 6 items that were not seen before. Going back to the first reports none
  // again, so the total rises by exactly 6.
  for (const int tab : {1, 0}) rank->mvTabView->selectAtIndex(tab, true);
  EXPECT_EQ(reported.size(), before + 6);
  position().setValue(0);
  EXPECT_TRUE(runUntil([&] { return reported.size() > before + 6; }));  // the next slide
  // removeDuplicates returns how many entries it took out, so 0 means that nothing was reported
  // twice.
  EXPECT_EQ(reported.removeDuplicates(), 0);
}

// Ten kinds of component, each with a negative, a huge and a non-numeric count, go into each of
// four kinds of module, among fields of the wrong type. The sound parts must still make 3 modules.
TEST_F(Pages, WhatIsSoundInADamagedAnswerShows) {
  QString components;
  for (const char* tag :
       {"FOCUS_H_LIST", "TILE_V_LIST", "TURNS_1", "LUNBO_A", "LUNBO_ZHUIJU", "LUNBO_REBANG",
        "RANK_A", "PIC_LIST", "TRACK_SPECULATE", "CHANNEL_FILTER_OPTIMAL"}) {
    for (const char* number : {"-5", "1e30", "[]"}) {
      QString items = R"("x":7)";
      for (int i = 0; i < 11; ++i)
        items +=
            QString(
                R"(,"%1":{"title":[],"action":3,"itemData":{"1":{},"2":0},"markExtend":{"type":"IMG"}})")
                .arg(i);
      components +=
          QString(
              R"({"template":{"tag":"NUV_%1"},"line":%2,"itemNum":%2,"showListExtra":{"a":{}},"changeText":{"text":"c"},"itemMap":{%3}},)")
              .arg(tag, number, items);
    }
  }
  QString modules = R"(null,{},{"type":"NORMAL","components":{}})";
  for (const char* type : {"NORMAL", "NUV_TAB", "NUV_TAG_JOIN", "NUV_FILTER_DRAWER"}) {
    modules +=
        QString(R"(,{"type":"%1","title":{},"components":[%2 5,{},{"template":1,"itemMap":[]}]})")
            .arg(type, components);
  }
  service.script(
      kPages,
      {.body = QString(R"({"data":{"hasNext":{},"moduleList":[%1]}})").arg(modules).toStdString()});
  openUncached();
  ASSERT_TRUE(runUntil([&] { return moduleIds().size() == 3; }));
  EXPECT_FALSE(shownIn<CMSItemView>(container.get()).isEmpty());
  // The clicks and the grab run the code that handles and paints these items, which merely
  // building them would not reach.
  for (QAbstractButton* button : shownIn<QAbstractButton>(container->cmsVC)) button->click();
  container->grab();

  // Here nothing can be shown at all, so the page must end with the error and a ring that has
  // stopped, instead of loading on.
  for (const char* body : {"[]", "{", R"({"data":3})", R"({"data":{"hasNext":true}})"}) {
    service.script(kPages, {.body = body});
    container->loadNativeChannel(body, {});
    EXPECT_TRUE(runUntil([&] {
      return container->cmsVC->showsError() && !container->loadIndicator->loadingView->animating();
    })) << body;
  }
}

// The page asks for a film named after its own host, so a command that is heard tells which host
// was obeyed. The channel's host is; the same page under the name localhost is not, and the count
// at the end is still 1.
TEST_F(Pages, OnlyAWebChannelsOwnHostIsObeyed) {
  service.script("/discover",
                 {.body = "<script>external.execute('', '|play||videoid||' + location.hostname); "
                          "document.title = location.hostname</script>",
                  .contentType = "text/html"});
  listen(commands::kPlayVideo);
  const QString page = QString::fromStdString(service.baseAddress()) + "/discover";
  ASSERT_TRUE(openHome());
  container->loadH5Channel(page, {});
  ASSERT_TRUE(runUntil([&] { return !heard.isEmpty(); }));
  EXPECT_TRUE(service.requests("/discover").at(0).headers["cookie"].find("nuv_skin=white") !=
              std::string::npos);

  auto* web = container->findChild<MVWebView*>();
  NUVNotification::syncPostNotify(commands::kFullScreenPlay);
  EXPECT_TRUE(web->isWindow());
  QTest::keyClick(web->windowHandle(), Qt::Key_Escape);
  EXPECT_FALSE(web->isWindow());
  NUVNotification::syncPostNotify(commands::kFullScreenPlay);
  EXPECT_TRUE(web->isWindow());
  // Opened during the full screen, which has to end and give the view back to the container before
  // the new page shows.
  NUVNotification::syncPostNotify(
      commands::kBuildinWebView,
      QVariantMap{{"url", QString(page).replace("127.0.0.1", "localhost")}});
  EXPECT_EQ(web->window(), container.get());
  // The script sets the title after it has asked for the film, so this title proves that the
  // request was made and ignored, not merely late.
  ASSERT_TRUE(runUntil([&] { return web->title() == "localhost"; }));
  // The address of a local file must end as a failed page, and the view must not have taken it on
  // even after the wait.
  container->loadH5Channel("file:///etc/passwd", {});
  ASSERT_TRUE(runUntil([&] { return tip() == "内容加载失败请刷新重试"; }));
  QTest::qWait(300);
  EXPECT_FALSE(web->url().isLocalFile());
  EXPECT_TRUE(web->showsFailure());
  EXPECT_EQ(heard.size(), 1);
}

}  // namespace
