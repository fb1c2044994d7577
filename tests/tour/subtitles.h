#pragma once

#include <filesystem>

namespace tour {

// A red text for all of a clock film. The file's name ends in ".ass".
void writeSubtitles(const std::filesystem::path& file);

}  // namespace tour
