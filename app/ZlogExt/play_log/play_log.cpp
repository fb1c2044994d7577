/*
 * Playback steps pass through a remote switch and a queue into Qt's logging under a category of
 * their own, and from there into a single file. The category and the file logger share one context
 * string, which is what keeps other lines out of that file.
 */
#include "app/ZlogExt/play_log/play_log.h"

#include <QLoggingCategory>

#include "app/ConfigCenter/prismo/online_config.h"
#include "app/NUVNotification/commands.h"
#include "app/ZlogExt/app_log/app_log.h"
#include "common/osal/log_text.h"
#include "common/osal/product_folders.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kContext[] = "10003";
Q_LOGGING_CATEGORY(playContext, kContext)

RollingFileLogger::Options fileOptions() {
  return {
      .folder = QString::fromStdString(FolderPath(ProductFolder::kLog) / "Playlog"),
      .context = kContext,
      .rollingFrequency = std::chrono::hours(24),
      .maximumFileSize = 5 << 20,
      .maximumNumberOfLogFiles = 1,
      .stampsLines = false,
  };
}

}  // namespace

TRDManagerService* TRDManagerService::shareInstance() {
  static auto* instance = new TRDManagerService;
  return instance;
}

TRDManagerService::TRDManagerService()
    : mPlayerFileLogger(std::make_shared<RollingFileLogger>(fileOptions())) {
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](const QVariant&) { refreshPrismoConfigSetting(); });
  // Any logger without a context filter gets these lines too.
  AppLog::addLogger(mPlayerFileLogger);
}

bool TRDManagerService::log(const QString& module, int, const QString&, const QString& content) {
  // The lambda holds copies of the strings, as it runs after this call has returned.
  if (playlogEnable && !module.isNull() && !content.isNull())
    mQueue.async([=, this] { playlog(module + ':' + content); });
  return true;
}

void TRDManagerService::playlog(const QString& text) const {
  // Asked again, since the switch may have gone off while the text was queued, and callers may
  // come here directly.
  if (!playlogEnable) return;
  qCInfo(playContext, "[%s %s]:%s", __DATE__, __TIME__, LogText(text.toStdString()).c_str());
}

QString TRDManagerService::lastPlaylogPath() const {
  return mPlayerFileLogger->sortedLogFilePaths().value(0, "");
}

void TRDManagerService::refreshPrismoConfigSetting() {
  const QString value = Vantor::getConfigByGroupName("pre_request_config", "playlogEnable", "0");
  // A null value leaves the switch as it was.
  if (!value.isNull()) playlogEnable = booleanOf(value);
}
