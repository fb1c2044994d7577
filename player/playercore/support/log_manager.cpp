/*
 * Formats log lines and sends them on. A unit's log adds its name and line number and passes the
 * text to the shared manager, which decides separately for the console and the play log, blanks
 * the content once and writes to whichever wants it. Debug file writes go through a serial queue
 * instead, and remarks for developers go straight to a logging category.
 */
#include "player/playercore/support/log_manager.h"

#include <QLoggingCategory>

#include <fstream>

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/product_folders.h"
#include "player/playercore/support/host.h"

namespace {

Q_LOGGING_CATEGORY(playerConsole, "mirvo.player", QtWarningMsg)

QString withoutSecrets(const QString& text) {
  return QString::fromStdString(LogText(text.toStdString()));
}

}  // namespace

MXLogManager* MXLogManager::sharedInstance() {
  static auto* instance = new MXLogManager;
  return instance;
}

void MXLogManager::logWithBundle(const QString& bundle, const QString& tag, int level,
                                 const QString& content, bool needZlog) const {
  // The levels are bits, so one shared bit is enough. As logLevel starts at 0, the console gets
  // nothing until it is set.
  const bool toConsole = (level & logLevel) && isNeedWithBundleName(bundle);
  const auto host = needZlog ? PlayerHost::current() : nullptr;
  const bool toPlayLog = host && host->log;
  // Leaves before the blanking and formatting, which a line without a destination need not pay
  // for.
  if (!toConsole && !toPlayLog) return;

  const QString line = logContentWitTag(tag, level, withoutSecrets(content));
  if (toConsole) qInfo().noquote() << bundle + "-|-" + line;
  // The host is given a fixed level of 1; the line's own level survives only as the word in its
  // text.
  if (toPlayLog) host->log(bundle, 1, "", line);
}

QString MXLogManager::logContentWitTag(const QString& tag, int level, const QString& content) {
  // Only a null tag is left out; an empty one still adds its "-|-".
  const QString head = tag.isNull() ? QString() : tag + "-|-";
  return "MXPlayer" + head + stringOfLevel(level) + "-| " + content + " ";
}

QString MXLogManager::stringOfLevel(int level) {
  // The order decides when several bits are set: 12 is kError and kWarning together, and kError
  // stands first, so it reads "Error".
  static constexpr std::pair<Level, const char*> kWords[] = {
      {kRaw, ""}, {kDebug, "Debug"}, {kInfo, "Info"}, {kError, "Error"}, {kWarning, "Warning"}};
  for (const auto& [bit, word] : kWords) {
    if (level & bit) return word;
  }
  return "Debug";
}

bool MXLogManager::isNeedWithBundleName(const QString& bundle) const {
  const std::scoped_lock lock(mLock);
  return !mClosedBundleList.contains(bundle, Qt::CaseInsensitive);
}

void MXLogManager::closeLogByBundleName(const QString& bundle) {
  const std::scoped_lock lock(mLock);
  mClosedBundleList.append(bundle);
}

void MXLogManager::writeFile(const QString& text) {
  if (text.isNull()) return;
  // The text is blanked on the calling thread, before it is queued. No line break is added here,
  // so the caller's text must bring its own.
  logQueue.async([bytes = BlankSecrets(text.toStdString())] {
    std::ofstream(FolderPath(ProductFolder::kLog) / "mvplayer_debug.log", std::ios::app) << bytes;
  });
}

void UnitLog::operator()(const QString& text, const QString& tag,
                         std::source_location where) const {
  // The line number is the caller's, since the default argument is evaluated where the call
  // stands. The text is joined on after arg(), so a "%1" inside it is not replaced.
  const QString line = QString("< %1:(%2) > ").arg(unit).arg(where.line()) + text;
  MXLogManager::sharedInstance()->logWithBundle(bundle, tag, MXLogManager::kInfo, line, true);
}

void consoleLog(const QString& text) { qCInfo(playerConsole).noquote() << withoutSecrets(text); }

QString fixedText(double value) { return QString::fromStdString(FixedText(value)); }
