#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "service/catalogue.h"

namespace service {

// The titles of the user's folder in natural order: a file is a film, a subfolder a show. Only
// looks at names; `isFilm` decides about each file that is named like one. A film whose name is
// letters and digits has that as its id.
std::vector<Title> scanOwnFilms(const std::filesystem::path& folder,
                                const std::function<bool(const std::filesystem::path&)>& isFilm);

}  // namespace service
