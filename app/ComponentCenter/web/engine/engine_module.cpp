/*
 * The module that holds the web engine, reached from the client through the one exported function
 * at its end. Engine makes PageViews and passes cookies on, all on the default profile. A PageView
 * wraps a QWebEngineView and reports what happens through the WebPageEvents it was given. Calls
 * from page scripts travel from the `external` object in the page's world to relay.js in a
 * separate world, then over the web channel to Bridge, and so into the same events.
 */
#include <QCoreApplication>
#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QPointer>
#include <QTimer>
#include <QWebChannel>
#include <QWebEngineCookieStore>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineProfile>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineView>

#include <utility>

#include "app/ComponentCenter/web/web_engine.h"

namespace {

constexpr auto kPageWorld = QWebEngineScript::MainWorld;
// Scripts of the page can't reach objects of this world, so they see neither the channel nor the
// bridge, only what external.js gives them.
constexpr auto kOurWorld = QWebEngineScript::ApplicationWorld;
constexpr std::chrono::seconds kProcessStart{10};

// A resource that can't be opened gives a warning and an empty text, not a failure.
QString resourceText(const QString& path) {
  QFile file(path);
  if (!file.open(QIODevice::ReadOnly)) qWarning("trans file to string failed..");
  return file.readAll();
}

// Injected at document creation, the script runs before those of the page, and again for each new
// document.
void addScript(QWebEnginePage* page, QWebEngineScript::ScriptWorldId world, const QString& source) {
  QWebEngineScript script;
  script.setSourceCode(source);
  script.setWorldId(world);
  script.setInjectionPoint(QWebEngineScript::DocumentCreation);
  script.setRunsOnSubFrames(false);
  page->scripts().insert(script);
}

WebLoad::Status statusOf(const QWebEngineLoadingInfo& load) {
  switch (load.status()) {
    case QWebEngineLoadingInfo::LoadStartedStatus:
      return WebLoad::kStarted;
    case QWebEngineLoadingInfo::LoadStoppedStatus:
      return WebLoad::kStopped;
    case QWebEngineLoadingInfo::LoadSucceededStatus:
      return WebLoad::kSucceeded;
    default:
      return WebLoad::kFailed;
  }
}

// What Qt asks in the name of a page that wants to keep the viewer.
bool isAboutLeaving(const QString& question) {
  return question ==
         QCoreApplication::translate("QWebEnginePage",
                                     "Are you sure you want to leave this page? Changes that you "
                                     "made may not be saved.");
}

class QuietPage : public QWebEnginePage {
 public:
  using QWebEnginePage::QWebEnginePage;

 protected:
  // A foreign page could lock all windows with them, or ask for a password in our name.
  void javaScriptAlert(const QUrl&, const QString&) override {}
  // Qt puts the question about leaving a page through here too. Answering it with yes lets the
  // navigation go on; other questions get a no, as if the viewer had cancelled.
  bool javaScriptConfirm(const QUrl&, const QString& question) override {
    return isAboutLeaving(question);
  }
  bool javaScriptPrompt(const QUrl&, const QString&, const QString&, QString*) override {
    return false;
  }
  // Pages print what they like, tokens too.
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString&, int,
                                const QString&) override {}
};

// What relay.js calls.
class Bridge : public QObject {
  Q_OBJECT

 public:
  // Keeps a reference to the events that PageView owns, not a copy, so the events must stay in
  // place while calls can arrive.
  Bridge(const WebPageEvents& events, QObject* parent) : QObject(parent), mEvents(events) {}

  Q_INVOKABLE void announce() { mEvents.documentCreated(); }
  Q_INVOKABLE void receive(const QString& page, const QString& call) {
    mEvents.called(QUrl(page), call);
  }

 private:
  const WebPageEvents& mEvents;
};

class PageView final : public QWebEngineView, public WebPage {
 public:
  // The page is set first, because settings(), the bridge and the connections all belong to the
  // page that is current at that moment. The engine's own error pages are off, so that MVWebView
  // can show its failure view instead.
  PageView(const QStringList& functions, WebPageEvents events, QWidget* parent)
      : QWebEngineView(parent), mEvents(std::move(events)) {
    setPage(new QuietPage(QWebEngineProfile::defaultProfile(), this));
    setAcceptDrops(false);
    setContextMenuPolicy(Qt::NoContextMenu);
    settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
    settings()->setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
    installBridge(functions);
    reportEvents();
  }

  QWidget* widget() override { return this; }
  void load(const QUrl& url) override {
    // Each load gets its own timer, which dies with the view. If no render process runs after ten
    // seconds, the load is reported as failed with the address that was asked for, since url() may
    // not name it.
    QWebEngineView::load(url);
    // The engine doesn't tell when it can start none.
    QTimer::singleShot(kProcessStart, this, [this, url] {
      if (page()->renderProcessPid() == 0) reportDeadProcess(url);
    });
  }
  void reload() override { QWebEngineView::reload(); }
  bool isLoading() const override { return page()->isLoading(); }
  QUrl url() const override { return QWebEngineView::url(); }
  QString title() const override { return QWebEngineView::title(); }
  void setBackgroundColor(const QColor& color) override { page()->setBackgroundColor(color); }
  void runJavaScript(const QString& script) override { page()->runJavaScript(script); }

 protected:
  // Dropping a file or link on the page would otherwise make the engine handle it, for instance by
  // opening it in place of the page.
  void dragEnterEvent(QDragEnterEvent*) override {}
  void dropEvent(QDropEvent*) override {}

 private:
  void installBridge(const QStringList& functions) {
    auto* channel = new QWebChannel(this);
    channel->registerObject("bridge", new Bridge(mEvents, this));
    page()->setWebChannel(channel, kOurWorld);

    const QByteArray names = QJsonDocument(QJsonArray::fromStringList(functions)).toJson();
    // Joined into one script, so that the channel's library is defined before relay.js runs.
    addScript(page(), kOurWorld,
              resourceText(":/qtwebchannel/qwebchannel.js") + resourceText(":/web/relay.js"));
    // external.js must evaluate to a function, which is called at once with the names: for "a" and
    // "b" the source ends in (["a","b"]).
    addScript(page(), kPageWorld, resourceText(":/web/external.js") + '(' + names + ')');
  }

  void reportEvents() {
    connect(page(), &QWebEnginePage::loadingChanged, this,
            [this](const QWebEngineLoadingInfo& load) {
              mEvents.loadingChanged({load.url(), statusOf(load), load.errorCode()});
            });
    connect(page(), &QWebEnginePage::renderProcessTerminated, this,
            [this] { reportDeadProcess(url()); });
    // The request is only reported. As nothing here opens it in a page, the engine makes no window
    // of its own.
    connect(page(), &QWebEnginePage::newWindowRequested, this,
            [this](QWebEngineNewWindowRequest& request) {
              mEvents.newWindowRequested(request.requestedUrl(), request.isUserInitiated());
            });
    connect(this, &QWebEngineView::loadFinished, this, mEvents.loadFinished);
    connect(this, &QWebEngineView::titleChanged, this, mEvents.titleChanged);
  }

  // Takes the form of a failed load, so that the view handles a dead process on the same path as
  // other failures.
  void reportDeadProcess(const QUrl& page) {
    mEvents.loadingChanged({page, WebLoad::kFailed, WebLoad::kProcessDied});
  }

  // None of these functions is checked before its call, so all must be set: an empty std::function
  // throws.
  const WebPageEvents mEvents;
};

class Engine final : public WebEngine {
 public:
  WebPage* makePage(const QStringList& functions, WebPageEvents events, QWidget* parent) override {
    return new PageView(functions, std::move(events), parent);
  }

  // Setting it makes every page of the profile load again.
  void setUserAgent(const QString& agent) override {
    if (profile()->httpUserAgent() != agent) profile()->setHttpUserAgent(agent);
  }

  // The connections have no context object and last as long as the cookie store. Calling this
  // again would add further handlers beside the first ones.
  void followCookies(std::function<void(const QNetworkCookie&)> added,
                     std::function<void(const QNetworkCookie&)> removed) override {
    QObject::connect(cookies(), &QWebEngineCookieStore::cookieAdded, std::move(added));
    QObject::connect(cookies(), &QWebEngineCookieStore::cookieRemoved, std::move(removed));
  }
  void setCookie(const QNetworkCookie& cookie, const QUrl& origin) override {
    cookies()->setCookie(cookie, origin);
  }
  void deleteAllCookies() override { cookies()->deleteAllCookies(); }

 private:
  static QWebEngineProfile* profile() { return QWebEngineProfile::defaultProfile(); }
  static QWebEngineCookieStore* cookies() { return profile()->cookieStore(); }
};

}  // namespace

// C linkage keeps the name as it is written, because webEngine() looks it up with dlsym. A change
// here needs the same change there.
extern "C" Q_DECL_EXPORT WebEngine* mirvoWebEngine() {
  static Engine engine;
  return &engine;
}

#include "engine_module.moc"
