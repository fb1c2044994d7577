/*
 * A widget that stacks the engine's page, a curtain and a failure view, and decides which of them
 * the viewer sees. Each load report goes through takeLoad, which runs the timeout and swallows
 * failed quiet retries, and then through followLoad, which arranges the layers. Script calls
 * arrive in receive, which runs a function only for a page that isTrustedPage accepts. Without the
 * engine mPage stays null, and a load ends in the failure view.
 */
#include "app/ComponentCenter/web/web_view.h"

#include <QJsonArray>
#include <QJsonDocument>

#include <utility>

#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/web/cookie_manager.h"
#include "sdk/values/safe_value.h"
#include "web_engine_version.h"

namespace {

constexpr int kFirstServerError = 500;
constexpr std::chrono::seconds kLongestWait{30};

// Pages count on paper under what they draw. Until one is there, the dark window shows through.
constexpr char kPutPaperUnderBarePage[] = R"(
  if ([document.documentElement, document.body].every(element => {
    const {backgroundColor, backgroundImage} = getComputedStyle(element);
    return backgroundColor === 'rgba(0, 0, 0, 0)' && backgroundImage === 'none';
  })) document.documentElement.style.backgroundColor = 'Canvas';
)";

// The engine's own codes are negative. A server's refusal comes with a page that explains it.
bool leavesNoPage(const WebLoad& load) {
  return load.status == WebLoad::kFailed &&
         (load.errorCode < 0 || load.errorCode >= kFirstServerError);
}

class FailureView : public NUVNetworkErrorView {
 public:
  FailureView(MVWebView* view, std::function<void()> tryAgain) : NUVNetworkErrorView(view) {
    tryQuietly = std::move(tryAgain);
    hide();
  }
  // The cast relies on the parent being the MVWebView from the constructor, so this view must not
  // move to another parent.
  void refresh() override { static_cast<MVWebView*>(parent())->tryAgain(); }
};

}  // namespace

// WEB_ENGINE_VERSION is written at build time by version.cpp, so the text is available without
// loading the engine.
QString MVWebView::engineUserAgent() {
  return QString(
             "Mozilla/5.0 (X11; Linux %1) AppleWebKit/537.36 (KHTML, like Gecko) %2 Safari/537.36")
      .arg(QSysInfo::currentCpuArchitecture(), WEB_ENGINE_VERSION);
}

MVWebView::MVWebView(QHash<QString, ScriptFunction> external, QWidget* parent)
    : QWidget(parent),
      isTrustedPage([this](const QUrl& page) { return isOnLoadedHost(page); }),
      mExternal(std::move(external)),
      mFailureView(new FailureView(this, [this] { tryQuietly(); })),
      mCurtain(new MVView(this)) {
  mCurtain->setBackgroundColor(MVColorManager::sharedManager()->cmsBackgroundColor());
  mWait.setSingleShot(true);
  mWait.callOnTimeout(this, &MVWebView::endWait);
  if (webEngine()) makePage();
}

// The page may still report something while it goes.
MVWebView::~MVWebView() {
  blockSignals(true);
  // Deleted here and not left to the QWidget destructor, because the page's events use members
  // that would be gone by then.
  if (mPage) delete mPage->widget();
}

void MVWebView::makePage() {
  webEngine()->setUserAgent(MVConfiguration::sharedInstance()->httpRequestUserAgent);
  // Comes before the page is made, so that the jar's cookies are handed to the engine ahead of the
  // first load.
  CookieManager::sharedInstance()->joinJarAndPages();

  WebPageEvents events;
  events.documentCreated = [this] {
    mWait.stop();
    mCurtain->hide();
    emit documentCreated();
  };
  events.loadingChanged = [this](const WebLoad& load) { takeLoad(load); };
  events.loadFinished = [this](bool ok) { emit loadFinished(ok); };
  events.titleChanged = [this](const QString& text) { emit titleChanged(text); };
  events.newWindowRequested = [this](const QUrl& url, bool byViewer) {
    // A script can ask for a window without a click only if its page passes isTrustedPage; a
    // viewer's own click is enough on other pages.
    if (isWebAddress(url) && (byViewer || showsTrustedPage())) emit newWindowRequested(url, true);
  };
  events.called = [this](const QUrl& page, const QString& call) { receive(page, call); };
  mPage = webEngine()->makePage(mExternal.keys(), std::move(events), this);
  mPage->setBackgroundColor(MVColorManager::sharedManager()->cmsBackgroundColor());
  // The page's widget is younger than the curtain and would otherwise lie above it.
  mCurtain->raise();
  setFocusProxy(mPage->widget());
}

void MVWebView::takeLoad(const WebLoad& load) {
  // While a quiet retry starts, the failure view stays in front and no signal goes out. This also
  // leaves mHasDied as it was.
  if (mTriesQuietly && load.status == WebLoad::kStarted) return mFailureView->raise();
  mWait.stop();
  if (load.status == WebLoad::kStarted && isWebAddress(load.url)) {
    mAwaitedUrl = load.url;
    mWait.start(kLongestWait);
  }
  mHasDied = load.errorCode == WebLoad::kProcessDied;
  const bool bringsNone = leavesNoPage(load) || load.status == WebLoad::kStopped;
  // The exchange comes first, so the quiet attempt ends with any result. If it brought no page,
  // the old failure view stays and nobody is told; if it brought one, the load is handled like any
  // other.
  if (std::exchange(mTriesQuietly, false) && bringsNone) return;
  followLoad(load);
  emit loadingChanged(load);
}

// The engine itself waits without end, so the page may still come.
void MVWebView::endWait() {
  takeLoad({mAwaitedUrl, WebLoad::kFailed, WebLoad::kTimedOut});
  // Must follow takeLoad. Set earlier, the flag would make takeLoad treat the timeout as a failed
  // quiet retry and return before it shows the failure.
  mTriesQuietly = true;
}

bool MVWebView::isWebAddress(const QUrl& url) {
  return url.scheme() == "http" || url.scheme() == "https";
}

void MVWebView::load(const QUrl& url) {
  if (mPage) {
    // The engine tells of no start while another page is on its way.
    if (mPage->isLoading() && !mTriesQuietly) takeLoad({url, WebLoad::kStarted, 0});
    return mPage->load(url);
  }
  showFailure(url);
  emit loadFinished(false);
}

bool MVWebView::loadURL(const QUrl& url) {
  const QUrl blank(kBlankPage);
  const bool accepted = isWebAddress(url) || url == blank;
  // Set before the load begins, so that calls from the new page are judged by the new host. The
  // blank page leaves it empty, and then no page matches.
  mLoadedHost = accepted ? url.host() : QString();
  mFailureView->hide();
  mTriesQuietly = false;
  load(accepted ? url : blank);
  // The empty address makes both refresh() and tryQuietly() give up, as there is nothing to load
  // again.
  if (!accepted) showFailure({});
  return accepted;
}

bool MVWebView::refresh() {
  if (!isWebAddress(showsFailure() ? mFailedUrl : url())) return false;
  mTriesQuietly = false;
  // A failed address may never have become the page's own, so it is loaded anew; reload() would
  // repeat whatever the page held before.
  showsFailure() ? load(mFailedUrl) : mPage->reload();
  return true;
}

void MVWebView::tryQuietly() {
  // Gives up while another attempt runs, and after a dead process, which only a refresh or a new
  // load tries again.
  if (mTriesQuietly || mHasDied || !mPage || !isWebAddress(mFailedUrl)) return;
  mTriesQuietly = true;
  load(mFailedUrl);
}

void MVWebView::followLoad(const WebLoad& load) {
  if (leavesNoPage(load)) return showFailure(load.url);
  // The blank page must not hide the failure view, since loadURL shows it over that page for a
  // refused address.
  if (isWebAddress(load.url)) mFailureView->hide();
  // Over the widget that the engine may have made for this load.
  mCurtain->raise();
  mFailureView->raise();
  if (load.status == WebLoad::kStarted) return;
  mCurtain->hide();
  if (isWebAddress(load.url)) mPage->runJavaScript(kPutPaperUnderBarePage);
}

void MVWebView::showFailure(const QUrl& url) {
  mFailedUrl = url;
  mFailureView->raise();
  mFailureView->show();
}

void MVWebView::resizeEvent(QResizeEvent* event) {
  QWidget::resizeEvent(event);
  if (mPage) mPage->widget()->setGeometry(rect());
  mCurtain->setGeometry(rect());
  mFailureView->setGeometry(rect());
}

bool MVWebView::isOnLoadedHost(const QUrl& page) const {
  // The host must match exactly, so a subdomain doesn't count. Without the check for empty, a page
  // that has no host would match after a blank load.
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
  // The check for the name matters, because operator[] would insert an empty function for an
  // unknown one, and calling that throws.
  if (trusted && mExternal.contains(name)) mExternal[name](values);
}

void MVWebView::openNamedWindow(const QUrl& url, bool trusted) {
  if (!isWebAddress(url)) return;
  // An owner would hand the address to loadURL, and so trust a host that a stranger has named.
  if (!trusted) return load(url);
  emit newWindowRequested(url, false);
}
