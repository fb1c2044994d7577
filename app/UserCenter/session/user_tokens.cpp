// How the session gets its tokens and keeps them fresh.

#include "app/ComponentCenter/network/configuration.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/credential_store.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/ConfigCenter/prismo/online_config.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/remembered_account.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kExchanged = 1;  // in the answer's "error"
constexpr int kRenewalSeconds = 600;
// After this many failures in a row only every tenth renewal is tried.
constexpr int kEagerTries = 11;
constexpr int kSparseTries = 10;

void store(const char* key, const QVariant& value) {
  THDataManager::sharedManager()->importWithObject(value, key);
}

QVariant stored(const char* key) {
  return THDataManager::sharedManager()->exportWithObjectForKey(key);
}

void loginWithStoredTokens() {
  const UserManager& user = *UserManager::sharedInstance();
  QVariantMap tokens = {{"stoken", ""}, {"ptoken", ""}, {"mvtk", ""}};
  if (user.login_type == UserManager::kPassportLogin) {
    // A keyring that stays locked gives nothing. The refusal would remove what it still holds.
    const QString ptoken = textOf(stored(settings_keys::user_ptoken));
    if (ptoken.isEmpty()) return;
    MVHD_setObject(tokens, ptoken, "ptoken");
    MVHD_setObject(tokens, textOf(stored(settings_keys::user_mvtk)), "mvtk");
  } else {
    const RememberedAccount account = RememberedAccount::load();
    if (user.login_type != UserManager::kAccountLogin || !account.isComplete()) return;
    tokens.insert({{"username", account.name}, {"password", account.password}});
  }
  UserManager::requestLoginToken(tokens, nullptr, nullptr);
}

}  // namespace

void UserManager::requestLoginToken(const QVariantMap& tokens, TokenSuccess success,
                                    TokenFailure failure) {
  const auto signIn = [success](const UserAccessInfoModel& record) {
    loadCooike();
    sharedInstance()->is_login = true;
    NUVNotification::syncPostNotify(commands::kLogin);
    userInfoDetailWithCompletion();
    if (success) success(record);
  };
  sharedInstance()->requestLoginToken(tokens, kTimeout, signIn, std::move(failure));
}

void UserManager::requestLoginToken(const QVariantMap& tokens, double, TokenSuccess success,
                                    TokenFailure failure) {
  if (tokens.contains("password")) {  // The service has no request that turns one into tokens.
    if (failure) failure({});
    return;
  }
  const QString sentPtoken = MVHD_stringValueForKey(tokens, "ptoken");
  const auto answered = [=, this, exchange = ++mLastExchange](const QVariantMap& answer) {
    // A slow automatic login must not put its account in place of one that came by hand meanwhile.
    if (exchange < mTakenExchange) {
      if (failure) failure({});
      return;
    }
    const QVariant data = MVHD_dictionaryValueForKey(answer, "data");
    if (MVHD_intValueForKey(answer, "error") != kExchanged) {
      noteRefusal(answer);
    } else if (data.isValid()) {
      mTakenExchange = exchange;
      takeTokens(data, sentPtoken);
      if (success) success(user_info);
      return;
    }
    if (failure) failure(answer);
  };
  const auto failed = [failure](const ServiceError& error) {
    qInfo("openapiUserCookieToken:%s", error ? qUtf8Printable(error->description()) : "no answer");
    if (failure) failure({});
  };
  MirvoOpenApi_V3::sharedClient()->openapiUserCookieToken(
      MVHD_stringValueForKey(tokens, "mvtk"), MVHD_stringValueForKey(tokens, "stoken"), sentPtoken,
      inThisSession(answered), inThisSession(failed));
}

void UserManager::takeTokens(const QVariant& data, const QString& sentPtoken) {
  const auto text = [&](const char* key) { return presentText(MVHD_stringValueForKey(data, key)); };
  user_info.access_token = text("access_token");
  user_info.mxid = text("mxid");
  user_info.stoken = text("stoken");
  user_info.mvtk = text("mvtk");
  if (!sentPtoken.isEmpty()) user_info.ptoken = sentPtoken;
  if (user_info.mvtk.isEmpty()) store(settings_keys::user_mvtk, {});
  store(settings_keys::user_autoLogin, sentPtoken.isEmpty() ? 0 : 1);
  user_info.error_code = 0;
  mRefreshTimer.start();
}

void UserManager::noteRefusal(const QVariantMap& answer) {
  const int error = MVHD_intValueForKey(answer, "error");
  MVJsonClient::sharedInstance()->reportPV("mvmac_login_exchage_error_" + QString::number(error));
  user_info.error_code = error;
  // Who is signed in stays so. The next start asks again whether the stored tokens still hold.
  if (!is_login) {
    removeStoredSession();
    // Pages may have been asked for in the name of who stayed signed in.
    NUVNotification::asyncPostNotify(commands::kHistoryChanged);
  }

  qInfo("openapiUserCookieToken:%d", error);
  const QString message = MVHD_stringValueForKey(answer, "errmsg");
  const QString code = MVHD_stringValueForKey(answer["e"], "code");
  const QString description = MVHD_stringValueForKey(answer["e"], "desc");
  if (!message.isNull()) {
    qInfo("openapiUserCookieToken:%s", qUtf8Printable(message));
  } else if (!code.isNull() && !description.isNull()) {
    qInfo("openapiUserCookieToken:%s:%s", qUtf8Printable(code), qUtf8Printable(description));
  }
}

void UserManager::autoLogin() {
  // Who has signed in by hand meanwhile needs none.
  const auto wanted = [] {
    return !sharedInstance()->is_login && booleanOf(stored(settings_keys::user_autoLogin)) &&
           MVJsonClient::isNetworkReachable();
  };
  if (!wanted()) return;
  // Tokens that the keyring has not given yet would be refused as empty, and removed. It may take
  // so long that the user has signed out meanwhile.
  THDataManager::sharedManager()->whenTokensAreKnown(CredentialStore::sharedInstance(), [wanted] {
    RememberedAccount::whenKnown(CredentialStore::sharedInstance(), [wanted] {
      if (wanted()) loginWithStoredTokens();
    });
  });
}

void UserManager::keepLogin(const QString& sentPtoken, const QString& sentMvtk) {
  user_info.ptoken = sentPtoken;
  loadCooike();
  is_login = true;
  store(settings_keys::user_ptoken, sentPtoken);
  store(settings_keys::user_mvtk, sentMvtk);
  // A keyring that takes nothing may still hold another viewer's tokens. The next start would sign
  // that one in.
  CredentialStore::whenChangesEnd([](bool areKept) {
    if (!areKept) store(settings_keys::user_autoLogin, 0);
  });
}

void UserManager::refreshLoginToken() {
  const auto renewed = [this, sent = user_info, id = userId()](const UserAccessInfoModel&) {
    keepLogin(sent.ptoken, sent.mvtk);
    store(settings_keys::user_id, id);
    NUVNotification::syncPostNotify(commands::kLogin);
    userInfoDetailWithCompletion();
  };
  requestLoginToken(
      {{"stoken", user_info.stoken}, {"ptoken", user_info.ptoken}, {"mvtk", user_info.mvtk}},
      kTimeout, renewed, nullptr);
}

void UserManager::refreshToken() {
  if (user_info.access_token.isEmpty()) return;
  if (mRenewal.tryFailCount >= kEagerTries && mRenewal.tryFailCount % kSparseTries != 0) {
    ++mRenewal.tryFailCount;
    return;
  }
  const QDateTime asked = now();
  const QDateTime& last = mRenewal.lastRefreshDate;
  if (last.isValid() && last.secsTo(asked) < kRenewalSeconds) return;

  qInfo("refreshToken");
  MirvoOpenApi_V3::sharedClient()->openapiUserAuthorizeVerifycookie(
      PrismoOnlineConfig::shareInstance()->priIp(),
      MVConfiguration::sharedInstance()->httpRequestUserAgent, user_info.stoken, user_info.ptoken,
      user_info.mvtk,
      inThisSession([this, asked](const QVariantMap& answer) { takeVerification(answer, asked); }),
      inThisSession([this](const ServiceError& error) {
        ++mRenewal.tryFailCount;
        qInfo("Verifycookie:%s", error ? qUtf8Printable(error->description()) : "no answer");
      }));
}

void UserManager::takeVerification(const QVariantMap& answer, const QDateTime& asked) {
  const QVariant content = MVHD_dictionaryValueForKey(answer, "content");
  if (!content.isValid()) {
    ++mRenewal.tryFailCount;
    return qInfo("Verifycookie:%s", qUtf8Printable(toString(answer)));
  }
  const QString newStoken = MVHD_stringValueForKey(content, "stoken");
  const QString newMvtk = MVHD_stringValueForKey(content, "mvtk");
  if (!newStoken.isNull()) user_info.stoken = newStoken;
  if (!newMvtk.isNull()) user_info.mvtk = newMvtk;
  store(settings_keys::user_mvtk, newMvtk);
  mRenewal = {.lastRefreshDate = asked};
  loadCooike();
  NUVNotification::asyncPostNotify(commands::kRefreshUserMvtk);
  qInfo("refreshToken success");
}
