#include "app/ComponentCenter/web/web_view.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QWebChannel>
#include <QWebEngineNewWindowRequest>
#include <QWebEngineProfile>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>

#include <utility>

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/web/cookie_manager.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr auto kPageWorld = QWebEngineScript::MainWorld;
constexpr auto kOurWorld = QWebEngineScript::ApplicationWorld;

bool isWebAddress(const QUrl& url) { return url.scheme() == "http" || url.scheme() == "https"; }

QString resourceText(const QString& path) {
  QFile file(path);
  if (!file.open(QIODevice::ReadOnly)) qWarning("trans file to string failed..");
  return file.readAll();
}

void addScript(QWebEnginePage* page, QWebEngineScript::ScriptWorldId world, const QString& source) {
  QWebEngineScript script;
  script.setSourceCode(source);
  script.setWorldId(world);
  script.setInjectionPoint(QWebEngineScript::DocumentCreation);
  script.setRunsOnSubFrames(false);
  page->scripts().insert(script);
}

class QuietPage : public QWebEnginePage {
 public:
  using QWebEnginePage::QWebEnginePage;

 protected:
  void javaScriptAlert(const QUrl&, const QString&) override {}
  // Pages print what they like, tokens too.
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString&, int,
                                const QString&) override {}
};

// What relay.js calls.
class Bridge : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  Q_INVOKABLE void announce() { emit view()->documentCreated(); }
  Q_INVOKABLE void receive(const QString& page, const QString& call) { receiver(QUrl(page), call); }

  std::function<void(const QUrl& page, const QString& call)> receiver;

 private:
  MVWebView* view() const { return static_cast<MVWebView*>(parent()); }
};

}  // namespace

QString MVWebView::engineUserAgent() {
  return QString(
             "Mozilla/5.0 (X11; Linux %1) AppleWebKit/537.36 (KHTML, like Gecko) "
             "QtWebEngine/%2 Chrome/%3 Safari/537.36")
      .arg(QSysInfo::currentCpuArchitecture(), qWebEngineVersion(), qWebEngineChromiumVersion());
}

MVWebView::MVWebView(QHash<QString, ScriptFunction> external, QWidget* parent)
    : QWebEngineView(parent),
      isTrustedPage([this](const QUrl& page) { return isOnLoadedHost(page); }),
      mExternal(std::move(external)) {
  QWebEngineProfile* profile = QWebEngineProfile::defaultProfile();
  // Setting it makes every page of the profile load again.
  const QString& agent = MVConfiguration::sharedInstance()->httpRequestUserAgent;
  if (profile->httpUserAgent() != agent) profile->setHttpUserAgent(agent);
  CookieManager::sharedInstance()->joinJarAndPages();

  setPage(new QuietPage(profile, this));
  setAcceptDrops(false);
  setContextMenuPolicy(Qt::NoContextMenu);
  settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
  installBridge();
  connect(page(), &QWebEnginePage::newWindowRequested, this,
          [this](QWebEngineNewWindowRequest& request) {
            if (!isWebAddress(request.requestedUrl())) return;
            if (request.isUserInitiated() || showsTrustedPage())
              emit newWindowRequested(request.requestedUrl(), true);
          });
}

void MVWebView::installBridge() {
  auto* bridge = new Bridge(this);
  bridge->receiver = [this](const QUrl& page, const QString& call) { receive(page, call); };
  auto* channel = new QWebChannel(this);
  channel->registerObject("bridge", bridge);
  page()->setWebChannel(channel, kOurWorld);

  const QByteArray names = QJsonDocument(QJsonArray::fromStringList(mExternal.keys())).toJson();
  addScript(page(), kOurWorld,
            resourceText(":/qtwebchannel/qwebchannel.js") + resourceText(":/web/relay.js"));
  addScript(page(), kPageWorld, resourceText(":/web/external.js") + '(' + names + ')');
}

bool MVWebView::loadURL(const QUrl& url) {
  if (!isWebAddress(url) && url != QUrl("about:blank")) return false;
  mLoadedHost = url.host();
  load(url);
  return true;
}

bool MVWebView::isOnLoadedHost(const QUrl& page) const {
  return !mLoadedHost.isEmpty() && page.host() == mLoadedHost;
}

// The view's own address would not do: it names a new page while the old one's scripts still run.
void MVWebView::receive(const QUrl& page, const QString& call) {
  const QJsonArray nameAndValues = QJsonDocument::fromJson(call.toUtf8()).array();
  const QString name = nameAndValues.at(0).toString();
  QStringList values;
  for (const QJsonValue value : nameAndValues.at(1).toArray())
    values.append(textOf(value.toVariant()));

  const bool trusted = isTrustedPage(page);
  if (name.isEmpty()) return openNamedWindow(QUrl(values.value(0)), trusted);
  if (trusted && mExternal.contains(name)) mExternal[name](values);
}

void MVWebView::openNamedWindow(const QUrl& url, bool trusted) {
  if (!isWebAddress(url)) return;
  // An owner would hand the address to loadURL, and so trust a host that a stranger has named.
  if (!trusted) return load(url);
  emit newWindowRequested(url, false);
}

#include "web_view.moc"
