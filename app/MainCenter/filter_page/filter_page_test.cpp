/*
 * Runs the filter page in a shown window against a local service with scripted answers. The tests
 * pick choices as a viewer would, wait until titles or messages appear, and compare them and the
 * requests received with what is expected. They cover paging, late answers, failures and the
 * parameters sent. The fixture's members depend on their order, since the page must find the
 * service's address when it is built.
 */
#include <QJsonDocument>
#include <QScrollBar>

#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/cms_items/item_view.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/filter_page/filter_page.h"
#include "service/interface.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;

constexpr char kAction[] = "mirvo.content.shows.by_category.mininuv.new";
// Stands in a list of page sizes for an answer with status 500.
constexpr int kFails = -1;
constexpr int kStep = 200;

// Builds an answer with one list component. The titles count on from `first`, while the item keys
// start at 1: pageOf(40, 2, 82) holds the titles "40" and "41" under the keys "1" and "2".
std::string pageOf(int first, int count, int total) {
  QVariantMap items;
  for (int i = 0; i < count; ++i)
    items[QString::number(i + 1)] = QVariantMap{{"title", QString::number(first + i)}};
  const QVariantMap component{{"template", QVariantMap{{"tag", "NUV_TILE_V_LIST"}}},
                              {"itemMap", items}};
  const QVariantMap data{
      {"moduleList", QVariantList{QVariantMap{{"components", QVariantList{component}}}}}};
  return QJsonDocument::fromVariant(QVariantMap{{"zevidTotal", total}, {"data", data}})
      .toJson()
      .toStdString();
}

// A tab with three rows of two choices each. `fixedRow` names the row whose value is the tab's own
// title; that row is then hidden.
CMSFilterItem tab(const QString& title, const QString& fixedRow = {}) {
  const auto row = [](const QString& name, const QStringList& choices) {
    CMSFilterCategory category{name, {}, {}};
    for (const QString& choice : choices) category.filterDataItems.append({choice, {}, {}, {}});
    return category;
  };
  return {.title = title,
          .property = {{"filterType", fixedRow}},
          .filterCategories = {row("排序", {"最热", "最新"}), row("类型", {"全部", "喜剧"}),
                               row("地区", {"全部", "海外"})}};
}

class FilterPage : public testing::Test {
 protected:
  FilterPage() {
    page.resize(952, 700);
    page.show();
  }

  // Those that lie wholly within their component, line by line.
  QStringList titles() const {
    // The map sorts by module, then y, then x, which gives reading order whatever order the child
    // widgets are found in.
    QMap<std::tuple<int, int, int>, QString> shown;
    for (int row = 0; QWidget* module = list().tableView->rowView(row); ++row) {
      for (const CMSItemView* item : widgetsIn<CMSItemView>(module)) {
        if (item->isVisible() && item->parentWidget()->rect().contains(item->geometry()))
          shown[{row, item->y(), item->x()}] = item->itemViewModel()->title;
      }
    }
    return shown.values();
  }

  // The cast also tells apart classes without the Q_OBJECT macro, which findChildren cannot do by
  // type.
  template <class View>
  static QList<View*> widgetsIn(QWidget* parent) {
    QList<View*> views;
    for (QWidget* child : parent->findChildren<QWidget*>()) {
      if (auto* view = dynamic_cast<View*>(child)) views << view;
    }
    return views;
  }

  ModuleList& list() const { return *page.filterResultView->list; }
  void click(int row, int button) {
    page.filterView->filterRowViews()[row]->buttons()[button]->click();
  }

  // Runs the action, waits for a new request and for titles on screen, and returns the new
  // request's order, genre and area. The old number of requests is the index of the first new one.
  // The query and the body are joined, so a parameter is found in either; one that was not sent
  // leaves its place empty, as in "最热//".
  std::string queryAfter(const std::function<void()>& action) {
    const size_t before = service.requests(kAction).size();
    action();
    EXPECT_TRUE(support::runUntil(
        [&] { return service.requests(kAction).size() > before && !titles().isEmpty(); }));
    const service::HttpRequest request = service.requests(kAction).at(before);
    auto query = service::parseQuery(
        request.target.substr(request.target.find('?') + 1) + '&' + request.body, true);
    return query["orderby"] + '/' + query["genre"] + '/' + query["area"];
  }

  // Declared before the service that calls it. The page comes last, so that it is built after the
  // address is set and destroyed while the service still exists.
  std::function<void()> onRequest = [] {};
  service::LocalService service{
      {.onRequest = [this](const service::HttpRequest&) { onRequest(); }}};
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  CMSFilterViewController page;
};

TEST_F(FilterPage, ListsEveryResultOnceAndInOrder) {
  const struct {
    std::vector<int> pages;
    int total;
  } cases[] = {
      {{40, 42, 18}, 100}, {{40, 42}, 82}, {{100}, 100}, {{42, kFails, 42}, 84}, {{0, 0, 0}, 0}};
  for (const auto& c : cases) {
    std::atomic<size_t> asked = 0;
    int sent = 0;
    onRequest = [&] {
      // A request beyond the list gets an empty page and still counts, so asking too often shows
      // in `asked`.
      const int count = asked < c.pages.size() ? c.pages[asked] : 0;
      service.script(kAction, count == kFails
                                  ? service::Script{.status = 500}
                                  : service::Script{.body = pageOf(sent, count, c.total)});
      // A failure adds nothing, so in the case with 42, a failure and 42, the third answer starts
      // at title 42 as the second should have.
      sent += std::max(0, count);
      ++asked;
    };
    QStringList expected;
    for (int i = 0; i < c.total; ++i) expected << QString::number(i);
    page.reloadWith(tab("全部"), "电影");
    EXPECT_TRUE(support::runUntil([&] {
      // Again and again from the top, as items are made only when they come near.
      QScrollBar* position = list().scrollView->verticalScrollBar();
      position->setValue(position->value() < position->maximum() ? position->value() + kStep : 0);
      return c.total > 0 ? titles().size() >= c.total
                         : page.filterResultView->noResultTextField->isVisible();
    }));
    // Leaves time for a surplus request or a doubled item to show up before the exact comparison.
    QTest::qWait(100);
    EXPECT_EQ(titles(), expected);
    EXPECT_EQ(asked, c.pages.size());
  }
  // The page that failed was asked for again.
  const auto requests = service.requests(kAction);
  // The first three cases make 3 + 2 + 1 = 6 requests. The fourth then has its first page at index
  // 6, the failed second page at 7 and its repeat at 8.
  for (const size_t index : {7, 8})
    EXPECT_NE((requests.at(index).target + requests.at(index).body).find("page=2"),
              std::string::npos);
}

TEST_F(FilterPage, OnlyTheLatestPickCounts) {
  service.script(kAction, {.delay = 500ms, .body = pageOf(500, 3, 3)});
  page.reloadWith(tab("全部"), "电影");
  ASSERT_TRUE(support::runUntil([&] { return service.requests(kAction).size() == 1; }));
  QTest::qWait(50);
  service.script(kAction, {.body = pageOf(0, 2, 2)});
  // Going to the second choice and back ends with the choice of the slow first request, so the
  // late answer cannot be told by its parameters.
  click(0, 1);
  click(0, 0);
  ASSERT_TRUE(support::runUntil([&] { return !titles().isEmpty(); }));
  // Outlasts the delay of 500 ms, so the late titles from 500 on would be seen by now if they were
  // taken.
  QTest::qWait(700);
  EXPECT_EQ(titles(), QStringList({"0", "1"}));
}

TEST_F(FilterPage, AFailureIsNoEmptyResultAndLeavesNoOldCount) {
  service.script(kAction, {.body = pageOf(0, 2, 2)});
  page.reloadWith(tab("全部"), "电影");
  ASSERT_TRUE(support::runUntil([&] { return !titles().isEmpty(); }));
  const QLabel* count = page.filterView->filterRowViews()[0]->totalResultTextField;
  EXPECT_TRUE(count->isVisible());

  // The first round recovers through reloadCurrentPage. The second does nothing, so the page has
  // to ask again by itself.
  for (const bool isReloaded : {true, false}) {
    service.script(kAction, {.status = 500});
    click(1, 1);
    // Checked without waiting: the count is hidden within the click, before an answer can arrive.
    EXPECT_FALSE(count->isVisible());
    const QWidget* error = page.filterResultView->netErrorView;
    ASSERT_TRUE(support::runUntil([&] { return error->isVisible(); }));
    EXPECT_FALSE(page.filterResultView->noResultTextField->isVisible());

    service.script(kAction, {.body = pageOf(0, 2, 2)});
    if (isReloaded) page.reloadCurrentPage();
    ASSERT_TRUE(support::runUntil([&] { return !titles().isEmpty(); }));
    EXPECT_FALSE(error->isVisible());
    EXPECT_TRUE(count->isVisible());
  }
}

TEST_F(FilterPage, AsksForWhatTheRowsShow) {
  service.script(kAction, {.body = pageOf(0, 2, 2)});
  EXPECT_EQ(queryAfter([&] { page.reloadWith(tab("全部"), "电影"); }), "最热//");
  EXPECT_EQ(queryAfter([&] { click(1, 1); }), "最热/喜剧/");
  EXPECT_EQ(queryAfter([&] { click(2, 1); }), "最热/喜剧/海外");
  EXPECT_EQ(queryAfter([&] { click(0, 2); }), "最热//海外");  // the first chip
  // A reload repeats the picks; it does not return to the first choices.
  EXPECT_EQ(queryAfter([&] { page.reloadCurrentPage(); }), "最热//海外");
  EXPECT_EQ(page.filterView->filterRowViews()[1]->selectedButton()->text(), "全部");
  EXPECT_EQ(page.filterView->filterRowViews()[2]->selectedButton()->text(), "海外");
  EXPECT_EQ(queryAfter([&] { page.reloadWith(tab("爱情", "类型"), "电影"); }), "最热/爱情/");
  EXPECT_TRUE(page.filterView->filterRowViews()[1]->isHidden());
}

}  // namespace
