#pragma once

#include <QWidget>

#include <functional>

#include "sdk/kit/weak.h"

class MVWebView;
class PageTitleBar;

class WebFloatingViewDelegate {
 public:
  virtual void startLoading() = 0;
  // The page's scripts can run, its load has failed, or the view closes.
  virtual void endLoading() = 0;

 protected:
  ~WebFloatingViewDelegate() = default;
};

// What a page can ask of the application. A value that the script left out is the null text.
struct PageLinkRouter {
  std::function<void(const QString& flag, const QString& protocol)> parseH5Protocol;
  std::function<void(const QString& url)> parseH5BrakkaProtocol;
  std::function<void(const QString& url)> parseH5BlankUrlProtocol;
  std::function<void(const QString& url)> parseH5BuildinProtocol;
};

// A web page over the content area, under a strip with a close button. It obeys the service's pages
// and those on the host last given to loadURL. Making it starts the web engine.
class WebFloatingViewController : public QWidget {
 public:
  explicit WebFloatingViewController(PageLinkRouter router, QWidget* parent = nullptr);

  // Only http, https and the blank page are loaded.
  void loadURL(const QUrl& url);
  void loadBlank();
  void refreshCurrentFloat();
  // Hides the view; its owner shows it again for the next page.
  void closeFloatView();
  // It may be taken away for the full screen, and then be put back.
  MVWebView* flaoatWebView() const { return mWebView; }
  void putWebViewBack();

  kit::Weak<WebFloatingViewDelegate> delegate;

 private:
  MVWebView* makeWebView();
  PageTitleBar* makeTitleView();
  void startLoading();
  void endLoading();

  const PageLinkRouter mRouter;
  MVWebView* const mWebView;
};
