/*
 * Declares one public entry point over private static steps: the link's kind picks a parser, and
 * for an app link the path picks a handler. The private inheritance lets these use the shared link
 * commands without offering them to callers.
 */
#pragma once

#include "app/MainCenter/cms_links/link_commands.h"

class CMSItemViewModel;

// Turns the link of a clicked item into one command, a message or a report. Main thread only.
class CMSNativeProtocol : LinkCommands {
 public:
  static void parseNativeProtocol(const CMSItemViewModel& item);

 private:
  enum SchemeType { kAppLink = 0, kWebLink = 1, kOtherLink = 2 };

  // Looks for the app's scheme before web addresses, as one link can hold both.
  static SchemeType praseSchemeType(const QString& link);
  static void parseMirvoScheme(const CMSItemViewModel& item);
  static void parseHTTPSScheme(const CMSItemViewModel& item);
  static void unknownScheme(const CMSItemViewModel& item);

  // The handlers share one signature because a single table of function pointers holds them.
  static void playMirvoProtocolAction(const QVariantMap& params);
  static void liveMirvoProtocolAction(const QVariantMap& params);
  static void searchMirvoProtocolAction(const QVariantMap& params);
  static void downloadMirvoProtocolAction(const QVariantMap& params);
  static void floatMirvoProtocolAction(const QVariantMap& params);
  static void webMirvoProtocolAction(const QVariantMap& params);
  static void loginMirvoProtocolAction(const QVariantMap& params);

  static void playVideo(const QVariantMap& request);
  static void openPage(const char* handler, const QString& url);
  static void refuse(const char* handler, const QString& what);
};
