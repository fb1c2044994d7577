#pragma once

#include <QDateTime>
#include <QTimer>

#include "app/ComponentCenter/network/service_call.h"
#include "app/UserCenter/session/user_records.h"

// The signed-in user's session. Main thread only. Callbacks may be empty; time-outs are in seconds,
// and the open API's own holds. The answer to a request from before the last reSet is dropped.
class UserManager {
 public:
  enum LoginType { kAccountLogin = 0, kPassportLogin = 1 };
  using TokenSuccess = std::function<void(const UserAccessInfoModel& tokens)>;
  // Gets the service's refusal, or nothing when there was no answer.
  using TokenFailure = std::function<void(const QVariant& answer)>;
  static constexpr double kTimeout = 30;

  static UserManager* sharedInstance();

  bool isLogin() const { return is_login; }
  // A guest is the device.
  QString userId() const;
  QString userType() const { return is_login ? "user" : "guid"; }
  // Empty for a guest.
  QString stoken() const { return is_login ? user_info.stoken : ""; }
  QString ptoken() const { return is_login ? user_info.ptoken : ""; }
  QString mvtk() const { return is_login ? user_info.mvtk : ""; }
  bool isPowerVip() const { return mmid == "100002" || mmid == "100006"; }
  // Also while the service has yet to tell, be it in this sign-in or in one that is still to come.
  bool mayBePowerVip() const;
  int getUserTicket() const { return myticketsNum; }
  void updateTicket() { --myticketsNum; }

  // Signs out. The caller then posts commands::kLogout.
  static void reSet();
  // Only ends the renewals, and forgets the auth code and the cookies.
  static void loginOut();

  // Exchanges "stoken", "ptoken" and "mvtk" and signs in. Nobody is called when one is missing.
  static void requestLoginToken(const QVariantMap& tokens, TokenSuccess success,
                                TokenFailure failure);
  // The exchange alone.
  void requestLoginToken(const QVariantMap& tokens, double timeout, TokenSuccess success,
                         TokenFailure failure);
  static void autoLogin();
  void refreshLoginToken();
  // Renews the tokens, at most every ten minutes.
  void refreshToken();
  // Signs in after an exchange of these two tokens, and keeps them for the next start.
  void keepLogin(const QString& sentPtoken, const QString& sentMvtk);

  // Asks for account, membership and tickets, and posts commands::kUserStatusRefresh.
  static void userInfoDetailWithCompletion(
      std::function<void(bool succeeded)> completion = nullptr);
  // A refusal is a success too, with the record's `error` set.
  void requestMyInfo(double timeout, std::function<void(const MyInfo&)> success,
                     ServiceFailure failure);
  void getUserVIPInfo(const QString& userid, double timeout, DictionarySuccess success,
                      ServiceFailure failure);
  void getLoginAfterUserTicket(const QString& accessToken, double timeout);
  void updateVipPayOrTicketUI(const QString& videoId, DictionarySuccess success,
                              ServiceFailure failure);

  // These three work on the shared jar, which the web pages follow. A sign-in or sign-out begins
  // with them: whoever is told of the cookies still finds the viewer before.
  static void loadCooike();
  static void clearLoginCookies();
  static void clearAllLoaclCookies();

  // Calls back once: with a link that signs the browser in on its way to `url`, or with `url`.
  static void mirvoUrl(const QString& url, bool code, std::function<void(const QString&)> success);
  static void goMirvoUrl(const QString& url, bool code);
  QString getCrossUrl(const QString& url) const;
  // Whether its host lies in one of the service's domains.
  static bool isMirvoUrl(const QString& url);
  // Opens the browser.
  static void jumpNotLoginUrl(const QString& url);

  bool is_login = false;
  int login_type = kPassportLogin;
  UserAccessInfoModel user_info;
  MyInfo access_my_info;
  QString mmid = "";   // the level of membership
  QString vipExptime;  // "yyyy-MM-dd HH:mm:ss"
  QString vipIconURLString;
  int myticketsNum = 0;

  // The wall clock, as tokens also age while the machine sleeps.
  std::function<QDateTime()> now = [] { return QDateTime::currentDateTimeUtc(); };

 private:
  struct Renewal {
    QDateTime lastRefreshDate;
    int tryFailCount = 0;
  };
  struct CrossLogin {
    QString authCode;
    QDateTime lastTokenDate;
    int authCodeExpTime = 0;  // milliseconds
  };

  UserManager();
  static void removeStoredSession();
  void takeTokens(const QVariant& data, const QString& sentPtoken);
  void noteRefusal(const QVariantMap& answer);
  void takeVerification(const QVariantMap& answer, const QDateTime& asked);

  // The callback, for as long as nobody signs out.
  template <class Callback>
  auto inThisSession(Callback callback) {
    return [this, session = mSession, callback](const auto& result) {
      if (session == mSession) callback(result);
    };
  }

  unsigned mSession = 0;        // counts the calls of reSet
  unsigned mLastExchange = 0;   // counts the requests for tokens
  unsigned mTakenExchange = 0;  // the latest that has signed in
  bool mKnowsLevel = false;
  QTimer mRefreshTimer;
  Renewal mRenewal;
  CrossLogin mCrossLogin;
};
