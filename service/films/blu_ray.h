#pragma once

#include <filesystem>

namespace service {

// The place, from 1, of a file such as "BDMV/STREAM/00012.m2ts" in the disc's longest playlist,
// which is its main film. 0 for those that are not in it, and for all other files.
int placeOnBluRay(const std::filesystem::path& clip);

}  // namespace service
