#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "service/films/ffmpeg.h"

namespace service {

// A film's file in the user's folder.
struct OwnFile {
  std::string path;  // within the folder
  int64_t size = 0;
  int64_t time = 0;        // of its last change, in nanoseconds since 1970
  std::string print = {};  // of its content: copies have the same
  std::string id = {};     // stays when the file moves or grows; empty until it is read
  bool isProbed = false;
  int discPlace = 0;     // from 1, in the film of a Blu-ray that has several files
  FilmFacts facts = {};  // without a width it is no film that can be served

  bool isFilm() const { return !isProbed || facts.width > 0; }
  bool operator==(const OwnFile&) const = default;
};

// Sorted by path.
struct OwnFiles {
  std::vector<OwnFile> films;
  std::vector<std::string> subtitles;  // within the folder

  bool operator==(const OwnFiles&) const = default;
};

// Runs `work` for the numbers below `count` on several threads: a drive on the network answers
// many questions in the time of one.
void inParallel(size_t count, const std::function<void(size_t)>& work);

// The files that are named like films or subtitles, at any depth within reason. Those that haven't
// changed since `known` keep what is known of them. Looks at folders and dates only. `onAnswer` is
// called, by several threads, whenever the drive has answered.
OwnFiles listOwnFiles(const std::filesystem::path& folder, const OwnFiles& known,
                      const std::function<void()>& onAnswer);

// Gives new files their ids. One that has only moved or grown since `known` keeps its id. Leaves
// out those that can't be read; the rest waits for the next call when `isEnough` says so. True when
// all have their ids.
bool identify(const std::filesystem::path& folder, const std::vector<OwnFile>& known,
              OwnFiles& files, const std::function<bool()>& isEnough);

// Those of `known` whose ids no file has.
std::vector<OwnFile> vanishedFrom(const OwnFiles& files, const std::vector<OwnFile>& known);

// Reads a film's head. A drive that has just gone is no reason to take it for something else.
void probe(const std::filesystem::path& folder, OwnFile& file);

// Those without an id are not kept.
OwnFiles loadOwnFiles(const std::filesystem::path& file);
void saveOwnFiles(const OwnFiles& files, const std::filesystem::path& file);

}  // namespace service
