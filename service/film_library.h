#pragma once

#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "service/film_cutter.h"

namespace service {

// The films of a folder: NAME.mp4, or else NAME.flv. Their segments lie in a temporary folder that
// goes with this. Any thread may ask.
class FilmLibrary {
 public:
  // Throws when there is no temporary folder to be had.
  FilmLibrary(std::filesystem::path folder, int segmentSeconds);
  ~FilmLibrary();
  FilmLibrary(const FilmLibrary&) = delete;
  FilmLibrary& operator=(const FilmLibrary&) = delete;

  // Null for a name that is no film's. The first to ask for a film, or for one that has changed,
  // cuts it; others wait for that.
  std::shared_ptr<const Film> find(const std::string& name);

 private:
  using Cut = std::shared_future<std::shared_ptr<const Film>>;
  using Version = std::pair<std::filesystem::path, std::filesystem::file_time_type>;

  std::shared_ptr<const Film> cut(const std::filesystem::path& file, int number) const;

  const std::filesystem::path mFolder;
  const int mSegmentSeconds;
  const std::filesystem::path mScratch;

  std::mutex mLock;  // guards the rest
  std::map<Version, Cut> mCuts;
  int mCutCount = 0;
};

}  // namespace service
