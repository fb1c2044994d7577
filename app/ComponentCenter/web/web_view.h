#pragma once

#include <QHash>
#include <QTimer>
#include <QWidget>

#include <functional>

#include "app/ComponentCenter/web/web_engine.h"

class MVView;

// The application's view of web pages. The first one starts the web engine, which takes half a
// second: make it when a page is needed. All share one profile that keeps nothing on disk. They
// send the application's user agent, take no drops, show no alerts and open no windows.
// In place of a page that can't be had they show the application's own notice.
class MVWebView : public QWidget {
  Q_OBJECT

 public:
  // Gets the script's values as texts; what is missing, or no text or number, is the null text.
  using ScriptFunction = std::function<void(const QStringList& values)>;

  static constexpr char kBlankPage[] = "about:blank";

  // Whether it is http or https.
  static bool isWebAddress(const QUrl& url);
  // What the engine calls itself, told without starting it.
  static QString engineUserAgent();

  // `external` holds the functions of the object of that name in the main frame's scripts.
  explicit MVWebView(QHash<QString, ScriptFunction> external = {}, QWidget* parent = nullptr);
  ~MVWebView() override;

  QUrl url() const { return mPage ? mPage->url() : QUrl(); }
  QString title() const { return mPage ? mPage->title() : QString(); }
  // Null when the engine can't be had.
  WebPage* page() const { return mPage; }
  void load(const QUrl& url);

  // All but a web address and the blank page is refused, and shown as a failure.
  bool loadURL(const QUrl& url);
  // Whether the address has the host that was last given to loadURL.
  bool isOnLoadedHost(const QUrl& page) const;
  bool showsTrustedPage() const { return isTrustedPage(url()); }
  // Loads the page again, or tries the one that has failed. False when there is none to try.
  bool refresh();
  bool showsFailure() const { return !mFailureView->isHidden(); }

  // Only such a page is obeyed when it calls `external`. At first it is isOnLoadedHost.
  std::function<bool(const QUrl& page)> isTrustedPage;
  // What the button of the application's notice does.
  std::function<void()> tryAgain = [this] { refresh(); };

 signals:
  // A new document's scripts can run; its pictures may still be on their way.
  void documentCreated();
  void loadingChanged(const WebLoad& load);
  void loadFinished(bool ok);
  void titleChanged(const QString& title);
  // For http and https only. Unless the page is trusted, it takes the viewer's click; and a named
  // window of such a page is not reported but shown in this view.
  void newWindowRequested(const QUrl& url, bool isBlankTarget);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  void makePage();
  void takeLoad(const WebLoad& load);
  void endWait();
  void tryQuietly();
  void followLoad(const WebLoad& load);
  void showFailure(const QUrl& url);
  void receive(const QUrl& page, const QString& call);
  void openNamedWindow(const QUrl& url, bool trusted);

  const QHash<QString, ScriptFunction> mExternal;
  WebPage* mPage = nullptr;
  QWidget* const mFailureView;
  // Over the engine's widget, which is white until its first page can draw.
  MVView* const mCurtain;
  QTimer mWait;  // for a page's first bytes
  QUrl mAwaitedUrl;
  QUrl mFailedUrl;
  bool mHasDied = false;       // as the page may do each time
  bool mTriesQuietly = false;  // nothing tells of that load unless it brings a page
  QString mLoadedHost;
};
