#pragma once

#include <QVariantMap>

// The commands that both link routers give. Each is posted from the main loop; for a null text the
// viewer is told that the link is not supported instead.
class LinkCommands {
 protected:
  static void searchKey(const QString& key);
  static void gofloat(const QString& url);
  static void buildinWebView(const QString& url);
  static void goWeb(const QString& url);
  static void login(const QString& jumpUrl);
  static void downloadVideo(const QVariantMap& request);

  // A video page plays, a live room opens in the content area, and all else in the browser.
  static void openWebLink(const QString& url, void (*playVideo)(const QVariantMap&));
  static void showUnsupportedMessage();

 private:
  static void post(const char* command, const char* key, const QString& value);
};
