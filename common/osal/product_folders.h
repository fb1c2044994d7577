#pragma once

#include <filesystem>

// Where the programs keep their files. These are the user's XDG folders, unless the environment
// variable MIRVO_HOME moves all of them below one folder.
enum class ProductFolder {
  kData,
  kConfig,
  kCache,
  kLog,
  kMovies,   // the user's own films
  kWorking,  // shared by client and daemon: "pid", "childPid", "dlc.json", "VideoCache/"
};

// The absolute path. A missing folder is created; when that fails, opening a file in it will too.
std::filesystem::path FolderPath(ProductFolder folder);
// The same without a look at the folder, whose drive may not answer.
std::filesystem::path FolderName(ProductFolder folder);
