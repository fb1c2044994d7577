#pragma once

#include <functional>
#include <string>

// The name of a finished film. `suffix` is the task's container format, such as "mp4". Relative
// names count from the working folder.
namespace mxget {

using path_test = std::function<bool(const std::string& path)>;

// The name, with " (N)" where it is `taken` or, without `overwrite`, where files of that name and
// suffix exist.
std::string deduce_store_name(const std::string& store_name, const std::string& suffix,
                              bool overwrite, const path_test& taken);

// "VideoCache/NAME.qvx", or without a suffix just NAME. Takes the name as the task gave it, never
// an earlier result. A name too long for a file loses the end of its title. Without `overwrite` it
// gets a number that no finished film has; it never is one that is `reserved`. A film whose ".tmp"
// file is still there isn't finished: the daemon was killed, and its task will make it again.
std::string final_store_path(const std::string& store_name, const std::string& suffix,
                             bool overwrite, const path_test& reserved = {});

}  // namespace mxget
