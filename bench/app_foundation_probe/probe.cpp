/*
 * Runs one command on the application's settings, its service client or its MD5 function, then
 * ends. Commands share nothing but the stored settings, so what one start writes another can read.
 * Those that wait for an answer run the event loop until a callback quits it.
 */
#include <QCoreApplication>

#include <cstdio>

#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "sdk/values/md5_util.h"

namespace {

constexpr const char* kTokenKeys[] = {settings_keys::user_stoken, settings_keys::user_ptoken,
                                      settings_keys::user_mvtk};

THDataManager& settings() { return *THDataManager::sharedManager(); }

// Ends only with the process. The long text stays among the settings while the count changes
// beside it.
[[noreturn]] void writeForEver() {
  settings().importWithObject(QString(200'000, 'x'), "filler");
  for (qint64 count = 0;; ++count) settings().importWithObject(count, "count");
}

// Uses the token in calls that are meant to fail.
int signIn(const QString& token) {
  for (const char* key : kTokenKeys) settings().importWithObject(token, key);
  settings().importWithObject("7", settings_keys::user_id);
  // The copies of this callback share one count, so the third failure quits, whichever call it
  // belongs to. A call that succeeds is not counted, and the loop then runs on.
  const auto failed = [left = std::make_shared<int>(3)](const ServiceError&) {
    if (--*left == 0) QCoreApplication::quit();
  };
  MirvoOpenApi_V3& api = *MirvoOpenApi_V3::sharedClient();
  api.openapiUserMyinfo(token, {}, failed);
  api.openapiVipGenauthcode(token, token, token, "", "", {}, failed);
  api.openapiUserPlaylogList(token, token, token, "7", "user", "9", {}, failed);
  return QCoreApplication::exec();
}

int printSetting(const QString& key) {
  // Tokens may not be known at once, so the value is read in the callback.
  settings().whenTokensAreKnown(qApp, [key] {
    std::puts(qPrintable(settings().exportWithObjectForKey(key).toString()));
    QCoreApplication::quit();
  });
  return QCoreApplication::exec();
}

}  // namespace

int main(int argc, char** argv) {
  const QCoreApplication application(argc, argv);
  const QString command = application.arguments().value(1);
  const QString argument = application.arguments().value(2);
  if (command == "write") writeForEver();
  if (command == "sign-in") return signIn(argument);
  if (command == "read") return printSetting(argument);
  if (command == "sign-out") {
    // Empties the three keys that sign-in fills, but leaves the user's id.
    for (const char* key : kTokenKeys) settings().importWithObject({}, key);
  } else if (command == "md5") {
    std::puts(qPrintable(MD5Util::getFileMD5WithPath(argument)));
  } else {
    // A missing command comes here too, as value(1) is then empty.
    std::fputs("write | sign-in TOKEN | sign-out | read KEY | md5 FILE\n", stderr);
    return 2;
  }
  return 0;
}
