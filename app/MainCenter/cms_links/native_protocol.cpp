#include "app/MainCenter/cms_links/native_protocol.h"

#include "app/ComponentCenter/network/json_client.h"
#include "app/MainCenter/cms_view_models/item_view_model.h"
#include "app/NUVNotification/commands.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr char kScheme[] = "mirvo://";

bool holdsWebLink(const QString& text) {
  return text.contains("http://") || text.contains("https://");
}

// The value of the first key that is there, even an empty one; else the null text.
QString firstOf(const QVariantMap& params, std::initializer_list<const char*> keys) {
  for (const char* key : keys) {
    if (params.contains(key)) return presentText(params[key].toString());
  }
  // Null, not empty: the play handler tests for it before it tries its next keys.
  return {};
}

// A web link as the value keeps its own query.
QVariantMap paramsOf(const QString& rest) {
  // Takes all that follows the first question mark, later ones included.
  const QString query = rest.section('?', 1);
  if (!holdsWebLink(rest)) return pairsOfQuery(query);
  if (!query.contains('=')) return {};
  return {{query.section('=', 0, 0), presentText(query.section('=', 1))}};
}

// The item's own scm comes first. Without one, the id from the link replaces the last part of the
// position code.
QString scmOf(const CMSItemViewModel& item, const QVariantMap& params) {
  if (!item.scmString().isEmpty()) return item.scmString();
  const QString id = firstOf(params, {"vid", "videoid", "showid"});
  if (id.isEmpty() || !item.spmString.contains('.')) return {};
  // For a.b.c.d and the id s, the last dot is at 5, so the left 6 characters, a.b.c., and s give
  // a.b.c.s.
  return item.spmString.left(item.spmString.lastIndexOf('.') + 1) + id;
}

void addAnalyticsKeys(QVariantMap& params, const CMSItemViewModel& item) {
  const auto track = item.trackInfo();
  MVHD_safeSetObject(params, item.spmString, command_keys::kSpmUrl);
  MVHD_safeSetObject(params, scmOf(item, params), command_keys::kScm);
  MVHD_safeSetObject(params, track ? toString(*track) : QString(), "track_info");
  MVHD_safeSetObject(params, item.pageName, command_keys::kPageName);
}

}  // namespace

void CMSNativeProtocol::parseNativeProtocol(const CMSItemViewModel& item) {
  switch (praseSchemeType(item.link())) {
    case kAppLink:
      return parseMirvoScheme(item);
    case kWebLink:
      return parseHTTPSScheme(item);
    case kOtherLink:
      return unknownScheme(item);
  }
}

CMSNativeProtocol::SchemeType CMSNativeProtocol::praseSchemeType(const QString& link) {
  if (link.contains(kScheme)) return kAppLink;
  return holdsWebLink(link) ? kWebLink : kOtherLink;
}

void CMSNativeProtocol::parseMirvoScheme(const CMSItemViewModel& item) {
  // Built once, at the first call. The lookup respects case, so Play finds no handler and the link
  // is dropped.
  static const QHash<QString, void (*)(const QVariantMap&)> handlers = {
      {"play", playMirvoProtocolAction},
      {"live", liveMirvoProtocolAction},
      {"search", searchMirvoProtocolAction},
      {"download", downloadMirvoProtocolAction},
      {"float", floatMirvoProtocolAction},
      {"web", webMirvoProtocolAction},
      {"passport/login", loginMirvoProtocolAction},
  };
  const QString rest = item.link().section(kScheme, 1);
  const auto handler = handlers.value(rest.section('?', 0, 0));
  if (!rest.contains('?') || !handler) return;
  QVariantMap params = paramsOf(rest);
  // Comes after the parsing, so the item's values replace those in the link: scm=x gives way to
  // a.b.c.s.
  addAnalyticsKeys(params, item);
  MVHD_safeSetObject(params, item.title, "title");
  handler(params);
}

void CMSNativeProtocol::parseHTTPSScheme(const CMSItemViewModel& item) {
  // playVideo is handed over for links that name a video, as id_X.html does.
  openWebLink(item.link(), playVideo);
}

void CMSNativeProtocol::unknownScheme(const CMSItemViewModel& item) {
  QVariantMap report{{"apitype", "homepage"},
                     {"subtype", "protocol"},
                     {"api", "mirvoMacTesselProtocol"},
                     {"apikey", QStringList{item.spmString, item.link(), item.title}.join(':')}};
  // An item without an action has no dictionary to send.
  if (item.action) report.insert("rbody", toString(item.action->toDictionary()));
  MVJsonClient::sharedInstance()->reportWebApiErrorLog(report, nullptr, nullptr);
}

void CMSNativeProtocol::playMirvoProtocolAction(const QVariantMap& params) {
  QVariantMap request = params;
  // An empty vid still counts as a video, and a videoid is sent as vid as well.
  if (const QString video = firstOf(params, {"vid", "videoid"}); !video.isNull()) {
    request.insert(command_keys::kVid, video);
    MVHD_setObject(request, params.value("playlist_id"), command_keys::kFid);
    return playVideo(request);
  }
  // Reached without vid and videoid. The show's id travels as vid, and the type tells the two
  // apart.
  if (params.contains("showid")) {
    request.insert({{command_keys::kType, "showid"}, {command_keys::kVid, params["showid"]}});
    return playVideo(request);
  }
  // A bare liveid such as 5 is no address, so openPage refuses it.
  const QString page = firstOf(params, {"liveid", "videourl", "url", "3rdurl"});
  page.isNull() ? refuse(__func__, toString(params)) : openPage(__func__, page);
}

void CMSNativeProtocol::liveMirvoProtocolAction(const QVariantMap& params) {
  // A full address wins over the room's id.
  if (params.contains("liveurl")) return openPage(__func__, params["liveurl"].toString());
  if (!params.contains("liveid")) return refuse(__func__, toString(params));
  openPage(__func__,
           serviceUrl(services::kLiveRoom, "/live/ilproom?id=" + params["liveid"].toString()));
}

void CMSNativeProtocol::searchMirvoProtocolAction(const QVariantMap& params) {
  params.contains("key") ? searchKey(firstOf(params, {"key"})) : refuse(__func__, toString(params));
}

void CMSNativeProtocol::downloadMirvoProtocolAction(const QVariantMap& params) {
  // Sends the first key found and nothing else, so the analytics keys stay behind.
  for (const char* key : {"videoid", "showid"}) {
    if (params.contains(key)) return downloadVideo({{key, params[key]}});
  }
  refuse(__func__, toString(params));
}

void CMSNativeProtocol::floatMirvoProtocolAction(const QVariantMap& params) {
  params.contains("url") ? gofloat(firstOf(params, {"url"})) : refuse(__func__, toString(params));
}

void CMSNativeProtocol::webMirvoProtocolAction(const QVariantMap& params) {
  params.contains("url") ? goWeb(firstOf(params, {"url"})) : refuse(__func__, toString(params));
}

void CMSNativeProtocol::loginMirvoProtocolAction(const QVariantMap& params) {
  // A missing key gives null and ends in the message; an empty one logs in with an empty jumpurl.
  login(firstOf(params, {"redirectURL"}));
}

void CMSNativeProtocol::playVideo(const QVariantMap& request) {
  NUVNotification::asyncPostNotify(commands::kPlayVideo, request);
}

void CMSNativeProtocol::openPage(const char* handler, const QString& url) {
  isUrlAddress(url) ? buildinWebView(url) : refuse(handler, url);
}

// The handler's name comes from the caller, through openPage too, so the log tells which action
// gave up.
void CMSNativeProtocol::refuse(const char* handler, const QString& what) {
  qInfo("CMSNativeProtocol：%s %s", handler, qUtf8Printable(what));
  showUnsupportedMessage();
}
