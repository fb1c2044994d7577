#pragma once

#include <cstdint>
#include <string>

// Where the product's older cache-disk files lie.
namespace xo::utils {

/// Chooses the user's data folder, and returns `size`.
int64_t select_container_path(int64_t size, std::string& path);
/// Returns `size` with the folder that holds a container, or 0 with an empty path.
int64_t search_container_path(int64_t size, std::string& path);
/// The first "cache_N.dat" in the folder that doesn't exist; "cache_2999.dat" at the latest.
std::string make_drive_path_from_container(const std::string& folder);
/// Not supported here.
inline bool move_container(const std::string& /*from*/, const std::string& /*to*/) { return false; }

}  // namespace xo::utils
