// The bytes of the segments, for both services; playlists for casting; subtitles.

#include "common/osal/file_name.h"
#include "common/osal/number_text.h"
#include "service/films/sample_clips.h"
#include "service/interface.h"

namespace service {
namespace {

// Holds a share of the film, so it stays valid even if the library drops it meanwhile. The number
// is always an index into the film's segments.
struct FoundSegment {
  std::shared_ptr<const Film> film;
  size_t number;
};

// Splits at the last slash, so the film's name may itself have slashes: "a/b/3" is segment 3 of
// "a/b".
std::optional<FoundSegment> findSegment(FilmLibrary& films, const std::string& key) {
  const size_t slash = key.rfind('/');
  if (slash == key.npos) return std::nullopt;
  const auto number = ParseInteger(key.substr(slash + 1));
  const auto film = number ? films.find(key.substr(0, slash)) : nullptr;
  // A film is only looked up when there is a number, so number can be read once film is set.
  if (!film || *number < 0 || *number >= std::ssize(film->segments)) return std::nullopt;
  return FoundSegment{film, static_cast<size_t>(*number)};
}

}  // namespace

// The counterpart of findSegment, with numbers from 0.
std::string segmentKey(const Film& film, size_t number) {
  return film.name + "/" + std::to_string(number);
}

// Clients read the container from the ending, and append to the query.
std::string mediaAddress(const Question& question, const std::string& key) {
  const auto found = findSegment(question.films, key);
  if (!found) return "";
  return question.baseAddress + "/media/" + percentEncoded(key) + "." + found->film->container +
         "?film=" + found->film->id;
}

// A segment, or "NAME/film" for the user's own file.
Answer media(const Question& question) {
  const std::string key = question.rest.substr(0, question.rest.rfind('.'));
  if (key.ends_with(kWholeFilm)) {
    const auto film = question.films.find(key.substr(0, key.size() - kWholeFilm.size()));
    // A film without files of its own can't be sent as a whole.
    return film && !film->files.empty() ? Answer{.files = film->files} : notFound();
  }
  const auto found = findSegment(question.films, key);
  return found ? fileAnswer(found->film->segments[found->number].file) : notFound();
}

// "NAME/index.m3u8" or "NAME/NUMBER.ts".
Answer playlistFile(const Question& question) {
  const size_t slash = question.rest.find('/');
  if (slash == question.rest.npos) return notFound();
  const std::string file = question.rest.substr(slash + 1);
  // The name is appended to the folder's path below, so it has to be a name alone.
  if (!IsFileName(file)) return notFound();
  const auto folder = question.films.playlist(question.rest.substr(0, slash));
  return folder ? fileAnswer(*folder / file) : notFound();
}

// "ID.srt", or "ID-NUMBER.srt" of the user's.
Answer subtitleFile(const Question& question) {
  const std::string key = question.rest.substr(0, question.rest.rfind('.'));
  // Without a dash this is the key's length, so the whole key is the id.
  const size_t dash = std::min(key.find('-'), key.size());
  const auto entry = question.catalogue().find(key.substr(0, dash));
  // A sample has one subtitle, whatever number follows.
  if (entry && entry->title.hasSubtitle) {
    return {.headers = {"Content-Type: text/plain; charset=utf-8"}, .body = sampleSubtitle()};
  }
  // "ab-2" has its dash at 2 and gives "2". Without a dash, min keeps the start at the key's end;
  // one further, substr would throw.
  const auto number = ParseInteger(key.substr(std::min(dash + 1, key.size())));
  if (!entry || !number || *number < 0 || *number >= std::ssize(entry->video.subtitles)) {
    return notFound();
  }
  return fileAnswer(entry->video.subtitles[static_cast<size_t>(*number)].file);
}

}  // namespace service
