/*
 * Writes the address under which the image service returns a scaled copy, and checks hosts against
 * a setting. resizedURL() hands the fully encoded address to resizeWithBaseURLString(), which
 * strips an earlier request and appends the new one. The size clause is built last, once it is
 * certain that a usable size was given.
 */
#include "app/ComponentCenter/containers/image_resize.h"

#include <QStringList>

#include <algorithm>

#include "common/osal/service_settings.h"

namespace {

constexpr char kProcessQuery[] = "?x-obx-process=image";
constexpr unsigned kLargestPercentage = 100;

QString modeWord(MVOBXImageResizeConfig::Mode mode) {
  // In the order of Mode, whose value is the index; a value beyond the list gives "fixed".
  static const QStringList kWords = {"fixed", "lfit", "mfit", "fill", "pad"};
  return kWords.value(qsizetype(mode), kWords.first());
}

// A width of 200 alone gives ",w_200", while 50 percent gives ",p_50,m_fixed,h_0,w_0".
QString sizeClause(const MVOBXImageResizeConfig& config) {
  if (config.width && !config.height) return QString(",w_%1").arg(config.width);
  if (config.height && !config.width) return QString(",h_%1").arg(config.height);
  const QString percentage = config.width ? QString() : QString(",p_%1").arg(config.percentage);
  return percentage +
         QString(",m_%1,h_%2,w_%3").arg(modeWord(config.mode)).arg(config.height).arg(config.width);
}

}  // namespace

QUrl MVOBXImageResizeConfig::resizedURL(const QUrl& url) const {
  return MVOBXImageProcessor::resizeWithBaseURLString(url.toString(QUrl::FullyEncoded), *this);
}

QString MVOBXImageProcessor::resizeWithBaseURLString(const QString& base,
                                                     const MVOBXImageResizeConfig& config) {
  if (base.contains('?') && !base.contains(kProcessQuery)) return base;
  const QString plain = base.contains('?') ? base.first(base.indexOf('?')) : base;
  if (!QUrl(plain, QUrl::StrictMode).isValid()) return plain;
  const bool hasPercentage = config.percentage >= 1 && config.percentage <= kLargestPercentage;
  // A percentage of 101 with no size lands here, and an earlier request is dropped with it.
  if (!config.width && !config.height && !hasPercentage) return plain;
  return plain + kProcessQuery + "/resize" + sizeClause(config) + "/quality,Q_80" + "/sharpen,50";
}

bool MVOBXImageProcessor::canHandleURL(const QUrl& url) {
  const QString setting = QString::fromStdString(ValueOf(service_keys::kImageHosts)).remove(' ');
  const QString host = url.host();
  // Empty parts are skipped because every host name contains the empty string: a trailing comma
  // would make any host match.
  return std::ranges::any_of(setting.split(',', Qt::SkipEmptyParts), [&](const QString& known) {
    return host.contains(known, Qt::CaseInsensitive);
  });
}
