#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Nothing when the file cannot be opened or read.
std::optional<std::string> ReadWholeFile(const std::filesystem::path& path);

// Writes beside `path` and renames, so that a reader, a kill or a full disk meets either the old
// content or the new. A replaced file keeps its mode. On failure the old file stays.
[[nodiscard]] bool WriteWholeFile(const std::filesystem::path& path, std::string_view content);

// The same for what nobody needs after a power failure: it does not wait for the disk.
[[nodiscard]] bool WriteShortLivedFile(const std::filesystem::path& path, std::string_view content);

// Makes room for a new file where a damaged one is in the way. The old one stays beside it, under
// the name that this gives: "NAME.damaged-" and the time. Empty when it can't be renamed.
std::filesystem::path SetAside(const std::filesystem::path& path);
