/*
 * Cuts films on demand and remembers the results. find() turns a name into a file, and the file's
 * path and time of change into the key of a shared future, so an edited file is cut anew while an
 * unchanged one is answered from mCuts. The lock covers the map and the counter but not the
 * cutting, so a long cut doesn't hold up requests for other films.
 */
#include "service/film_library.h"

#include <cerrno>
#include <cstdlib>
#include <system_error>

#include "common/osal/file_name.h"

namespace service {
namespace {

namespace fs = std::filesystem;

fs::path makeScratchFolder() {
  std::string path = fs::temp_directory_path() / "mirvo_service.XXXXXX";
  if (!mkdtemp(path.data())) throw std::system_error(errno, std::generic_category(), path);
  return path;
}

std::optional<fs::path> fileOf(const fs::path& folder, const std::string& name) {
  if (!IsFileName(name)) return std::nullopt;
  for (const char* extension : {".mp4", ".flv"}) {
    const fs::path file = folder / (name + extension);
    if (std::error_code error; fs::is_regular_file(file, error)) return file;
  }
  return std::nullopt;
}

}  // namespace

FilmLibrary::FilmLibrary(fs::path folder, int segmentSeconds)
    : mFolder(std::move(folder)), mSegmentSeconds(segmentSeconds), mScratch(makeScratchFolder()) {}

FilmLibrary::~FilmLibrary() {
  std::error_code ignored;
  // Segments of films handed out earlier go too, as their paths lead here.
  fs::remove_all(mScratch, ignored);
}

std::shared_ptr<const Film> FilmLibrary::find(const std::string& name) {
  const auto file = fileOf(mFolder, name);
  if (!file) return nullptr;
  std::error_code ignored;  // a file that has just gone fails when it is cut
  const Version version(*file, fs::last_write_time(*file, ignored));

  std::unique_lock lock(mLock);
  Cut& known = mCuts[version];
  if (!known.valid()) {
    // Deferred, so nothing is cut here under the lock: the first get() does it in its caller's
    // thread, and others block in theirs until it is done.
    known = std::async(std::launch::deferred, &FilmLibrary::cut, this, *file, mCutCount++);
  }
  // A copy, as another thread may erase the map's entry once the lock is gone.
  const Cut pending = known;
  lock.unlock();

  const std::shared_ptr<const Film> film = pending.get();
  if (!film) {
    // The disk may have been full: the next request tries again.
    lock.lock();
    mCuts.erase(version);
  }
  return film;
}

std::shared_ptr<const Film> FilmLibrary::cut(const fs::path& file, int number) const {
  // The number was taken under the lock, so no two cuts share a folder.
  const fs::path folder = mScratch / std::to_string(number);
  try {
    fs::create_directory(folder);
    if (auto film = cutFilm(file, folder, mSegmentSeconds)) {
      return std::make_shared<const Film>(std::move(*film));
    }
  } catch (const fs::filesystem_error&) {
    // As good as no film.
  }
  std::error_code ignored;
  fs::remove_all(folder, ignored);
  return nullptr;
}

}  // namespace service
