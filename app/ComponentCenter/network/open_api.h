#pragma once

#include "app/ComponentCenter/network/open_api_params.h"
#include "app/ComponentCenter/network/service_call.h"

// The client of the open API and of the play-log service. Main thread only.
//
// An action that lacks a required argument logs that, sends nothing and calls nobody. All texts are
// required unless a comment says otherwise. An answer that is no dictionary with an entry is a
// failure without an error.
class MirvoOpenApi_V3 {
 public:
  using Success = DictionarySuccess;
  using Failure = ServiceFailure;

  static constexpr double kTimeout = 30;
  static constexpr int kMissingArgument = 1000;
  static constexpr char kFeatureVideoType[] = "正片";

  static MirvoOpenApi_V3* sharedClient();

  // Goes through the request layer, where the VNAFNetworking2Plugin must be registered. No failure
  // has an error.
  void openapiUserCookieToken(const QString& mvtk, const QString& stoken, const QString& ptoken,
                              Success success, Failure failure);
  void openapiUserAuthorizeVerifycookie(const QString& userIp, const QString& userAgent,
                                        const QString& stoken, const QString& ptoken,
                                        const QString& mvtk, Success success, Failure failure);
  void openapiVipGenauthcode(const QString& accessToken, const QString& stoken, const QString& mvtk,
                             const QString& ip, const QString& ua, Success success,
                             Failure failure);
  void openapiUserMyinfo(const QString& accessToken, Success success, Failure failure);
  void openapiUserLevelInfo(const QString& accessToken, Success success, Failure failure);
  void openapiAccountMyTickets(const QString& accessToken, const QString& state,
                               const QString& type, const QString& page, const QString& count,
                               Success success, Failure failure);
  // Fails at once, with kMissingArgument, when an argument is absent.
  void openapiGetPayInfos(const QString& accessToken, const QString& mxid, const QString& videoId,
                          const QString& version, const QString& source, const QString& ip,
                          Success success, Failure failure);

  // These two require the show's id only.
  void openapiShowsVideos(const QString& showId, const QString& showVideostage,
                          const QString& showVideotype, const QString& page,
                          const QString& pageCount, Success success, Failure failure);
  void openapiShowsVideosList(const QString& showId, const QString& page, const QString& pageCount,
                              const QString& trail, Success success, Failure failure);
  void openapiShowDetailInfo(const QString& showId, Success success, Failure failure);
  void openapiPlaylistsVidos(const QString& playlistId, const QString& page, const QString& count,
                             Success success, Failure failure);
  void openapiPlaylistsShow(const QString& playlistId, Success success, Failure failure);
  void openapiVideoInfoByVideoId(const QString& videoId, Success success, Failure failure);
  void openapiVideosShowBatch(const QString& videoIds, const QString& ext, Success success,
                              Failure failure);
  // Requires an entry.
  void openapiCMSDataWithParam(const QVariantMap& param, Success success, Failure failure);

  // The play history of the user, or with the user type "guid" of the device. The list requires
  // only the stoken, and for "guid" nothing. A record has the service's field names as keys; push
  // and delete require one, and do not log what they lack.
  void openapiUserPlaylogList(const QString& mvtk, const QString& stoken, const QString& ptoken,
                              const QString& uid, const QString& userType, const QString& psize,
                              Success success, Failure failure);
  void openapiUsersPlaylogPush(const QString& uid, const QString& userType, const QString& stoken,
                               const QVariant& dataInput, Success success, Failure failure);
  void openapiUsersPlaylogDele(const QString& uid, const QString& userType, const QString& stoken,
                               const QVariant& dataInput, Success success, Failure failure);

  // Signs the list and sends it.
  void openapi_V3(V3_Param_Helper list, double timeout, Success success, Failure failure);

 private:
  using Texts = std::initializer_list<QString>;

  void openapiV3PlaylistPulish(V3_Param_Helper list, const QString& url, const QString& stoken,
                               const QString& userType, double timeout, Success success,
                               Failure failure);
  void sendAction(const char* logName, Texts required, V3_Param_Helper list, Success success,
                  Failure failure);

  static bool arePresent(Texts texts);
  static void logBadArguments(const char* logName);
  // Tells the caller first, then the log.
  static Failure thenLogged(const char* logName, Failure failure);
  static void start(const char* logName, const http::Request& request, Success success,
                    Failure failure);
};
