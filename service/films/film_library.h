#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "service/catalogue.h"
#include "service/film_cutter.h"
#include "service/films/ffmpeg.h"
#include "service/films/file_cache.h"
#include "service/films/own_collection.h"
#include "service/films/posters.h"

namespace service {

struct LibraryOptions {
  std::filesystem::path films;    // the user's, only ever read; may be empty
  std::filesystem::path cache;    // for what is made of them
  std::filesystem::path samples;  // for what is made of the samples
  uint64_t cacheLimitBytes;
  int segmentSeconds;
};

// The catalogue, and the files behind it: segments, playlists and posters, each made when it is
// first asked for. Any thread may ask, and may have to wait for that.
class FilmLibrary {
 public:
  explicit FilmLibrary(const LibraryOptions& options);

  // Follows the user's folder.
  std::shared_ptr<const Catalogue> catalogue() { return mCollection.catalogue(); }
  void expectChanges() { mCollection.expectChanges(); }

  // The names of the video's films, one for each quality, the best first. That has the video's id.
  std::vector<std::string> filmNames(const Entry& entry) const;
  // Null for a name that is no film's. One of the user's that can't be cut, as on a full disk,
  // comes as it lies, under a name and an id of its own.
  std::shared_ptr<const Film> find(const std::string& name);
  // The folder of a sample's HLS playlist. Many of the user's films would lose a track in one.
  std::optional<std::filesystem::path> playlist(const std::string& name);

  // These two cut nothing.
  int64_t milliseconds(const Entry& entry);
  std::vector<std::string> streamTypes(const Entry& entry);

  std::optional<std::filesystem::path> poster(const Entry& entry, bool ofTitle, const Shape& shape);
  std::optional<std::filesystem::path> mark() const;

 private:
  // The file that a film is cut from.
  struct Source {
    std::filesystem::path file;
    std::string version;  // another after each edit
    FilmFacts facts;
    bool isSample;
    std::vector<std::filesystem::path> furtherFiles = {};
    bool isWantedUncut = false;

    std::vector<std::filesystem::path> files() const;
  };

  std::optional<Source> sourceOf(const std::string& name);
  std::optional<Source> sampleSource(const Entry& entry, size_t quality) const;
  bool staysUncut(const Source& source) const;
  std::optional<std::vector<Segment>> segmentsOf(const Source& source);
  std::optional<std::filesystem::path> ownPoster(const Video& video, const Shape& shape);
  std::optional<FilmFacts> factsOf(const std::filesystem::path& file);

  const int mSegmentSeconds;
  const FileCache mCuts;
  const FileCache mPosters;
  const FileCache mSamples;

  std::mutex mFactsLock;
  std::map<std::string, std::optional<FilmFacts>> mFacts;  // by the file's version

  OwnCollection mCollection;
};

// "flvhd", "mp4hd", "mp4hd2" or "mp4hd3".
std::string streamType(const std::string& container, int height);

}  // namespace service
