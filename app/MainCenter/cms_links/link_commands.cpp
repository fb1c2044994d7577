/*
 * Turns link actions into notifications that are posted asynchronously. Commands that carry a
 * single text go through post, which wraps it in a map under the command's key, or shows the
 * message when the text is null. downloadVideo posts its map as it is, without that check.
 */
#include "app/MainCenter/cms_links/link_commands.h"

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/network/url_tool.h"
#include "app/NUVNotification/commands.h"

void LinkCommands::searchKey(const QString& key) {
  post(commands::kShowSearchPage, command_keys::kSearchKey, key);
}

void LinkCommands::gofloat(const QString& url) {
  post(commands::kGoFloat, command_keys::kUrl, url);
}

void LinkCommands::buildinWebView(const QString& url) {
  post(commands::kBuildinWebView, command_keys::kUrl, url);
}

void LinkCommands::goWeb(const QString& url) {
  post(commands::kGoWebBrowser, command_keys::kUrl, url);
}

void LinkCommands::login(const QString& jumpUrl) {
  post(commands::kShowLogin, command_keys::kJumpUrl, jumpUrl);
}

void LinkCommands::downloadVideo(const QVariantMap& request) {
  NUVNotification::asyncPostNotify(commands::kDownloadVideo, request);
}

void LinkCommands::openWebLink(const QString& url, void (*playVideo)(const QVariantMap&)) {
  // A video address whose vid is empty is not played; it goes on to the live room test and then to
  // the browser.
  const auto video = MirvoUrlTool::mirvoVideoId(url);
  if (video && !video->value(command_keys::kVid).toString().isEmpty()) return playVideo(*video);
  if (!MirvoUrlTool::mirvoLiveId(url).isNull()) return buildinWebView(url);
  goWeb(url);
}

void LinkCommands::showUnsupportedMessage() { showAlertWithMessageText("亲，暂不支持相关操作"); }

void LinkCommands::post(const char* command, const char* key, const QString& value) {
  // Null alone counts as unsupported; an empty text is still posted.
  if (value.isNull()) return showUnsupportedMessage();
  NUVNotification::asyncPostNotify(command, QVariantMap{{key, value}});
}
