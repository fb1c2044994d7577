#pragma once

#include <QString>

struct MirvoVideoTool {
  static constexpr int kVarietyCategory = 85;
  static constexpr int kSeriesCategory = 97;

  // The category's name, or the null text.
  static QString transCategory(int64_t category);
  // Unless a remote switch demands software decoding.
  static bool hardwareDecodeSupported();
};
