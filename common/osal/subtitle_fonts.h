#pragma once

#include "common/osal/product_folders.h"

// The application downloads fonts into it, and subtitles are drawn with them. It may not exist.
inline std::filesystem::path SubtitleFontFolder() {
  return FolderPath(ProductFolder::kData) / "MXPlayerSDK/fonts";
}
