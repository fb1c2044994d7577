#pragma once

#include <QVariant>

#include <functional>

#include "sdk/kit/notifications.h"

// How the areas of the application give each other orders without knowing each other. A command is
// observed with kit::Notifications::observe; its parameter is a QVariantMap, unless noted.
struct NUVNotification {
  // The observers on the calling thread have run when it returns.
  static void syncPostNotify(const QString& name, const QVariant& param = {});
  // Posts from the main loop. A command without a parameter that still waits is not posted twice.
  static void asyncPostNotify(const QString& name, const QVariant& param = {});
};

namespace commands {

inline constexpr char kShowMainWindow[] = "MVMACShowMainWindow";
// The play window, or else the main window.
inline constexpr char kShowWindow[] = "MVMACShowWindow";
// A play request.
inline constexpr char kPlayVideo[] = "MVMACPlayVideo";
// With kFilepath, and from the download page the video's place in its list.
inline constexpr char kPlayLocalVideo[] = "MVMACPlayLocalVideo";
// With kFilepathUrl.
inline constexpr char kUpdateLocalPlayRecord[] = "MVMACUpdateLocalPlayRecord";
inline constexpr char kInitLocalPlayRecord[] = "MVMACInitLocalPlayRecord";
// A place has been kept or deleted: a guest's in the database, a user's at the service. Or who
// stayed signed in is a guest now. Has no parameter.
inline constexpr char kHistoryChanged[] = "MVMACHistoryChanged";
inline constexpr char kShareVideo[] = "MVMACShareVideo";
inline constexpr char kReportVideo[] = "MVMACReportVideo";

// With kVid or "videoid", kShowid, kFid.
inline constexpr char kDownloadVideo[] = "MVMACDownloadVideo";
// The chosen episodes.
inline constexpr char kDownloadVideosArray[] = "MVMACDownloadVideosArray";
// With kUrl of the task whose notice was clicked.
inline constexpr char kDownloadExcute[] = "MVMACDownloadExcute";
// A film has been finished or deleted. Has no parameter.
inline constexpr char kDownloadsChanged[] = "MVMACDownloadsChanged";
inline constexpr char kShowDownloadPage[] = "MVMACShowDownloadPage";
// With kNum.
inline constexpr char kShowDownloadTaskNum[] = "MVMACShowDownloadTaskNum";

// With kUrl.
inline constexpr char kGoWebBrowser[] = "MVMACGoWebBrowser";
// With kUrl.
inline constexpr char kBuildinWebView[] = "MVMACBuildinWebView";
// With kUrl.
inline constexpr char kGoFloat[] = "MVMACGoFloat";
// With kChannelId.
inline constexpr char kJumpChannel[] = "MVMACJumpChannel";
// With kSearchKey.
inline constexpr char kShowSearchPage[] = "MVMACShowSearchPage";
inline constexpr char kShowSubscribePage[] = "MVMACShowSubscribePage";
inline constexpr char kRefreshCurrentPage[] = "MVMACRefreshCurrentPage";
inline constexpr char kCMSLoadBegin[] = "MVMACCMSLoadBegin";
inline constexpr char kCMSLoadFinish[] = "MVMACCMSLoadFinish";
inline constexpr char kCMSLoadError[] = "MVMACCMSLoadError";
inline constexpr char kFullScreenPlay[] = "MVMACFullScreenPlay";
inline constexpr char kNormalScreenPlay[] = "MVMACNormalScreenPlay";
// With kLiveShowUrl.
inline constexpr char kLiveShow[] = "MVMACLiveShow";

// With kJumpUrl and kLoginCallback, both optional.
inline constexpr char kShowLogin[] = "MVMACShowLogin";
// An optional text: the page's query.
inline constexpr char kShowVipCenter[] = "MVMACShowVipCenter";
// With kNick, kUserId.
inline constexpr char kUserStatusRefresh[] = "MVMACUserStatusRefresh";
inline constexpr char kLogin[] = "MVMACLogin";
inline constexpr char kLogout[] = "MVMACLogout";
inline constexpr char kRefreshUserMvtk[] = "MVMACRefreshUserMvtk";
inline constexpr char kLoadCookieAfterLogin[] = "MVMACLoadCookieAfterLogin";
inline constexpr char kCleanCookieAfterLogout[] = "MVMACCleanCookieAfterLogout";

// The online configuration has changed.
inline constexpr char kPrismoRefresh[] = "MVMACPrismoRefresh";

}  // namespace commands

namespace command_keys {

inline constexpr char kUrl[] = "url";
inline constexpr char kVid[] = "vid";
inline constexpr char kShowid[] = "showid";
inline constexpr char kFid[] = "fid";
inline constexpr char kType[] = "type";
inline constexpr char kVvSource[] = "vvSource";
inline constexpr char kSpmUrl[] = "spm-url";
inline constexpr char kSpmCnt[] = "spm-cnt";
inline constexpr char kScm[] = "scm";
inline constexpr char kPageName[] = "pagename";
inline constexpr char kFilepath[] = "filepath";
inline constexpr char kFilepathUrl[] = "filepathUrl";  // a QUrl
inline constexpr char kNum[] = "num";
inline constexpr char kChannelId[] = "channelId";
inline constexpr char kSearchKey[] = "searchKey";
inline constexpr char kLiveShowUrl[] = "liveshowurl";
inline constexpr char kJumpUrl[] = "jumpurl";
inline constexpr char kLoginCallback[] = "cbptr";  // a LoginCallback
inline constexpr char kNick[] = "pNick";
inline constexpr char kUserId[] = "pUserId";

}  // namespace command_keys

// Is told whether the viewer has signed in.
using LoginCallback = std::function<void(bool signedIn)>;
