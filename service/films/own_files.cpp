/*
 * Lists the films and subtitles below a folder, recognizes films that were renamed or have grown,
 * and keeps the list in a file for the next start. listOwnFiles() takes over what is known of
 * unchanged files. identify() gives the others a print and an id, and is called again until it
 * returns true; probe() needs that print, and adds the facts. Questions to the drive mostly go
 * through inParallel(), so the callbacks must bear several threads at once.
 */
#include "service/films/own_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <sstream>
#include <thread>

#include "common/films/film_endings.h"
#include "common/osal/ascii_text.h"
#include "common/osal/whole_file.h"
#include "service/films/blu_ray.h"
#include "service/texts.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr const char* kFilmLine = "film";
constexpr const char* kSubtitleLine = "subtitle";
constexpr const char* kDiscLine = "disc";  // tells the place of the film before it
// What other systems and network drives keep for themselves, such as deleted films.
constexpr std::string_view kSystemFolders[] = {
    "$RECYCLE.BIN", "RECYCLER",  "System Volume Information", "#recycle", "@Recycle", "@eaDir",
    "#snapshot",    "lost+found"};
// The folder itself is the first level, so films are found at most eleven folders below it.
constexpr int kDeepestFolder = 12;
constexpr size_t kThreads = 8;
constexpr size_t kMostThreads = 32;  // while the drive keeps them waiting
constexpr auto kSlowAnswer = 3ms;
constexpr size_t kBlock = 4096;
constexpr int64_t kNoFile = -1;  // in place of a size

struct Listing {
  std::pair<uint64_t, uint64_t> folder;  // its device and number, as links may lead in circles
  std::vector<std::string> folders;
  std::vector<std::string> films;
  std::vector<std::string> subtitles;
};

// Of what is not hidden.
Listing list(const fs::path& root, const std::string& path) {
  Listing listing;
  struct stat facts = {};
  if (stat((root / path).c_str(), &facts) != 0) return listing;
  listing.folder = {facts.st_dev, facts.st_ino};
  std::error_code error, ignored;
  for (fs::directory_iterator each(root / path, error); !error && each != end(each);
       each.increment(error)) {
    const fs::path name = each->path().filename();
    if (name.native().starts_with('.') || std::ranges::count(kSystemFolders, name.native()))
      continue;
    if (each->is_directory(ignored)) {
      listing.folders.push_back(path / name);
    } else if (isListedFilm(name)) {
      // Whether it is a regular file shows in listOwnFiles(), which asks for the facts of each
      // film anyway.
      listing.films.push_back(path / name);
    } else if (isSubtitle(name) && each->is_regular_file(ignored)) {
      listing.subtitles.push_back(path / name);
    }
  }
  return listing;
}

const OwnFile* findFile(const OwnFiles& files, const std::string& path) {
  const auto found = std::ranges::lower_bound(files.films, path, {}, &OwnFile::path);
  return found != files.films.end() && found->path == path ? &*found : nullptr;
}

// Differs from an empty print, which means not read yet, and from a real one, which is a piece of
// a hash.
constexpr const char* kUnreadable = "-";

// Of its size and a block from its middle, where no two films are alike. Each further block would
// cost a slow drive one more answer for each film.
std::string printOf(const fs::path& file, int64_t size) {
  const int descriptor = open(file.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return kUnreadable;
  std::array<char, kBlock> block;
  // For 10,000 bytes the block begins at (10,000 - 4,096) / 2 = 2,952, and for 4,096 or fewer at
  // 0.
  const int64_t middle = std::max<int64_t>(size - static_cast<int64_t>(kBlock), 0) / 2;
  const ssize_t count = pread(descriptor, block.data(), kBlock, middle);
  close(descriptor);
  if (count < 0) return kUnreadable;
  return md5Text(std::to_string(size) + " " + std::string(block.data(), count)).substr(0, 16);
}

// A download or a recording that was still being written when it was `before`.
bool continues(const OwnFile& before, const OwnFile& file, const fs::path& path) {
  // With the old size the old middle is read: a file grown from 10,000 to 50,000 bytes is read at
  // 2,952 again, and gives the old print if only its end is new. An equal size is enough without
  // reading, so a film edited in place keeps its id.
  return file.size == before.size ||
         (file.size > before.size && printOf(path, before.size) == before.print);
}

}  // namespace

void inParallel(size_t count, const std::function<void(size_t)>& work) {
  // Hands out each index once. The helpers are declared later and so are joined before this goes
  // away; when the function returns, all work is done.
  std::atomic<size_t> next = 0;
  const auto run = [&] {
    for (size_t i; (i = next++) < count;) work(i);
  };
  std::vector<std::jthread> helpers;
  const auto addHelpers = [&] {
    // The caller works too, so 3 items start 2 helpers, and 100 start 7.
    for (size_t i = 1; i < std::min(count, kThreads); ++i) helpers.emplace_back(run);
  };
  addHelpers();
  for (size_t i; (i = next++) < count;) {
    const auto start = Clock::now();
    work(i);
    if (Clock::now() - start > kSlowAnswer && helpers.size() < kMostThreads) addHelpers();
  }
}

OwnFiles listOwnFiles(const fs::path& folder, const OwnFiles& known,
                      const std::function<void()>& onAnswer) {
  OwnFiles files;
  std::set<std::pair<uint64_t, uint64_t>> seen;
  std::vector<std::string> level = {""};
  for (int depth = 0; depth < kDeepestFolder && !level.empty(); ++depth) {
    std::vector<Listing> listings(level.size());
    // Each call writes only to its own element, so no lock is needed; merging waits until all are
    // done.
    inParallel(level.size(), [&](size_t i) {
      listings[i] = list(folder, level[i]);
      onAnswer();
    });
    level.clear();
    for (Listing& listing : listings) {
      if (!seen.insert(listing.folder).second) continue;
      for (std::string& path : listing.films) files.films.push_back({std::move(path)});
      std::ranges::move(listing.subtitles, std::back_inserter(files.subtitles));
      std::ranges::move(listing.folders, std::back_inserter(level));
    }
  }
  std::ranges::sort(files.films, {}, &OwnFile::path);
  std::ranges::sort(files.subtitles);

  inParallel(files.films.size(), [&](size_t i) {
    OwnFile& file = files.films[i];
    struct stat facts = {};
    const bool isThere = stat((folder / file.path).c_str(), &facts) == 0;
    onAnswer();
    // Only marked here and erased after the loop, as other threads are still using their indices.
    file.size = isThere && S_ISREG(facts.st_mode) ? facts.st_size : kNoFile;
    if (file.size == kNoFile) return;
    file.time = facts.st_mtim.tv_sec * int64_t{1'000'000'000} + facts.st_mtim.tv_nsec;
    const OwnFile* before = findFile(known, file.path);
    // An unchanged file takes over its print, id and facts, and need not be read again. Any other
    // has just path, size and time until identify() and probe() add the rest.
    if (before && before->size == file.size && before->time == file.time) file = *before;
  });
  std::erase_if(files.films, [](const OwnFile& file) { return file.size == kNoFile; });
  return files;
}

std::vector<OwnFile> vanishedFrom(const OwnFiles& files, const std::vector<OwnFile>& known) {
  std::set<std::string> taken;
  for (const OwnFile& file : files.films) taken.insert(file.id);
  std::vector<OwnFile> vanished = known;
  std::erase_if(vanished, [&](const OwnFile& file) { return taken.contains(file.id); });
  return vanished;
}

bool identify(const fs::path& folder, const std::vector<OwnFile>& known, OwnFiles& files,
              const std::function<bool()>& isEnough) {
  std::map<std::string_view, const OwnFile*> knownByPath;
  for (const OwnFile& file : known) knownByPath.emplace(file.path, &file);
  inParallel(files.films.size(), [&](size_t i) {
    OwnFile& file = files.films[i];
    // Prints from an earlier call stay, so each further call goes on with the files that are left.
    if (!file.print.empty() || isEnough()) return;
    const fs::path path = folder / file.path;
    file.print = printOf(path, file.size);
    const auto before = knownByPath.find(file.path);
    if (before != knownByPath.end() && continues(*before->second, file, path))
      file.id = before->second->id;
  });
  std::erase_if(files.films, [](const OwnFile& file) { return file.print == kUnreadable; });

  std::set<std::string> taken;
  for (const OwnFile& file : files.films) taken.insert(file.id);
  // A renamed film has a new path but its old print, by which it finds its id here. Each entry is
  // given out once, so of two new copies only one inherits it.
  std::multimap<std::string, std::string> vanished;  // ids by print
  for (const OwnFile& file : vanishedFrom(files, known)) vanished.emplace(file.print, file.id);
  for (OwnFile& file : files.films) {
    if (!file.id.empty() || file.print.empty()) continue;
    if (const auto moved = vanished.find(file.print); moved != vanished.end()) {
      file.id = moved->second;
      vanished.erase(moved);
    } else {
      file.id = "V" + file.print;
    }
    // Another copy.
    if (!taken.insert(file.id).second) {
      file.id = "V" + md5Text(file.print + file.path).substr(0, 16);
      taken.insert(file.id);
    }
  }
  // False when isEnough() ended the reading early and some files have no id yet. An empty list
  // gives true.
  return std::ranges::none_of(files.films, &std::string::empty, &OwnFile::id);
}

void probe(const fs::path& folder, OwnFile& file) {
  const fs::path path = folder / file.path;
  file.facts = probeFilm(path).value_or(FilmFacts());
  // Without a width the matter is settled only if the file can be read and still has its print:
  // then it is no film. After a failed read it stays unprobed, so that it can be tried again.
  file.isProbed = file.facts.width > 0 || printOf(path, file.size) == file.print;
  if (!file.isFilm()) complain("left out, as it is no film that can be served: " + path.native());
}

void findFilmsOfDiscs(const fs::path& folder, OwnFiles& files) {
  std::map<fs::path, std::vector<std::string>> films;
  for (OwnFile& file : files.films) {
    // For disc/BDMV/STREAM/00801.m2ts, `disc` is the BDMV folder. As the whole path is used, this
    // also works when the user's folder is BDMV itself.
    const fs::path path = folder / file.path, disc = path.parent_path().parent_path();
    if (!EqualsIgnoringCase(disc.filename().native(), "bdmv")) continue;
    const auto [film, isNew] = films.try_emplace(disc);
    if (isNew) film->second = filmOfBluRay(disc);
    const auto place = std::ranges::find(film->second, path.stem().native());
    // Counted from 1, as 0 means that the disc's film doesn't use this file: if it consists of
    // 00800 and 00801, the latter gets 2.
    file.discPlace =
        place == film->second.end() ? 0 : static_cast<int>(place - film->second.begin()) + 1;
  }
}

// Each file is a line of its facts and its path, which ends in a zero as it may hold anything else.
OwnFiles loadOwnFiles(const fs::path& file) {
  std::istringstream text(ReadWholeFile(file).value_or(""));
  OwnFiles files;
  for (std::string kind; text >> kind;) {
    OwnFile film;
    if (kind == kFilmLine) {
      text >> film.size >> film.time >> film.print >> film.id >> film.isProbed >>
          film.facts.width >> film.facts.height >> film.facts.milliseconds >> film.facts.canBeCut;
    } else if (kind == kDiscLine && !files.films.empty()) {
      text >> files.films.back().discPlace;
    }
    // Drops just the one blank before the path, so that a path may itself begin with blanks.
    text.ignore();
    // A number that could not be read makes this fail too. Then the whole list is given up, and
    // the files count as new.
    if (!std::getline(text, film.path, '\0')) return {};
    if (kind == kFilmLine) files.films.push_back(film);
    if (kind == kSubtitleLine) files.subtitles.push_back(film.path);
  }
  return files;
}

void saveOwnFiles(const OwnFiles& files, const fs::path& file) {
  std::ostringstream text;
  for (const OwnFile& film : files.films) {
    // The list is also saved while files are still being read. A film without an id would leave a
    // field empty, and loading would take the next one for it.
    if (film.id.empty()) continue;
    text << kFilmLine << ' ' << film.size << ' ' << film.time << ' ' << film.print << ' ' << film.id
         << ' ' << film.isProbed << ' ' << film.facts.width << ' ' << film.facts.height << ' '
         << film.facts.milliseconds << ' ' << film.facts.canBeCut << ' ' << film.path << '\0';
    // The last blank is needed: loadOwnFiles() drops one character and then reads up to a zero, so
    // without it the next record would be swallowed.
    if (film.discPlace > 0) text << kDiscLine << ' ' << film.discPlace << ' ' << '\0';
  }
  for (const std::string& path : files.subtitles) text << kSubtitleLine << ' ' << path << '\0';
  if (!WriteShortLivedFile(file, text.str())) complain("can't write " + file.native());
}

}  // namespace service
