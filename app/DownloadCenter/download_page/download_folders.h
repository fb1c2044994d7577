#pragma once

#include "app/ComponentCenter/settings/file_helper.h"

// The page's folders. All lie in the working folder, where the daemon runs too.
namespace download_folders {

inline QString videos() { return NUVFileHelper::homeDirectoryAppendingFilename("VideoCache"); }
inline QString thumbnails() { return NUVFileHelper::homeDirectoryAppendingFilename("thumb"); }
inline QString segments() { return NUVFileHelper::homeDirectoryAppendingFilename("download"); }
inline QString scratch() { return NUVFileHelper::homeDirectoryAppendingFilename("tempimg"); }

}  // namespace download_folders
