#pragma once

#include <QString>

#include <cstdint>

// Fetches the subtitle fonts that the remote switches list. The subtitle renderer uses every font
// in their folder. Any thread may call it; downloads end on the main thread.
struct MXCoreFontDownloader {
  static void downloadFonts();
  // Does nothing when a file of the URL's last name is there already.
  static void downloadOne(const QString& url);
};

// The native core is linked in, so loading it always succeeds.
struct MXDynamicFW {
  static bool loadPlayerCoreBundle();
  static void updateCacheWithCoreType(bool) {}
  static int64_t playerCoreType() { return 1; }
};
