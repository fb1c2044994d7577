/*
 * Lays out dates, requests and responses as text; both HTTP forms put lines of their own above the
 * header lines.
 */
#include "player/playerengine/statistics/playlink/text_forms.h"

#include "common/osal/log_text.h"

QString dateText(const QDateTime& date) {
  // The offset is literal text: noon UTC on a machine eight hours ahead reads 20:00:00 +0000.
  return date.isValid() ? date.toLocalTime().toString("yyyy-MM-dd HH:mm:ss +0000") : "";
}

QString headerText(const QMap<QString, QString>& headers) {
  QString lines = "";
  for (const auto& [name, value] : headers.asKeyValueRange()) lines += name + ": " + value + '\n';
  return lines;
}

QString requestText(const http::Request& request) {
  return request.url.isEmpty() ? "" : request.url + '\n' + headerText(request.headers);
}

QString responseText(const http::Response& response) {
  if (response.status == 0) return "";
  return QString("status %1\n").arg(response.status) + headerText(response.headers);
}

QString withoutSecrets(const QString& text) {
  return QString::fromStdString(BlankSecrets(text.toStdString()));
}
