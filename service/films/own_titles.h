#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "service/catalogue.h"
#include "service/films/own_files.h"

namespace service {

// The titles that the files in `folder` make up, in natural order. Goes by names alone:
// - A folder of seasons, or of files whose numbers count on, is a show.
// - A folder with one film is that film; one that was copied from a disc, too.
// - Any other folder is a shelf, whose films, shows and folders are listed by themselves.
// What comes with a film or a show, such as a trailer, follows behind its own videos. Samples of
// the films beside them are left out. The subtitle in `language`, a code such as "en", comes first.
std::vector<Title> titlesOf(const OwnFiles& files, const std::filesystem::path& folder,
                            const std::string& language);

}  // namespace service
