// Links that sign the viewer's browser in.

#include <unistd.h>

#include <QClipboard>
#include <QDeadlineTimer>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QProcess>
#include <QRegularExpression>
#include <QUrl>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/network/site_cookies.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr std::chrono::seconds kOpenerPatience{10};  // After that a browser has run.

QStringList serviceDomains() {
  const QStringList domains =
      serviceKey(service_keys::kServiceDomains).remove(' ').split(',', Qt::SkipEmptyParts);
  return domains.isEmpty() ? QStringList{passportHost()} : domains;
}

void tellWithoutBrowser(const QString& address) {
  static const QRegularExpression ends("([/?&=|])");
  const QString breakable = QString(address).replace(ends, "\\1\u200b");
  showAlertWithMessageText("没有可用的浏览器", "网页的地址是 " + breakable, "关闭", "复制地址",
                           nullptr, nullptr,
                           [address] { QGuiApplication::clipboard()->setText(address); });
}

// The address is what the viewer is told when there is no browser: the link may sign in whoever has
// it. Qt calls it a success when xdg-open starts, whatever that finds.
void openBrowser(const QString& link, const QString& address) {
  const bool hasScheme = link.startsWith("http://") || link.startsWith("https://");
  const QUrl url(hasScheme ? link : "http://" + link);
  auto* opener = new QProcess;  // Not ended with the application, as the browser may be its child.
  QObject::connect(opener, &QProcess::errorOccurred, opener, [=](QProcess::ProcessError error) {
    if (error != QProcess::FailedToStart) return;
    opener->deleteLater();
    if (!QDesktopServices::openUrl(url)) tellWithoutBrowser(address);
  });
  QObject::connect(opener, &QProcess::finished, opener,
                   [=, limit = QDeadlineTimer(kOpenerPatience)](int result) {
                     opener->deleteLater();
                     if (result != 0 && !limit.hasExpired()) tellWithoutBrowser(address);
                   });
  opener->setChildProcessModifier([] { setsid(); });
  opener->setStandardOutputFile(QProcess::nullDevice());
  opener->setStandardErrorFile(QProcess::nullDevice());
  opener->start("xdg-open", {url.toString(QUrl::FullyEncoded)});
}

}  // namespace

void UserManager::mirvoUrl(const QString& url, bool, std::function<void(const QString&)> success) {
  UserManager* user = sharedInstance();
  if (!isMirvoUrl(url) || !user->is_login) return success(url);
  const CrossLogin& known = user->mCrossLogin;
  if (known.lastTokenDate.isValid() &&
      known.lastTokenDate.msecsTo(user->now()) < known.authCodeExpTime) {
    return success(user->getCrossUrl(url));
  }

  const auto answered = [user, session = user->mSession, url, success](const QVariantMap& answer) {
    if (session != user->mSession) return success(url);
    const QVariant result = MVHD_safeObjectForKey(answer, "resultCode");
    const QVariant content = MVHD_dictionaryValueForKey(answer, "content");
    if (!result.isValid() || MVHD_asInt(result) != 0 || !content.isValid()) {
      success(url);
      QVariantMap told = answer;
      told.remove("content");  // It may hold a code all the same.
      return qInfo("%s", qUtf8Printable(toString(told)));
    }
    user->mCrossLogin = {MVHD_stringValueForKey(content, "authCode"), user->now(),
                         MVHD_intValueForKey(content, "authCodeExpTime")};
    success(user->getCrossUrl(url));
  };
  MirvoOpenApi_V3::sharedClient()->openapiVipGenauthcode(
      user->user_info.access_token, user->user_info.stoken, user->user_info.mvtk,
      PrismoOnlineConfig::shareInstance()->priIp(),
      MVConfiguration::sharedInstance()->httpRequestUserAgent, answered,
      [url, success](const ServiceError& error) {
        success(url);
        logFailure("mirvoUrl", error);
      });
}

void UserManager::goMirvoUrl(const QString& url, bool code) {
  mirvoUrl(url, code, [url](const QString& link) { openBrowser(link, url); });
}

QString UserManager::getCrossUrl(const QString& url) const {
  if (url.isNull() || mCrossLogin.authCode.isNull()) return url;
  return QString("%1authCode=%2&callback=%3&pid=%4")
      .arg(serviceUrl(services::kPassport, "/cross.htm?"), escape(mCrossLogin.authCode),
           escape(url), serviceKey(service_keys::kPassportPartnerId));
}

bool UserManager::isMirvoUrl(const QString& url) {
  const QUrl address(url);
  // Browsers may take a name before the host for the host: "http://a\@b" leads to a.
  if (address.host().isEmpty() || !address.userInfo().isEmpty()) return false;
  return std::ranges::any_of(serviceDomains(), [&](const QString& domain) {
    return ('.' + address.host()).endsWith('.' + domain, Qt::CaseInsensitive);
  });
}

void UserManager::jumpNotLoginUrl(const QString& url) { openBrowser(url, url); }
