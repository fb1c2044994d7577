// What the session asks about the account.

#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kPaySource[] = "7";

QByteArray errorText(const ServiceError& error) {
  return error ? error->description().toUtf8() : "no answer";
}

QString textIn(const QVariant& dictionary, const char* key) {
  return presentText(MVHD_stringValueForKey(dictionary, key));
}

void takeAccount(MyInfo& info, const QVariant& user) {
  const QVariant pictures = MVHD_dictionaryValueForKey(user, "profile_image_url");
  const QVariant favorites = MVHD_safeObjectForKey(user, "favorites_count");
  info.error.clear();
  info.userid = textIn(user, "id");
  info.name = textIn(user, "name");
  info.link = serviceUrl(services::kUserHome, "/i/" + info.userid);
  info.avatar = textIn(pictures, "middle");
  info.avatar_large = textIn(pictures, "big");
  info.gender = textIn(user, "gender");
  info.description_info = textIn(user, "description");
  info.favorites_count = favorites.isValid() ? MVHD_asLongLong(favorites) : -1;
  info.is_share = MVHD_boolValueForKey(user, "is_share");
  info.is_verified = MVHD_boolValueForKey(user, "verified");
}

void announce(const UserManager& user) {
  if (!user.mmid.isEmpty()) MVJsonClient::sharedInstance()->reportPV("mac_loginVip_" + user.mmid);
  NUVNotification::syncPostNotify(commands::kUserStatusRefresh,
                                  QVariantMap{{command_keys::kNick, user.access_my_info.name},
                                              {command_keys::kUserId, user.access_my_info.userid}});
}

}  // namespace

void UserManager::userInfoDetailWithCompletion(std::function<void(bool)> completion) {
  UserManager* user = sharedInstance();
  const bool isSignIn = user->access_my_info.userid.isEmpty();
  const auto complete = [completion](bool succeeded) {
    if (completion) completion(succeeded);
  };
  const auto askTheRest = [user, isSignIn, complete](const MyInfo& info) {
    user->getUserVIPInfo(
        info.userid, kTimeout,
        [user, complete](const QVariantMap&) {
          announce(*user);
          complete(true);
        },
        [user, isSignIn, complete](const ServiceError& error) {
          qInfo("getUserVIPInfo error:%s", errorText(error).data());
          // The others would go on taking the viewer for a guest.
          if (isSignIn) announce(*user);
          complete(false);
        });
    user->getLoginAfterUserTicket(user->user_info.access_token, kTimeout);
    MVJsonClient::sharedInstance()->reportPV("mac_logins");
  };
  user->requestMyInfo(kTimeout, askTheRest, [complete](const ServiceError& error) {
    complete(false);
    qInfo("userInfoDetail error:%s", errorText(error).data());
  });
}

void UserManager::requestMyInfo(double, std::function<void(const MyInfo&)> success,
                                ServiceFailure failure) {
  if (user_info.access_token.isEmpty()) return;
  const auto answered = [this, success](const QVariantMap& answer) {
    const QVariant user = MVHD_safeObjectForKey(answer, "user");
    const QString message = MVHD_stringValueForKey(answer, "errmsg");
    if (user.isValid() && (message.isNull() || message == "OK")) {
      takeAccount(access_my_info, user);
      THDataManager::sharedManager()->importWithObject(access_my_info.userid,
                                                       settings_keys::user_id);
    } else {
      access_my_info.error = MVHD_stringValueForKey(answer, "error");
      access_my_info.avatar = presentText(message);
    }
    if (success) success(access_my_info);
  };
  const auto failed = [this, failure](const ServiceError& error) {
    qInfo("%s", errorText(error).data());
    if (!failure) return;
    access_my_info.error = "-1";
    failure(error);
  };
  MirvoOpenApi_V3::sharedClient()->openapiUserMyinfo(
      user_info.access_token, inThisSession(answered), inThisSession(failed));
}

void UserManager::getUserVIPInfo(const QString&, double, DictionarySuccess success,
                                 ServiceFailure failure) {
  const auto answered = [this, success](const QVariantMap& answer) {
    const QVariant level = MVHD_dictionaryValueForKey(answer, "result");
    const QVariantMap result = level.toMap();
    if (level.isValid()) mKnowsLevel = true;
    if (isText(result["mmid"])) mmid = result["mmid"].toString();
    if (isText(result["exptime"])) vipExptime = result["exptime"].toString();
    if (!result.isEmpty()) vipIconURLString = MVHD_stringValueForKey(result, "icon");
    if (success) success(answer);
  };
  const auto failed = [failure](const ServiceError& error) {
    if (failure) failure(error);
  };
  MirvoOpenApi_V3::sharedClient()->openapiUserLevelInfo(
      user_info.access_token, inThisSession(answered), inThisSession(failed));
}

void UserManager::getLoginAfterUserTicket(const QString& accessToken, double) {
  const auto answered = [this](const QVariantMap& answer) {
    if (!answer.contains("error")) myticketsNum = MVHD_intValueForKey(answer, "total");
  };
  const auto failed = [](const ServiceError& error) {
    if (!error) return qInfo("openapi_account_mytickets 数据异常");
    qInfo("UserTicket error:%s", errorText(error).data());
  };
  MirvoOpenApi_V3::sharedClient()->openapiAccountMyTickets(accessToken, "1", "1", "1", "20",
                                                           inThisSession(answered), failed);
}

void UserManager::updateVipPayOrTicketUI(const QString& videoId, DictionarySuccess success,
                                         ServiceFailure failure) {
  const auto answered = [success](const QVariantMap& answer) {
    if (success) success(answer);
  };
  MirvoOpenApi_V3::sharedClient()->openapiGetPayInfos(
      user_info.access_token, user_info.mxid, videoId,
      QString::fromStdString(SystemInfor::appVersion()), kPaySource,
      QString::fromStdString(SystemInfor::ipTransferToLong(SystemInfor::address())),
      inThisSession(answered), std::move(failure));
}
