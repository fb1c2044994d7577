#include "app/UserCenter/login_windows/passport_window.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QPointer>
#include <QShortcut>

#include <utility>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/network/site_cookies.h"
#include "app/ComponentCenter/settings/credential_store.h"
#include "app/ComponentCenter/web/cookie_manager.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr QSize kPassportSize(690, 440);
constexpr QSize kPaymentSize(920, 580);
constexpr QMargins kToolbarMargins(10, 6, 10, 6);
constexpr char kBlankPath[] = "/static-resources/html/blank.html";

QString passportToken(const QList<http::Cookie>& cookies, const char* name) {
  const QString host = passportHost();
  QString token = "";
  for (const http::Cookie& cookie : cookies) {
    if (cookie.name != name || !http::isCookieFor(cookie, host)) continue;
    token = presentText(UrlEncode::decodeString(cookie.value));
  }
  return token;
}

void tellOnceIfNotKept(bool isKept) {
  static bool told = false;
  if (isKept || std::exchange(told, true)) return;
  showAlertWithMessageText("密钥环不可用，退出 Mirvo 后需要重新登录");
}

}  // namespace

PSPLoginWndController::PSPLoginWndController(QString jumpurl)
    : WindowController("登录", kPassportSize),
      mJumpurl(std::move(jumpurl)),
      mBlankPage(serviceUrl(services::kPassport, kBlankPath)),
      mStartPage(serviceUrl(services::kPassport, "/?callback=" + mBlankPage.toString())) {
  UserManager::clearAllLoaclCookies();
  CookieManager::sharedInstance()->deleteWKHTTPCookie(nullptr);
  loadWebBrowser();
  layOut();
  connect(window(), &QDialog::rejected, this, [this] { mLoginRet = kClosed; });
  new QShortcut(Qt::Key_Escape, window(), [this] { closeThisWindow(); });
  goback();
}

void PSPLoginWndController::loadWebBrowser() {
  mWebBrowser =
      new MVWebView({{"execute", [this](const QStringList& values) { login(values.value(1)); }},
                     {"macBindSuccess", [this](const QStringList&) { macBindSuccess(); }}},
                    window());
  mWebBrowser->isTrustedPage = [this](const QUrl& page) {
    return mWebBrowser->isOnLoadedHost(page) || page.host() == passportHost() ||
           UserManager::isMirvoUrl(page.toString());
  };
  connect(mWebBrowser, &MVWebView::loadFinished, this, &PSPLoginWndController::didFinishLoad);
  connect(mWebBrowser, &MVWebView::newWindowRequested, this,
          [this](const QUrl& url, bool isBlankTarget) {
            if (isBlankTarget)
              return UserManager::goMirvoUrl(url.toString(QUrl::FullyEncoded), true);
            mWebBrowser->load(url);
          });
}

void PSPLoginWndController::layOut() {
  mBackItem = makeButton("返回", false, [this] { goback(); });
  mBackItem->hide();
  mTrouble = new QLabel;
  auto* toolbar = new QHBoxLayout;
  toolbar->setContentsMargins(kToolbarMargins);
  toolbar->setSpacing(8);
  toolbar->addWidget(mBackItem);
  toolbar->addWidget(makeButton("刷新", false, [this] { refresh(); }));
  toolbar->addWidget(mTrouble, 1);

  auto* column = new QVBoxLayout(window());
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addLayout(toolbar);
  column->addLayout(layOutPage(), 1);
  mWebBrowser->setFocus();
}

QLayout* PSPLoginWndController::layOutPage() {
  mLoading = new LoadingView;
  mLoading->setAttribute(Qt::WA_TransparentForMouseEvents);
  // The exchange that a blank page begins goes on.
  const auto stop = [this] {
    if (!mOnBlankPage) mLoading->stopAnimating();
  };
  connect(mWebBrowser, &MVWebView::documentCreated, mLoading, stop);
  connect(mWebBrowser, &MVWebView::loadingChanged, mLoading, [this, stop](const WebLoad& load) {
    load.status == WebLoad::kStarted ? mLoading->startAnimating() : stop();
  });
  auto* page = new QGridLayout;
  page->addWidget(mWebBrowser, 0, 0);
  page->addWidget(mLoading, 0, 0, Qt::AlignCenter);  // over it
  return page;
}

void PSPLoginWndController::goback() {
  mOnBlankPage = false;
  mWebBrowser->loadURL(mStartPage);
}

void PSPLoginWndController::refresh() {
  mOnBlankPage = false;
  mWebBrowser->refresh();
}

void PSPLoginWndController::closeThisWindow() { window()->reject(); }

void PSPLoginWndController::macBindSuccess() { window()->accept(); }

void PSPLoginWndController::didFinishLoad() {
  const QUrl page = mWebBrowser->url();
  const bool isBlankPage = page.matches(mBlankPage, QUrl::RemoveQuery | QUrl::RemoveFragment);
  // One page may finish several times.
  if (std::exchange(mOnBlankPage, isBlankPage) && isBlankPage) return;
  tell({});
  mBackItem->setVisible(MVWebView::isWebAddress(page) && page != mStartPage);

  const QString paymentHost = serviceKey(service_keys::kPaymentAuthorisationHost);
  if (page == mStartPage) setWindowSize(kPassportSize);
  if (!paymentHost.isEmpty() && page.host() == paymentHost) setWindowSize(kPaymentSize);
  if (isBlankPage) exchangeCookies();
}

void PSPLoginWndController::exchangeCookies() {
  const QList<http::Cookie> cookies = http::allCookies();
  const QString stoken = passportToken(cookies, token_cookies::kStoken);
  const QString ptoken = passportToken(cookies, token_cookies::kPtoken);
  const QString mvtk = passportToken(cookies, token_cookies::kMvtk);
  mLoading->startAnimating();  // over a page that shows nothing
  const QPointer self(this);
  UserManager::sharedInstance()->requestLoginToken(
      {{"stoken", stoken}, {"ptoken", ptoken}, {"mvtk", mvtk}}, UserManager::kTimeout,
      [self, ptoken, mvtk](const UserAccessInfoModel&) {
        if (self) return self->finishLogin(ptoken, mvtk);
        // The viewer has closed the window meanwhile: the tokens must not live on behind a guest.
        if (!UserManager::sharedInstance()->is_login) UserManager::reSet();
      },
      [self](const QVariant&) {
        if (!self) return;
        self->mLoading->stopAnimating();
        self->tell("登录异常，请重试");
      });
}

void PSPLoginWndController::finishLogin(const QString& ptoken, const QString& mvtk) {
  mLoginRet = kSignedIn;
  window()->accept();
  UserManager::sharedInstance()->keepLogin(ptoken, mvtk);
  CredentialStore::whenChangesEnd(tellOnceIfNotKept);
  UserManager::userInfoDetailWithCompletion();
  if (mJumpurl.isEmpty()) return;
  NUVNotification::asyncPostNotify(commands::kBuildinWebView,
                                   QVariantMap{{command_keys::kUrl, mJumpurl}});
}

void PSPLoginWndController::login(const QString& command) {
  const QStringList parts = command.split('|');
  if (parts.size() < 5 || parts[1] != "login") return;
  if (MVHD_asInt(parts[2]) == 2 && MVHD_asInt(parts[3]) == 3) thridLogin(parts[4]);
}

void PSPLoginWndController::thridLogin(const QString& json) {
  const QVariant data = MVHD_dictionaryValueForKey(toDictionary(json), "data");
  const QUrl url(MVHD_stringValueForKey(data, "url"));
  if (MVHD_safeObjectForKey(data, "site").isValid() && MVWebView::isWebAddress(url))
    mWebBrowser->loadURL(url);
}

void PSPLoginWndController::tell(const QString& trouble) { mTrouble->setText(trouble); }

void PSPLoginWndController::setWindowSize(const QSize& size) {
  const QSize before = window()->size();
  setSize(size);
  if (window()->size() != before) center();
}
