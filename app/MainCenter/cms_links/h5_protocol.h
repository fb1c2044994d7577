#pragma once

#include "app/MainCenter/cms_links/link_commands.h"

// Turns what a web page or a campaign asks for into one command. The caller has decided that the
// page is to be obeyed. Main thread only.
class CMSH5Protocol : LinkCommands {
 public:
  // The protocol text is "…|action|sub-action|key|parameter|value[|extra]". When it is null, the
  // flag is taken for it.
  static void parseH5Protocol(const QString& flag, const QString& protocol) {
    doPlay(flag, protocol);
  }
  static void parseH5BrakkaProtocol(const QString& url) { doGoBrakka(url); }
  // For the new windows that a page opens.
  static void parseH5BlankUrlProtocol(const QString& url) { goBlankUrl(url); }
  static void parseH5BuildinProtocol(const QString& url) { buildinWebView(url); }

 private:
  struct Fields;

  static void doPlay(const QString& flag, const QString& protocol);
  static void doGoBrakka(const QString& url) { goWeb(url); }
  static void goBlankUrl(const QString& url) { openWebLink(url, playVideo); }

  static void playAction(const Fields& fields);
  static void interfaceAction(const Fields& fields);
  static void showinfoAction(const Fields& fields);
  static void downloadAction(const Fields& fields);
  static void searchAction(const Fields& fields);
  static void buildinAction(const Fields& fields);

  static void completeAndPlay(QVariantMap request, const Fields& fields);
  static void openCheckedUrl(const QString& url);
  static void playVideo(const QVariantMap& request);
  static void fullScreenPlay();
  static void normalScreenPlay();
  static QString addFromQuilo(const QString& url);
};
