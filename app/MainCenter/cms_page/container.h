#pragma once

#include <functional>
#include <optional>

#include "app/MainCenter/channel_bar/channel_column.h"
#include "app/MainCenter/channel_bar/second_channel_view.h"
#include "app/MainCenter/floating_page/floating_page.h"
#include "app/kit/event_monitor.h"

class CMSViewController;
class LoadIndicator;
class MediaDownloadViewController;
namespace kit {
class PinLayout;
}

// The content area of the main window: the channels at the left, and beside them one page, which is
// a channel's own or a web page; the floating and the download page cover either. It obeys the page
// commands. The web engine starts with the first web page.
class CMSContainerViewController : public QWidget,
                                   public CMSChannelViewDelegate,
                                   public CMSSecondChannelViewDelegate,
                                   public WebFloatingViewDelegate {
 public:
  explicit CMSContainerViewController(QWidget* parent = nullptr);
  ~CMSContainerViewController() override;

  // Of the page in view, for the analytics.
  QString currentVvSource() const { return showsFloatingPage() ? mFloatVvSource : mCmsVvSource; }
  void refreshCurrentPage();
  MVWebView* webViewInSight() const;  // null while a page of another kind is in view
  // Before the application quits: ends the downloads.
  void destructor();

  void loadSecondChannelView(const CMSChannelItems& items) override;
  bool keepPageAmong(const CMSChannelItems& items) override;
  bool isPageCovered() const override;
  void loadNativeChannel(const QString& channelId, const QString& vvSource) override;
  void loadH5Channel(const QString& url, const QString& vvSource) override;
  bool showsNativeChannel(const QString& channelId) const override;
  void startLoading() override;
  void endLoading() override;

  CMSChannelViewController* const channelVC;
  QWidget* const containerView;  // at the right of the channels
  CMSSecondChannelView* const secondChannelView;
  QWidget* const cmsView;  // holds a channel's page
  CMSViewController* const cmsVC;
  MediaDownloadViewController* const mediaDownloadVC;  // works while it is hidden too
  LoadIndicator* const loadIndicator;
  // Gets the word of the search results when they come into view, and the empty text when another
  // page does.
  std::function<void(const QString& word)> searchedWordChanged;

 private:
  enum PageType { kNativePage = 0, kWebPage = 1, kNoPage = 2 };

  void setupNotification();
  void updateLayout();
  void switchContainerViewPage(PageType kind);
  void coverWith(QWidget* page);
  QWidget* pageInView() const;
  void pageInViewChanged();
  void takeLoadNotice(bool isLoading, void (LoadIndicator::*notice)());
  void showNotice(const QWidget* page, void (LoadIndicator::*notice)());
  void loadDownloadPage();
  void networkChanged(const QVariantList& statuses);
  void loadCookieComplete(const QString& viewer);
  void refreshForViewer();
  bool focusNextPrevChild(bool next) override;

  // In container_web.cpp.
  MVWebView* cmsWebView();
  void watchNavigation(MVWebView* view);
  void loadWebPage(const QString& address);
  void reloadWebPage();
  void buildinWebViewNotificationAction(const QString& url);
  void goFloatNotificationAction(const QString& url);
  void searchPage(const QString& key);
  void subscribePage();
  void loadFloatingPage(const QString& address, const QString& searchedWord = "");
  bool showsFloatingPage() const { return mWebFloatVC && !mWebFloatVC->isHidden(); }
  void fullScreenPlay();
  void normalScreenPlay();
  void cleanCookieAfterLogout();
  bool eventFilter(QObject* page, QEvent* event) override;

  kit::PinLayout* const mAreaPins;
  kit::PinLayout* const mPagePins;
  MVWebView* mCmsWebView = nullptr;
  WebFloatingViewController* mWebFloatVC = nullptr;
  MVWebView* mFullScreenView = nullptr;  // a window of its own for that time
  std::optional<kit::EventMonitor> mFullScreenKeys;
  CMSChannelItems mCmsItemModelArray;
  PageType mCurrentPageType = kNoPage;  // as last loaded through the channels
  QString mWebChannelHost;              // obeyed like the service's own
  QString mCmsVvSource;
  QString mFloatVvSource;
  QString mSearchedWord = "";  // of the floating page
  bool mIsCmsLoading = false;
  bool mShouldRefreshAfterLogin = false;  // even when the page was asked for in the viewer's name
  bool mUseOldSecondChannel = false;
  bool mFloatHasFailed = false;  // the empty document that stands for its page ends loading too
};
