/*
 * Turns the name of a film into files that can be served. find() resolves the name to a Source,
 * one of the user's files or a sample clip, gets its segments, either cut into a cache folder or
 * as the files lie, and packs all into a Film. Posters and playlists come out of such cache
 * folders too. The names of the entries carry a version, a time or an edition, so that an edited
 * file leads to a new entry and not to a stale one.
 */
#include "service/films/film_library.h"

#include <sys/stat.h>

#include <span>

#include "service/films/sample_clips.h"
#include "service/texts.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using std::to_string;

// Cutting a larger film would keep the viewer waiting.
constexpr uint64_t kLargestCutFilm = 64 << 20;
constexpr uint64_t kPosterLimitBytes = 256 << 20;
// Shifted as an int before it is widened: 1 << 30 still fits, 2 << 30 would overflow.
constexpr uint64_t kSampleLimitBytes = 1 << 30;
constexpr int kSampleSegmentSeconds = 10;
constexpr std::string_view kUncut = "/uncut";  // behind a film's name; no file's has a slash
constexpr int kPosterAtPercent = 20;           // behind the opening credits

// Hashes path, size and time of change but not the content, so it stays cheap for a huge film. A
// file that is moved or merely touched counts as another version.
std::string versionOf(const fs::path& file) {
  struct stat facts = {};
  stat(file.c_str(), &facts);  // a file that has just gone fails when it is read
  return md5Text(file.native() + " " + to_string(facts.st_size) + " " +
                 to_string(facts.st_mtim.tv_sec) + " " + to_string(facts.st_mtim.tv_nsec));
}

// Quality 2 of a video "abc" is "abc-2", quality 0 plain "abc". sourceOf() relies on the hyphen to
// get back to the video.
std::string filmName(const std::string& videoId, size_t quality) {
  return quality == 0 ? videoId : videoId + "-" + to_string(quality);
}

std::optional<fs::path> fileIn(const std::optional<fs::path>& folder, const char* name) {
  return folder ? std::optional(*folder / name) : std::nullopt;
}

}  // namespace

// The bounds belong to the lower type: 540 gives "mp4hd", 720 "mp4hd2" and 1080 "mp4hd3".
std::string streamType(const std::string& container, int height) {
  if (container == "flv") return "flvhd";
  return height > 720 ? "mp4hd3" : height > 540 ? "mp4hd2" : "mp4hd";
}

FilmLibrary::FilmLibrary(const LibraryOptions& options)
    : mSegmentSeconds(options.segmentSeconds),
      mCuts(options.cache / "cuts", options.cacheLimitBytes),
      mPosters(options.cache / "posters", kPosterLimitBytes),
      mSamples(options.samples, kSampleLimitBytes),
      mCollection(options.films, options.cache / "films") {}

// A failed probe is remembered as well, and is not repeated until the file changes and so has
// another version.
std::optional<FilmFacts> FilmLibrary::factsOf(const fs::path& file) {
  const std::string version = versionOf(file);
  std::unique_lock lock(mFactsLock);
  if (const auto known = mFacts.find(version); known != mFacts.end()) return known->second;
  // Probing may take long, and others must get at the known facts meanwhile. Two threads may thus
  // probe the same file; emplace() then keeps the first result.
  lock.unlock();

  const auto facts = probeFilm(file);
  lock.lock();
  mFacts.emplace(version, facts);
  return facts;
}

int64_t FilmLibrary::milliseconds(const Entry& entry) {
  if (!entry.title.isOwn()) return kSampleSeconds * 1000;
  if (entry.video.milliseconds > 0) return entry.video.milliseconds;
  return factsOf(entry.video.file).value_or(FilmFacts()).milliseconds;
}

std::vector<std::string> FilmLibrary::streamTypes(const Entry& entry) {
  if (entry.title.isOwn()) {
    const int height = entry.video.height > 0
                           ? entry.video.height
                           : factsOf(entry.video.file).value_or(FilmFacts()).height;
    return {streamType(containerOf(entry.video.file), height)};
  }
  std::vector<std::string> types;
  for (const SampleQuality& quality : kSampleQualities) {
    types.push_back(streamType(containerOf(quality.file), quality.height));
  }
  return types;
}

std::vector<std::string> FilmLibrary::filmNames(const Entry& entry) const {
  std::vector<std::string> names(entry.title.isOwn() ? 1 : std::size(kSampleQualities));
  for (size_t quality = 0; quality < names.size(); ++quality) {
    names[quality] = filmName(entry.video.id, quality);
  }
  return names;
}

auto FilmLibrary::sampleSource(const Entry& entry, size_t quality) const -> std::optional<Source> {
  const int mood = entry.title.mood;
  std::string clip = kSampleEdition + ("-clip" + to_string(mood));
  // Named by the mood alone, so samples of one mood share their clips. The dubbed ones are made
  // from this folder and kept as an entry of their own: "-clip3" comes first, then
  // "-clip3-dubbed".
  auto folder = mSamples.get(clip, std::bind_front(makeSampleClips, mood));
  if (folder && entry.isDubbed()) {
    clip += "-dubbed";
    folder = mSamples.get(clip, std::bind_front(dubSampleClips, *folder));
  }
  if (!folder) {
    complain("ffmpeg could not make the sample film");
    return std::nullopt;
  }
  const SampleQuality& made = kSampleQualities[quality];
  const fs::path file = *folder / made.file;
  return Source{file, versionOf(file), {made.width, made.height, kSampleSeconds * 1000}, true};
}

auto FilmLibrary::sourceOf(const std::string& name) -> std::optional<Source> {
  // Held to the end, as the collection may show a newer catalogue while the entries of this one
  // are in use.
  const auto titles = catalogue();
  const bool isWantedUncut = name.ends_with(kUncut);
  const std::string video = name.substr(0, name.size() - (isWantedUncut ? kUncut.size() : 0));
  if (const auto entry = titles->find(video); entry && entry->title.isOwn()) {
    const fs::path& file = entry->video.file;
    const auto facts = factsOf(file);
    if (!facts) return std::nullopt;
    return Source{file, versionOf(file), *facts, false, entry->video.furtherFiles, isWantedUncut};
  }
  // "abc-1" is looked up as "abc" and then compared with each name that filmName() can give, so
  // "abc-01" finds nothing. The uncut ending is still on the name here, so no sample can be had
  // uncut.
  const auto sample = titles->find(name.substr(0, name.find('-')));
  if (!sample || sample->title.isOwn()) return std::nullopt;
  for (size_t quality = 0; quality < std::size(kSampleQualities); ++quality) {
    if (name == filmName(sample->video.id, quality)) return sampleSource(*sample, quality);
  }
  return std::nullopt;
}

std::vector<fs::path> FilmLibrary::Source::files() const {
  std::vector<fs::path> all = furtherFiles;
  all.insert(all.begin(), file);
  return all;
}

// Players go by the bytes and not by the ending, and a download of one segment merges nothing.
bool FilmLibrary::staysUncut(const Source& source) const {
  // Any one of these is enough. The size counts only when no segment length is set, and a film of
  // exactly 64 MiB is still cut.
  return source.isWantedUncut || !source.facts.canBeCut || !source.furtherFiles.empty() ||
         (mSegmentSeconds == 0 && fs::file_size(source.file) > kLargestCutFilm);
}

std::optional<std::vector<Segment>> FilmLibrary::segmentsOf(const Source& source) {
  if (staysUncut(source)) {
    std::vector<Segment> segments;
    for (const fs::path& file : source.files()) {
      const int64_t length = factsOf(file).value_or(FilmFacts()).milliseconds;
      segments.push_back({file, static_cast<int64_t>(fs::file_size(file)), length});
    }
    return segments;
  }
  // Without a set length samples are still cut, every 10 seconds, while for the user's films the 0
  // goes on to cutFilm().
  const int seconds =
      source.isSample && mSegmentSeconds == 0 ? kSampleSegmentSeconds : mSegmentSeconds;
  const auto cut = [&](const fs::path& to) {
    return cutFilm(source.file, to, seconds).has_value();
  };
  const auto folder =
      (source.isSample ? mSamples : mCuts).get(source.version + "-" + to_string(seconds), cut);
  return folder ? std::optional(segmentsIn(*folder)) : std::nullopt;
}

std::shared_ptr<const Film> FilmLibrary::find(const std::string& name) {
  const auto source = sourceOf(name);
  if (!source) return nullptr;
  auto segments = segmentsOf(*source);
  if (!segments || segments->empty()) {
    complain("could not cut " + source->file.native());
    // Tried again under the uncut name. That can't lead here a second time: staysUncut() is then
    // true, and segmentsOf() lists at least the file itself.
    return source->isSample ? nullptr : find(name + std::string(kUncut));
  }
  // With the name in it, as videos that share a clip must not share the files of a download.
  const std::string id = md5Text(name + source->version + to_string(mSegmentSeconds)).substr(0, 16);
  const FilmFacts& facts = source->facts;
  int64_t length = facts.milliseconds;
  // The segments of a cut film are parts of the length already taken from the facts. Only further
  // files add to it: files of 60 and 40 minutes make 100. subspan(1) needs at least one segment,
  // which the check above ensures.
  for (const Segment& further : std::span(*segments).subspan(1)) {
    if (!source->furtherFiles.empty()) length += further.milliseconds;
  }
  return std::make_shared<const Film>(
      Film{name, id, containerOf(source->file), facts.width, facts.height, length,
           std::move(*segments), source->isSample ? std::vector<fs::path>() : source->files()});
}

std::optional<fs::path> FilmLibrary::playlist(const std::string& name) {
  const auto source = sourceOf(name);
  if (!source || !source->isSample) return std::nullopt;
  return mSamples.get(source->version + "-playlist", std::bind_front(cutPlaylist, source->file));
}

std::optional<fs::path> FilmLibrary::ownPoster(const Video& video, const Shape& shape) {
  // A page asks for many, and a client's few connections must not all wait for the drive.
  const auto hangs = [this] { return mCollection.hangs(); };
  const auto make = [&](const fs::path& to) {
    std::error_code error;
    // False leaves no poster behind, so a later request tries again when the drive answers.
    if (hangs() || !fs::is_regular_file(video.file, error)) return false;
    const int64_t length = video.milliseconds > 0
                               ? video.milliseconds
                               : factsOf(video.file).value_or(FilmFacts()).milliseconds;
    if (length == 0) return false;  // it was listed on trust
    // Of 5,400,000 ms, 20 percent give the frame at 1,080,000. If that fails the very first frame
    // is tried, but not on a drive that hangs by now.
    return makeFramePoster(video.file, length * kPosterAtPercent / 100, shape, to, hangs) ||
           (!hangs() && makeFramePoster(video.file, 0, shape, to, hangs));
  };
  // With the file's time in the name, a changed film gets a new poster.
  const std::string name = video.id + "-" + shape.name + "-" + to_string(video.time);
  return fileIn(mPosters.get(name, make), kPosterFile);
}

std::optional<fs::path> FilmLibrary::poster(const Entry& entry, bool ofTitle, const Shape& shape) {
  if (entry.title.isOwn()) return ownPoster(entry.video, shape);
  // The id keeps the posters of a title and of its videos apart, while both are made with the
  // title's mood.
  const std::string& id = ofTitle ? entry.title.id : entry.video.id;
  const std::string& name = ofTitle ? entry.title.name : entry.video.name;
  const auto make = std::bind_front(makeSamplePoster, entry.title.mood, numberOf(id), name, shape);
  return fileIn(mSamples.get(kSampleEdition + ("-" + id + "-" + shape.name), make), kPosterFile);
}

std::optional<fs::path> FilmLibrary::mark() const {
  return fileIn(mSamples.get(kSampleEdition + std::string("-badge"), makeMark), kMarkFile);
}

}  // namespace service
