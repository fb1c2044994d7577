#pragma once

#include <QStringList>

// The names of picture qualities. A stream type ("mp4hd2") comes from the service; a parameter
// ("hd2") is what the application stores and sends; the player ("超清 720P") and the download
// centre
// ("超清") each have their labels. What is not known gives the empty text, or the index -1.
struct VideoQualityTool {
  static QString stream2Quality(const QString& streamType);
  static QString stream2QualityParam(const QString& streamType);
  static QString quality2QualityParam(const QString& playerLabel);
  static QString qualityParam2Quality(const QString& param);
  static QString downloadQuality2QualityParam(const QString& downloadLabel);
  static QString qualityParam2DownloadQuality(const QString& param);
  // For the control bar's button.
  static QString qualityTitleForParam(const QString& param);
  // Grows with the quality.
  static int qualityParam2Index(const QString& param);

  static bool isHDR(const QString& param);
  static bool qualityIsVIPOnly(const QString& playerLabel);
  static bool qualityIsFree(const QString& playerLabel);

  // Equals keep their order.
  static QStringList sortQualityParam(QStringList params, bool asc);
  static QStringList sortQuality(QStringList playerLabels, bool asc);
  static QStringList sortDownloadQuality(QStringList downloadLabels, bool asc);
  static QString maxDownloadQuality(const QStringList& downloadLabels);

  // Such as "1.50K".
  static QString filesizeToNSString(double bytes);
};
