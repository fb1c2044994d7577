#pragma once

#include <string>

// The product's folders, and paths as texts. Nothing here throws.
namespace xo::utils {

// These three exist afterwards, whether or not that is asked for.
std::string get_user_meta_path(int unused, bool create);
/// The folder that client and daemon share.
std::string get_user_data_path(bool create);
std::string get_temp_path();
std::string get_system_path();

/// With a final "/".
std::string get_executable_image_path();
/// Empty when the system doesn't tell.
std::string get_executable_image_full_name();
std::string get_executable_image_name();
/// Not supported here: always empty.
inline std::string get_module_image_full_name(void* /*handle*/) { return {}; }

/// Puts a "/" between the two unless `folder` ends with one.
std::string combine_path_name(const std::string& folder, const std::string& name);
/// Splits behind the last "/". False, with nothing changed, when there is none.
bool parse_file_name(const std::string& path, std::string& dir, std::string& name);
/// Up to and including the last "/", or empty.
std::string parse_file_path(const std::string& path);
/// What follows the last "/", or the whole path when nothing does.
std::string parse_file_name(const std::string& path);
/// What follows the last ".", even when that is in a folder's name.
std::string get_file_ext(const std::string& path);
/// What follows the last character that is in `set`, or else all up to and including it.
std::string parse_object(const std::string& text, const std::string& set, bool after);

}  // namespace xo::utils

namespace xo {

/// Puts "-" for the characters that some file systems refuse, and removes control characters.
void FixFileName(std::string& name);

}  // namespace xo
