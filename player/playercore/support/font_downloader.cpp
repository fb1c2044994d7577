/*
 * Downloads the subtitle fonts that are not stored yet. The list comes from the remote switches as
 * a JSON object, and its entries are handled one by one, so a bad one does not stop the others.
 * Loading the bundle starts the downloads and does not wait for them.
 */
#include "player/playercore/support/font_downloader.h"

#include <QJsonDocument>
#include <QJsonObject>

#include "common/osal/file_name.h"
#include "common/osal/subtitle_fonts.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/vantor_helper.h"
#include "sdk/http/http_client.h"

void MXCoreFontDownloader::downloadFonts() {
  const QString list = MXVantorHelper::valueForKey("fonts", "player_subtitle_fonts");
  // Text that is no JSON object, such as an empty one, gives an empty object, and the loop does
  // nothing.
  const QJsonObject fonts = QJsonDocument::fromJson(list.toUtf8()).object();
  for (const QJsonValue font : fonts) downloadOne(font["url"].toString());
}

void MXCoreFontDownloader::downloadOne(const QString& url) {
  const QString name = url.section('/', -1);
  // The name comes from the list and becomes part of a path, so an ending such as ".." must not
  // lead out of the folder.
  if (!IsFileName(name.toStdString())) return;
  const std::filesystem::path folder = SubtitleFontFolder();
  const std::filesystem::path file = folder / name.toStdString();
  std::error_code error;
  if (exists(file, error)) return;
  create_directories(folder, error);
  // The error is tested and not the result, because create_directories also returns false when the
  // folder is there already.
  if (error) return consoleLog("Failed to create directory err");

  http::send(
      {.url = url, .savedPath = QString::fromStdString(file)},
      [name](const http::Response&) { consoleLog("try register fonts:" + name); },
      [](const http::Error& failure, const http::Response&) {
        consoleLog(failure.code == http::kCannotWriteToFile ? "Failed to write data"
                                                            : "Failed to download fonts err");
      });
}

bool MXDynamicFW::loadPlayerCoreBundle() {
  MXCoreFontDownloader::downloadFonts();
  return true;
}
