#pragma once

#include <QColor>
#include <QString>
#include <QUrl>

#include <functional>

class QNetworkCookie;
class QWidget;

// The web engine's library would cost every start 30 MB and much of its time, so a module of its
// own brings it with the first page. This is all that the two sides know of each other. Main thread
// only.

struct WebLoad {
  enum Status { kStarted, kStopped, kSucceeded, kFailed };
  static constexpr int kProcessDied = -1;  // beside the engine's own codes
  static constexpr int kTimedOut = -7;     // the engine's own

  QUrl url;
  Status status;
  // The engine's own codes are negative; others are the server's.
  int errorCode;
};

// What a page tells its view.
struct WebPageEvents {
  // A new document's scripts can run.
  std::function<void()> documentCreated;
  std::function<void(const WebLoad& load)> loadingChanged;
  std::function<void(bool ok)> loadFinished;
  std::function<void(const QString& title)> titleChanged;
  std::function<void(const QUrl& url, bool byViewer)> newWindowRequested;
  // A script of the main frame has called `external`. `call` is a JSON array: the function's name,
  // and the array of its values. Without a name it asks for a named window.
  std::function<void(const QUrl& page, const QString& call)> called;
};

class WebPage {
 public:
  virtual ~WebPage() = default;

  virtual QWidget* widget() = 0;  // owns the page
  virtual void load(const QUrl& url) = 0;
  virtual void reload() = 0;
  virtual bool isLoading() const = 0;
  virtual QUrl url() const = 0;
  virtual QString title() const = 0;
  virtual void setBackgroundColor(const QColor& color) = 0;
  virtual void runJavaScript(const QString& script) = 0;
};

// All pages share one profile, which keeps nothing on disk.
class WebEngine {
 public:
  virtual ~WebEngine() = default;

  // `functions` are those of the page's object `external`.
  virtual WebPage* makePage(const QStringList& functions, WebPageEvents events,
                            QWidget* parent) = 0;
  virtual void setUserAgent(const QString& agent) = 0;

  virtual void followCookies(std::function<void(const QNetworkCookie&)> added,
                             std::function<void(const QNetworkCookie&)> removed) = 0;
  virtual void setCookie(const QNetworkCookie& cookie, const QUrl& origin) = 0;
  virtual void deleteAllCookies() = 0;
};

// Loads the module at the first call. Null when it can't be had.
WebEngine* webEngine();
