#include "app/ComponentCenter/web/web_view.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/theme.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QWebChannel>
#include <QWebEngineLoadingInfo>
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
constexpr int kFirstServerError = 500;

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

// The engine's own codes are negative. A server's refusal comes with a page that explains it.
bool leavesNoPage(const QWebEngineLoadingInfo& load) {
  return load.status() == QWebEngineLoadingInfo::LoadFailedStatus &&
         (load.errorCode() < 0 || load.errorCode() >= kFirstServerError);
}

class FailureView : public NUVNetworkErrorView {
 public:
  explicit FailureView(MVWebView* view) : NUVNetworkErrorView(view) { hide(); }
  void refresh() override { static_cast<MVWebView*>(parent())->refresh(); }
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
      mExternal(std::move(external)),
      mFailureView(new FailureView(this)) {
  QWebEngineProfile* profile = QWebEngineProfile::defaultProfile();
  // Setting it makes every page of the profile load again.
  const QString& agent = MVConfiguration::sharedInstance()->httpRequestUserAgent;
  if (profile->httpUserAgent() != agent) profile->setHttpUserAgent(agent);
  CookieManager::sharedInstance()->joinJarAndPages();

  setPage(new QuietPage(profile, this));
  setAcceptDrops(false);
  setContextMenuPolicy(Qt::NoContextMenu);
  settings()->setUnknownUrlSchemePolicy(QWebEngineSettings::DisallowUnknownUrlSchemes);
  settings()->setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
  page()->setBackgroundColor(MVColorManager::sharedManager()->cmsBackgroundColor());
  installBridge();
  connect(page(), &QWebEnginePage::loadingChanged, this, &MVWebView::followLoad);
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

bool MVWebView::isWebAddress(const QUrl& url) {
  return url.scheme() == "http" || url.scheme() == "https";
}

bool MVWebView::loadURL(const QUrl& url) {
  const QUrl blank(kBlankPage);
  const bool accepted = isWebAddress(url) || url == blank;
  mLoadedHost = accepted ? url.host() : QString();
  mFailureView->hide();
  load(accepted ? url : blank);
  if (!accepted) showFailure({});
  return accepted;
}

bool MVWebView::refresh() {
  if (!isWebAddress(showsFailure() ? mFailedUrl : url())) return false;
  showsFailure() ? load(mFailedUrl) : reload();
  return true;
}

void MVWebView::followLoad(const QWebEngineLoadingInfo& load) {
  if (leavesNoPage(load)) return showFailure(load.url());
  if (isWebAddress(load.url())) mFailureView->hide();
  mFailureView->raise();  // over the widget that the engine may have made for this load
  if (load.status() == QWebEngineLoadingInfo::LoadStartedStatus) return;
  // Pages count on white paper, but an empty view must not flash in the dark window.
  page()->setBackgroundColor(
      isWebAddress(url()) ? Qt::white : MVColorManager::sharedManager()->cmsBackgroundColor());
}

void MVWebView::showFailure(const QUrl& url) {
  mFailedUrl = url;
  mFailureView->raise();
  mFailureView->show();
}

void MVWebView::resizeEvent(QResizeEvent* event) {
  QWebEngineView::resizeEvent(event);
  mFailureView->setGeometry(rect());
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
