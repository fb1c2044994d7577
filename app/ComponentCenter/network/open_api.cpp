#include "app/ComponentCenter/network/open_api.h"

#include <algorithm>

#include "app/ComponentCenter/network/open_api_plugin.h"
#include "app/ComponentCenter/network/open_api_request.h"
#include "sdk/values/md5_util.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kArgumentErrorDomain[] = "com.dazuvu.openapi";

constexpr char kShowVideoFields[] =
    "title audiolang show_videostage show_videoseq category thumburl thumburl_v2 publishtime state "
    "seconds streamtypes operation_limit download_status sharestate";
constexpr char kShowFields[] =
    "showid showname showsubtitle show_thumburl show_vthumburl show_vthumburl_huge "
    "showcategory area episode_total streamtypes paid copyright_status completed episode_last "
    "episode_collected hasvideotype pay_state";
constexpr char kVideoFields[] =
    "title streamtypes thumburl seconds download_status show_id category audiolang";

// A GET. What is null is left out.
V3_Param_Helper action(const char* name,
                       std::initializer_list<std::pair<const char*, QString>> business,
                       const QString& accessToken = {}) {
  V3_Param_Helper list;
  list.type = V3_Param_Helper::kGet;
  list.insertParams("action", name, true);
  list.insertParams("access_token", accessToken, true);
  for (const auto& [key, value] : business) list.insertParams(key, value);
  return list;
}

QString unlessEmpty(const QString& text) { return text.isEmpty() ? QString() : text; }

QString showVideoQuery(const QString& showId, const QString& stage, const QString& type) {
  QString query = "show_id:" + showId;
  if (!stage.isEmpty()) query += " show_videostage:" + stage;
  if (type.isNull() || type == MirvoOpenApi_V3::kFeatureVideoType) {
    return query + " state:normal,limited show_videotype:正片 show_videoinvisible:0";
  }
  return query + " state:normal show_videotype:" + type;
}

}  // namespace

MirvoOpenApi_V3* MirvoOpenApi_V3::sharedClient() {
  static auto* client = new MirvoOpenApi_V3;
  return client;
}

bool MirvoOpenApi_V3::arePresent(Texts texts) {
  return std::ranges::none_of(texts, &QString::isNull);
}

void MirvoOpenApi_V3::logBadArguments(const char* logName) { qInfo("%s 接口参数异常", logName); }

ServiceFailure MirvoOpenApi_V3::thenLogged(const char* logName, Failure failure) {
  return [logName, failure = std::move(failure)](const ServiceError& error) {
    if (failure) failure(error);
    logFailure(logName, error);
  };
}

void MirvoOpenApi_V3::start(const char* logName, const http::Request& request, Success success,
                            Failure failure) {
  const auto answered = [=](const http::Response& answer) {
    if (!isUsableAnswer(answer.json)) {
      qInfo("%s responseObject failure", logName);
      if (failure) failure(std::nullopt);
    } else if (success) {
      success(answer.json.toMap());
    }
  };
  http::send(request, answered, [=](const http::Error& error, const http::Response&) {
    logFailure(logName, error);
    if (failure) failure(error);
  });
}

void MirvoOpenApi_V3::openapi_V3(V3_Param_Helper list, double timeout, Success success,
                                 Failure failure) {
  list.signV3Param();
  start("openapi_V3", openApiRequest(list, list.requestStr(), timeout), success, failure);
}

void MirvoOpenApi_V3::sendAction(const char* logName, Texts required, V3_Param_Helper list,
                                 Success success, Failure failure) {
  if (!arePresent(required)) return logBadArguments(logName);
  openapi_V3(std::move(list), kTimeout, success, thenLogged(logName, failure));
}

void MirvoOpenApi_V3::openapiUserCookieToken(const QString& mvtk, const QString& stoken,
                                             const QString& ptoken, Success success,
                                             Failure failure) {
  if (!arePresent({mvtk, stoken, ptoken})) return logBadArguments("openapiUserCookieToken");
  const V3_Param_Helper list = action("mirvo.user.authorize.stoken.accesstoken.exchange.nuv",
                                      {{"mvtk", mvtk}, {"stoken", stoken}, {"ptoken", ptoken}});
  const auto request = std::make_shared<VNRequest>();
  request->requestType = VNAFNetworking2Plugin::kRequestType;
  request->setParameter(QVariant::fromValue(list), "v3_param");
  request->setParameter(kTimeout, "timeout");
  request->completedBlock = [=](VNRequest&, const auto& response, const auto& error) {
    if (error) {
      qInfo("openapiUserCookieToken failure:%s",
            qUtf8Printable(error->code + ' ' + error->message));
      if (failure) failure(std::nullopt);
    } else if (success) {
      success(response->responseInfo.toMap());
    }
  };
  VNManager::sharedInstance()->enqueueWithRequest(request);
}

void MirvoOpenApi_V3::openapiUserAuthorizeVerifycookie(const QString& userIp,
                                                       const QString& userAgent,
                                                       const QString& stoken, const QString& ptoken,
                                                       const QString& mvtk, Success success,
                                                       Failure failure) {
  const auto list =
      action("mirvo.user.authorize.verifycookie.nuv", {{"userIp", userIp},
                                                       {"userAgent", userAgent},
                                                       {"stoken", unlessEmpty(stoken)},
                                                       {"ptoken", unlessEmpty(ptoken)},
                                                       {"mvtk", unlessEmpty(mvtk)}});
  sendAction("openapiUserAuthorizeVerifycookie", {userIp, userAgent, stoken, ptoken, mvtk}, list,
             success, failure);
}

void MirvoOpenApi_V3::openapiVipGenauthcode(const QString& accessToken, const QString& stoken,
                                            const QString& mvtk, const QString& ip,
                                            const QString& ua, Success success, Failure failure) {
  auto list =
      action("mirvo.user.authorize.genauth.code",
             {{"userIp", ip}, {"userAgent", ua}, {"stoken", stoken}, {"mvtk", mvtk}}, accessToken);
  list.type = V3_Param_Helper::kPost;
  sendAction("openapiVipGenauthcode", {accessToken, stoken, mvtk, ip, ua}, list, success, failure);
}

void MirvoOpenApi_V3::openapiUserMyinfo(const QString& accessToken, Success success,
                                        Failure failure) {
  const auto list = action(
      "mirvo.user.myinfo.nuv",
      {{"client_id", OpenapiSecret::clientId()}, {"access_token", accessToken}}, accessToken);
  sendAction("openapiUserMyinfo", {accessToken}, list, success, failure);
}

void MirvoOpenApi_V3::openapiUserLevelInfo(const QString& accessToken, Success success,
                                           Failure failure) {
  const auto list = action("mirvo.premiums.show.valid.member.nuv",
                           {{"version", "2.0"}, {"platform", "1"}}, accessToken);
  sendAction("openapiUserLevelInfo", {accessToken}, list, success, failure);
}

void MirvoOpenApi_V3::openapiAccountMyTickets(const QString& accessToken, const QString& state,
                                              const QString& type, const QString& page,
                                              const QString& count, Success success,
                                              Failure failure) {
  const auto list =
      action("mirvo.premiums.mytickets.nuv",
             {{"state", state}, {"type", type}, {"page", page}, {"count", count}}, accessToken);
  sendAction("openapiAccountMyTickets", {accessToken, state, type, page, count}, list, success,
             failure);
}

void MirvoOpenApi_V3::openapiGetPayInfos(const QString& accessToken, const QString& mxid,
                                         const QString& videoId, const QString& version,
                                         const QString& source, const QString& ip, Success success,
                                         Failure failure) {
  if (!arePresent({accessToken, mxid, videoId, version, source, ip})) {
    if (failure)
      failure(http::Error{kMissingArgument, "An argument is missing", kArgumentErrorDomain});
    return logBadArguments("openapiGetPayInfos");
  }
  auto list = action("mirvo.videos.pay.info.get",
                     {{"device", "1"},
                      {"ip", ip},
                      {"place", "150"},
                      {"pub_key", serviceKey(service_keys::kPayInfoKeyId)},
                      {"sign_type", "MD5"},
                      {"source", source},
                      {"version", version},
                      {"video_id", videoId},
                      {"mxid", unlessEmpty(mxid)}},
                     unlessEmpty(accessToken));
  const QString signedText = list.requestStr_unEncode(/*businessOnly=*/true);
  list.insertParams(
      "sign", MD5Util::HMACMD5WithString(signedText, serviceKey(service_keys::kPayInfoSigningKey)));
  sendAction("openapiGetPayInfos", {}, list, success, failure);
}

void MirvoOpenApi_V3::openapiShowsVideos(const QString& showId, const QString& showVideostage,
                                         const QString& showVideotype, const QString& page,
                                         const QString& pageCount, Success success,
                                         Failure failure) {
  const auto list = action("mirvo.content.video.byprogram.get.nuv",
                           {{"q", showVideoQuery(showId, showVideostage, showVideotype)},
                            {"ob", "show_videostage:asc"},
                            {"fd", kShowVideoFields},
                            {"pn", page},
                            {"pl", pageCount}});
  sendAction("openapiShowsVideos", {showId}, list, success, failure);
}

void MirvoOpenApi_V3::openapiShowsVideosList(const QString& showId, const QString& page,
                                             const QString& pageCount, const QString& trail,
                                             Success success, Failure failure) {
  const auto list = action("mirvo.show.video.list.nuv", {{"showid", showId},
                                                         {"pg", page},
                                                         {"pz", pageCount},
                                                         {"trail", trail},
                                                         {"caller", "nuv"},
                                                         {"ua", "WEB"},
                                                         {"bokong", "1"}});
  sendAction("openapiShowsVideos", {showId}, list, success, failure);
}

void MirvoOpenApi_V3::openapiShowDetailInfo(const QString& showId, Success success,
                                            Failure failure) {
  const auto list = action("mirvo.show.info.nuv",
                           {{"q", "showid:" + showId}, {"fd", kShowFields}, {"cl", "OPENAPI"}});
  sendAction("openapiShowDetailInfo", {showId}, list, success, failure);
}

void MirvoOpenApi_V3::openapiPlaylistsVidos(const QString& playlistId, const QString& page,
                                            const QString& count, Success success,
                                            Failure failure) {
  const auto list = action("mirvo.playlists.videos.nuv",
                           {{"playlist_id", playlistId}, {"page", page}, {"count", count}});
  sendAction("openapiPlaylistsVidos", {playlistId, page, count}, list, success, failure);
}

void MirvoOpenApi_V3::openapiPlaylistsShow(const QString& playlistId, Success success,
                                           Failure failure) {
  const auto list = action("mirvo.playlists.show.nuv", {{"playlist_id", playlistId}});
  sendAction("openapiPlaylistsShow", {playlistId}, list, success, failure);
}

void MirvoOpenApi_V3::openapiVideoInfoByVideoId(const QString& videoId, Success success,
                                                Failure failure) {
  const auto list = action(
      "mirvo.video.info.nuv",
      {{"q", "videoid:" + videoId}, {"fd", kVideoFields}, {"cl", "OPENAPI"}, {"ext", "show"}});
  sendAction("openapiVideosbyShowId", {videoId}, list, success, failure);
}

void MirvoOpenApi_V3::openapiVideosShowBatch(const QString& videoIds, const QString& ext,
                                             Success success, Failure failure) {
  const auto list = action("mirvo.content.show.batch.nuv", {{"video_ids", videoIds}, {"ext", ext}});
  sendAction("openapiVideosShowBatch", {videoIds, ext}, list, success, failure);
}

void MirvoOpenApi_V3::openapiCMSDataWithParam(const QVariantMap& param, Success success,
                                              Failure failure) {
  if (param.isEmpty()) return logBadArguments("openapiCMSDataWithParam");
  auto list = action("mirvo.content.shows.by_category.mininuv.new", {});
  for (auto it = param.begin(); it != param.end(); ++it) list.insertParams(it.key(), textOf(*it));
  sendAction("openapiCMSDataWithParam", {}, list, success, failure);
}
