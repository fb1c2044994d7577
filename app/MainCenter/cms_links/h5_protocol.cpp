/*
 * Splits a protocol text at its bars, picks a handler by the action field and lets it post a
 * command, in many cases through LinkCommands. Handlers for playing build a request map that ends
 * in playVideo; those for videos, shows and page addresses pass completeAndPlay first, which may
 * exchange the video for a show. Texts with too few fields and unknown actions are dropped without
 * a message.
 */
#include "app/MainCenter/cms_links/h5_protocol.h"

#include <QUrl>

#include "app/ComponentCenter/network/service_call.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/video_tools/lang_tool.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kFewestFields = 6;

// The null text when the lead is not there.
QString textAfter(const QString& text, const char* lead) {
  return text.contains(lead) ? presentText(text.section(lead, 1)) : QString();
}

// Takes what follows "id_" up to the first dot or underscore: "id_abc_x.html" gives "abc".
QString videoIdIn(const QString& pageAddress) {
  return presentText(textAfter(pageAddress, "id_").section('.', 0, 0).section('_', 0, 0));
}

QVariantMap requestOfPage(const QString& address) {
  QVariantMap request{{"vid", videoIdIn(address)}};
  MVHD_setObject(request, textAfter(address, "lang="), "lang");
  if (address.contains("f="))
    request.insert("fid", presentText(textAfter(address, "f=").section('&', 0, 0)));
  return request;
}

}  // namespace

struct CMSH5Protocol::Fields {
  QString at(int index) const { return index < all.size() ? presentText(all[index]) : QString(); }
  // Search results mark the addresses that they lead to.
  QString sourced(const QString& url) const {
    return parameter == "quilo" ? addFromQuilo(url) : url;
  }

  // Has to stay the first member: the initializers below read it through at(), and members are
  // initialized in the order of their declaration.
  QStringList all;
  QString action = at(1);
  QString subAction = at(2);
  QString key = at(3);
  QString parameter = at(4);
  QString value = at(5);
  QString extra = at(6);
};

void CMSH5Protocol::doPlay(const QString& flag, const QString& protocol) {
  static const QHash<QString, void (*)(const Fields&)> actions = {
      {"play", playAction},         {"interface", interfaceAction}, {"showinfo", showinfoAction},
      {"download", downloadAction}, {"search", searchAction},       {"buildin", buildinAction},
  };
  // The flag steps in for a null protocol but not for an empty one, which splits into a single
  // field and is dropped. "x|play|a|videoid|b|123" has the action "play", the key "videoid" and
  // the value "123".
  const Fields fields{(protocol.isNull() ? flag : protocol).split('|')};
  if (fields.all.size() < kFewestFields) return;
  if (const auto action = actions.value(fields.action)) action(fields);
}

void CMSH5Protocol::playAction(const Fields& fields) {
  const QString& key = fields.key;
  if (key == "videoid" || key == "showid")
    return completeAndPlay({{"vid", fields.value}, {"type", key}}, fields);
  if (key == "videourl") return completeAndPlay(requestOfPage(fields.value), fields);
  if (key == "fid") return playVideo({{"vid", fields.value}, {"type", key}});
  if (key == "checkurl") return openCheckedUrl(fields.sourced(fields.value));
  if (key == "3rdurl") return goWeb(fields.value);
  if (key != "click" || fields.parameter != "liveplayer") return;
  if (fields.value == "fullscreen") fullScreenPlay();
  if (fields.value == "normalsize") normalScreenPlay();
}

void CMSH5Protocol::interfaceAction(const Fields& fields) {
  if (fields.subAction == "goto_buildin") {
    // Under goto_buildin the room or address stands in the parameter field, whereas a float
    // address stands in the value field.
    if (fields.key == "roomid")
      goWeb(serviceUrl(services::kLiveStream, "/nuv/" + fields.parameter));
    if (fields.key == "url") goWeb(fields.parameter);
  } else if (fields.key == "gofloat" && fields.parameter == "floaturl" &&
             isUrlAddress(fields.value)) {
    gofloat(fields.value);
  }
}

void CMSH5Protocol::showinfoAction(const Fields& fields) {
  if (fields.subAction != "cms") return;
  if (fields.key == "showid") return playVideo({{"vid", fields.value}, {"type", "showid"}});
  // With any key but showid, a play command with an empty vid is posted.
  playVideo({{"vid", ""}});
}

void CMSH5Protocol::downloadAction(const Fields& fields) {
  if (fields.key == "videoid" || fields.key == "showid")
    downloadVideo({{fields.key, fields.value}});
  if (fields.key == "videourl" && fields.value.contains("id_"))
    downloadVideo({{"videoid", videoIdIn(fields.value)}});
}

void CMSH5Protocol::searchAction(const Fields& fields) {
  if (fields.key == "skkeyword" && !fields.value.isEmpty()) searchKey(fields.value);
}

void CMSH5Protocol::buildinAction(const Fields& fields) {
  // Logging out needs no extra field, so it is handled before the check that the other keys depend
  // on.
  if (fields.key == "do-logout") return NUVNotification::asyncPostNotify(commands::kLogout);
  if (fields.extra.isNull()) return;
  if (fields.key == "do-login") return login(fields.extra);
  if ((fields.key != "gopage" && fields.key != "goweb") || fields.value != "json") return;
  const QVariant url = MVHD_safeObjectForKey(toDictionary(fields.extra), "url");
  if (isText(url)) goWeb(fields.sourced(url.toString()));
}

// Does nothing without a vid. A record_sid in the last field overrides both vid and type, so
// "record_sid=77&a=1" plays show 77 instead of the video. The request is taken by value because it
// is changed here.
void CMSH5Protocol::completeAndPlay(QVariantMap request, const Fields& fields) {
  if (request["vid"].toString().isEmpty()) return;
  MVHD_setObject(request, textAfter(fields.all.filter("fid=").value(0), "fid="), "fid");
  const QString show = textAfter(fields.all.last(), "record_sid=").section('&', 0, 0);
  if (!show.isEmpty()) request.insert({{"vid", show}, {"type", "showid"}});
  playVideo(request);
}

void CMSH5Protocol::openCheckedUrl(const QString& url) {
  const QUrl rooms(serviceUrl(services::kLiveRoom));
  // If the live room service has no host, an address without one would compare equal to it, hence
  // the check for an empty host.
  const bool isRoom = !rooms.host().isEmpty() && QUrl(url).host() == rooms.host() &&
                      url.contains(rooms.authority() + "/live/");
  isRoom ? buildinWebView(url) : goWeb(url);
}

void CMSH5Protocol::playVideo(const QVariantMap& request) {
  const auto text = [&](const char* key) { return MVHD_stringValueForKey(request, key); };
  QVariantMap complete = request;
  if (!text("spm").isEmpty()) complete.insert(command_keys::kSpmUrl, text("spm"));
  QString scm = text(command_keys::kSpmUrl);
  // The fallback ends in the vid, or in the showid when there is no vid: a vid of 123 gives
  // "a2hai.other.H5.123".
  if (scm.isEmpty()) scm = "a2hai.other.H5." + text(text("vid").isEmpty() ? "showid" : "vid");
  if (request.contains("lang"))
    MVHD_safeSetObject(complete, VideoLangTool::transName2langcode(text("lang")), "langcode");
  complete.insert({{command_keys::kScm, scm}, {command_keys::kPageName, "page_other"}});
  NUVNotification::asyncPostNotify(commands::kPlayVideo, complete);
}

void CMSH5Protocol::fullScreenPlay() {
  NUVNotification::asyncPostNotify(commands::kFullScreenPlay);
}

void CMSH5Protocol::normalScreenPlay() {
  NUVNotification::asyncPostNotify(commands::kNormalScreenPlay);
}

QString CMSH5Protocol::addFromQuilo(const QString& url) {
  // An address that already names its origin is left alone. Otherwise "page?a=1" becomes
  // "page?a=1&from=quilo", and "page" becomes "page?from=quilo".
  if (url.contains("?from=") || url.contains("&from=")) return url;
  return url + (url.contains('?') ? "&from=quilo" : "?from=quilo");
}
