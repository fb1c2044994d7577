#pragma once

#include <QVariant>

// Tells the content service which show and video the viewer has started.
struct NUVPlayTesselManager {
  // Reads "channel", "showid", "vid" and "bizCode", all optional. The answer is not used.
  static void requestPlayTesselWithDictionary(const QVariantMap& dictionary);
  // The device, as JSON.
  static QString systemInfo();
};
