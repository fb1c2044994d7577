// Pages that cover a channel's page.

#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/DB/realm_fetcher.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/MainCenter/cms_data/request.h"
#include "app/MainCenter/cms_modules/load_tip_view.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_page/container.h"
#include "app/MainCenter/cms_page/load_indicator.h"
#include "app/MainCenter/cms_page/page_view.h"
#include "app/MainCenter/cms_view_models/page_cache.h"
#include "app/NUVNotification/commands.h"
#include "service/local_service.h"
#include "tests/qt_main/test_window.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using support::runUntil;

constexpr char kPages[] = "/columnbus";

// Each test gets a container and a local service of its own, while the fetchers behind them are
// singletons that live on from test to test.
class Covers : public testing::Test {
 protected:
  Covers() {
    NUVRealmFetcher::sharedInstance()->setup();
    service.script("/picture/", {.status = 404});
    container.resize(1256, 900);
    container.searchedWordChanged = [this](const QString& word) { words << word; };
  }
  ~Covers() override {
    // Waits for the completions queued so far, so that none is still running when the members go.
    CMSRequest::sharedInstance()->completionQueue->sync([] {});
  }

  static void search(const QString& word) {
    NUVNotification::syncPostNotify(commands::kShowSearchPage, QVariantMap{{"searchKey", word}});
  }
  bool marksAChannel() const {
    return std::ranges::any_of(container.channelVC->findChildren<CMSChannelButton*>(),
                               &CMSChannelButton::selected);
  }
  bool isTipShown() const { return container.loadIndicator->cmsLoadTipView->isVisible(); }

  // The order of these members counts: the container is built when the service's address is in the
  // environment already, and is destroyed before the service.
  service::LocalService service;
  support::ScopedVariable address{"MIRVO_SERVICE", service.baseAddress()};
  CMSContainerViewController container;
  QStringList words;
};

// The delay of one second leaves time to cover the page and uncover it while its answer is still
// out. The second cover then stays until the rows have come, and neither the loading nor its end
// may show the tip.
TEST_F(Covers, ACoveredPageIsSilentAndGoesOnLoadingWhenItIsBack) {
  service.script(kPages, {.delay = 1s});
  container.show();
  ASSERT_TRUE(runUntil([&] { return isTipShown(); }));
  EXPECT_TRUE(marksAChannel());

  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  EXPECT_FALSE(isTipShown() || marksAChannel());
  container.mediaDownloadVC->closeBtnClick();
  EXPECT_TRUE(isTipShown() && marksAChannel());

  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  bool spoke = false;
  // The condition doubles as a probe: at each poll it notes whether the tip was visible, so that a
  // tip which came and went is caught too.
  ASSERT_TRUE(runUntil([&] {
    spoke = spoke || isTipShown();
    return container.cmsVC->list->tableView->rowView(0) != nullptr;
  }));
  // Gives a notice that comes just after the rows the time to appear.
  QTest::qWait(100);
  EXPECT_FALSE(spoke || isTipShown());
}

// 精选 is cached before the delay is set, so it returns at once while the request for 电影 is still
// out. Covering and uncovering would bring the tip back if that abandoned load still counted.
TEST_F(Covers, AChannelThatWasLeftWhileItLoadedSaysNothingLater) {
  container.show();
  const auto hasRows = [&] { return container.cmsVC->list->tableView->rowView(0) != nullptr; };
  ASSERT_TRUE(runUntil(hasRows));
  ASSERT_TRUE(runUntil([] {
    return CMSCacheDataFetcher::sharedInstance()->cacheDataForChannel("精选") != nullptr;
  }));
  service.script(kPages, {.delay = 1s});
  container.loadNativeChannel("电影", {});
  ASSERT_TRUE(runUntil([&] { return isTipShown(); }));
  container.loadNativeChannel("精选", {});
  ASSERT_TRUE(runUntil(hasRows));
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  container.mediaDownloadVC->closeBtnClick();
  EXPECT_FALSE(isTipShown());
}

// The refresh comes while the web page is covered, so the start of its loading must not be shown.
TEST_F(Covers, ARefreshedWebChannelIsSilentToo) {
  container.show();
  container.loadH5Channel(QString::fromStdString(service.baseAddress()) + "/discover", {});
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  NUVNotification::syncPostNotify(commands::kRefreshCurrentPage);
  EXPECT_FALSE(isTipShown());
}

// The words follow the page in view: 山 for the search, empty under the download page, 山 once that
// closes, 海 for the next search with no empty text between, and empty again for the channel.
TEST_F(Covers, TheSearchedWordIsKnownWhileItsResultsAreInView) {
  container.show();
  search("山");
  NUVNotification::syncPostNotify(commands::kShowDownloadPage);
  container.mediaDownloadVC->closeBtnClick();
  search("海");
  container.loadNativeChannel("电影", {});
  EXPECT_EQ(words, QStringList({"山", "", "山", "海", ""}));
  EXPECT_TRUE(marksAChannel());
}

}  // namespace
