#pragma once

#include <QString>
#include <QVariant>

#include <cstdint>
#include <functional>

// At once on the main thread; from any other, later.
void MXRunOnMainQueue(std::function<void()> block);

struct MXCoreUtility {
  // The hardware's model, such as "x86_64".
  static QString machine();
};

struct MXCDevice {
  static QString systemVersion();
};

// The pairs of a text such as "a=1;b=2", as the native player writes them. A pair without key or
// value is left out, and of two with one key the later holds.
QVariantMap parsePairs(const QString& text, const QString& separator = ";",
                       const QString& assignment = "=");

// Cuts the fraction off. What does not fit becomes the nearest that does, and not-a-number 0.
int32_t truncatedInt32(double value);

// The settings of picture enhancement.
struct MXCPWConfig {
  // Null: no configuration is shipped, so no stream is enhanced.
  static QString configPath() { return {}; }
  void regist() {}
  void unregist() {}

  bool pwPlay = false;
  int32_t pwLux = 0;
  double brightness = 0;
  std::function<void(int32_t lux)> blk;
};
