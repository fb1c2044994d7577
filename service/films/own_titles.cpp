/*
 * Sorts identified files into films and shows by the names of their files and folders. treeOf
 * rebuilds the folders as a tree, and Shelves::add walks it from the top: it first takes the film
 * of a disc, then lets sortOut and isOneShow help decide whether the rest is one show, one film or
 * a shelf, and calls itself for folders that stand for themselves. Titles gather in the Shelves
 * object until take renames films that share a name, sorts and gives shows their ids, so it comes
 * last. The tree and parts point into the caller's OwnFiles, which must stay unchanged meanwhile.
 */
#include "service/films/own_titles.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <span>
#include <tuple>

#include "common/films/names.h"
#include "common/films/subtitle_files.h"
#include "common/osal/ascii_text.h"
#include "service/texts.h"

namespace service {
namespace {

namespace fs = std::filesystem;

struct Folder {
  std::string name;  // empty for the user's whole folder
  std::vector<const OwnFile*> files;
  // The name is part of the key because "02" and "2" have the same natural key and would else
  // share a folder.
  std::map<std::pair<std::string, std::string>, Folder> folders;  // by natural key and name
};

// Files sorted by path mostly have the parent of the one before, so the walk from the root is made
// just when the parent changes. An unsorted list would give the same folders, as [] finds those
// that exist. Folders are made for files that stay, so each but the root has a file somewhere
// below it.
Folder treeOf(const OwnFiles& files) {
  Folder root;
  fs::path parent;
  Folder* folder = &root;
  for (const OwnFile& file : files.films) {
    if (file.id.empty() || !file.isFilm()) continue;
    if (fs::path its = fs::path(file.path).parent_path(); its != parent) {
      parent = std::move(its);
      folder = &root;
      for (const fs::path& name : parent) {
        folder = &folder->folders[{naturalKey(name), name}];
        folder->name = name;
      }
    }
    folder->files.push_back(&file);
  }
  return root;
}

std::string stemOf(const OwnFile& file) { return fs::path(file.path).stem(); }

void sortNaturally(std::vector<const OwnFile*>& files) {
  std::vector<std::pair<std::string, const OwnFile*>> keyed;
  for (const OwnFile* file : files) keyed.emplace_back(naturalKey(stemOf(*file)), file);
  std::ranges::stable_sort(keyed, {}, &std::pair<std::string, const OwnFile*>::first);
  for (size_t i = 0; i < files.size(); ++i) files[i] = keyed[i].second;
}

std::vector<const OwnFile*> allBelow(const Folder& folder) {
  std::vector<const OwnFile*> files = folder.files;
  sortNaturally(files);
  for (const auto& [key, inner] : folder.folders) {
    const auto more = allBelow(inner);
    files.insert(files.end(), more.begin(), more.end());
  }
  return files;
}

// A camera's card has the folders of a disc too, but many films.
bool isDisc(const Folder& folder) {
  const std::string name = LowerCase(folder.name);
  // One ".mts" file anywhere below is enough to make "BDMV" an ordinary folder:
  // "AVCHD/BDMV/STREAM/00000.MTS" is one of a camera's films, to be listed by itself.
  return name == "video_ts" ||
         (name == "bdmv" && std::ranges::none_of(allBelow(folder), [](const OwnFile* file) {
            return EqualsIgnoringCase(fs::path(file->path).extension().native(), ".mts");
          }));
}

bool holdsOnlyDiscs(const Folder& folder) {
  return folder.files.empty() && std::ranges::all_of(folder.folders, [](const auto& inner) {
           return isDisc(inner.second) || holdsOnlyDiscs(inner.second);
         });
}

// As "Show S01-S03" does.
bool holdsOtherSeasons(const Folder& folder, const EpisodeName& season) {
  return std::ranges::any_of(folder.folders, [&](const auto& inner) {
    // Specials don't count as another season, so "Season 1" with a "Specials" folder inside stays
    // a season.
    const auto other = seasonName(inner.second.name);
    return other && other->season != 0 && other->season != season.season;
  });
}

// The main film of a folder that was copied from a disc: what a Blu-ray tells, or else the largest,
// as the longest film of a disc is. A DVD's lies in files such as "VTS_01_1.VOB", behind its menu's
// "VTS_01_0.VOB". Empty for other folders.
std::vector<const OwnFile*> filmOfDisc(const Folder& folder) {
  std::map<std::string, std::pair<int64_t, std::vector<const OwnFile*>>> films;
  std::map<int, const OwnFile*> told;  // by their places
  for (const auto& [key, inner] : folder.folders) {
    if (!isDisc(inner)) continue;
    for (const OwnFile* file : allBelow(inner)) {
      if (file->discPlace > 0) told.emplace(file->discPlace, file);
      const std::string stem = LowerCase(stemOf(*file));
      const bool isOfDvd = stem.starts_with("vts_");
      if (isOfDvd && stem.ends_with("_0")) continue;
      // "VTS_02_1" and "VTS_02_2" both go under "vts_02", so their sizes are added up before films
      // are compared. Files that are not a DVD's go under their whole stem.
      auto& [size, files] = films[isOfDvd ? stem.substr(0, stem.rfind('_')) : stem];
      size += file->size;
      files.push_back(file);
    }
  }
  // Once a file has a place, those without one are left out and sizes no longer matter.
  if (!told.empty()) {
    const auto files = std::views::values(told);
    return {files.begin(), files.end()};
  }
  if (films.empty()) return {};
  return std::ranges::max_element(films, {}, [](const auto& film) { return film.second.first; })
      ->second.second;
}

// A video on its way into a title.
struct Part {
  const OwnFile* file;
  EpisodeName name = {};
  bool isExtra = false;

  // Seasons in their order, specials behind them, then the extras.
  auto place() const {
    const int season = name.season.value_or(1);
    // False sorts before true: S02E01 gives (false, false, 2, 1) and the special S00E01 (false,
    // true, 0, 1), so the special comes second. An extra begins with true and comes last. Without
    // a number a file stands behind the numbered ones of its season.
    return std::tuple(isExtra, season == 0, season, name.number.value_or(INT32_MAX));
  }
};
using Parts = std::vector<Part>;

void append(Parts& parts, const Parts& more) {
  parts.insert(parts.end(), more.begin(), more.end());
}

Parts extrasOf(const std::vector<const OwnFile*>& files) {
  Parts parts;
  for (const OwnFile* file : files)
    parts.push_back({file, {.title = shownName(stemOf(*file))}, true});
  return parts;
}

std::vector<std::string> stemsOf(const std::vector<const OwnFile*>& files) {
  std::vector<std::string> stems;
  for (const OwnFile* file : files) stems.push_back(stemOf(*file));
  return stems;
}

bool startsAlike(const std::string& a, const std::string& b) {
  const std::string first = folded(a), second = folded(b);
  return first.starts_with(second) || second.starts_with(first);
}

// "Free Sample" is a film, unless it lies beside "Free".
NameKind kindBeside(const std::vector<const OwnFile*>& files, const OwnFile& file) {
  const std::string name = shownName(stemOf(file));
  const NameKind kind = kindOfFile(name);
  if (kind != NameKind::kSample || folded(name).starts_with("sample")) return kind;
  const size_t end = name.find_last_of(" -");
  // A hyphen settles it: "heat-sample" is a sample whether or not "heat" is there. After a blank
  // the words before it are looked for: "Free Sample" needs another file that starts like "Free".
  if (name[end] == '-') return kind;
  const std::string film = name.substr(0, end);
  const bool hasFilm = std::ranges::any_of(files, [&](const OwnFile* other) {
    return other != &file && startsAlike(shownName(stemOf(*other)), film);
  });
  return hasFilm ? kind : NameKind::kFilm;
}

// All that the folder of a season or an episode holds, but for samples.
Parts partsOf(const Folder& folder, const EpisodeName& called) {
  const std::vector<const OwnFile*> files = allBelow(folder);
  std::vector<const OwnFile*> films, extras;
  for (const OwnFile* file : files) {
    const std::string stem = stemOf(*file);
    const std::string inside = fs::path(file->path).parent_path().filename();
    // Just the innermost folder is asked, and for a file directly in the season's folder there is
    // none that could call it an extra or a sample.
    const NameKind around = inside == folder.name ? NameKind::kFilm : kindOfFolder(inside);
    const NameKind kind = kindBeside(files, *file);
    if (kind == NameKind::kSample || around == NameKind::kSample) continue;
    // An extra that names an episode keeps its place among the episodes.
    const bool isExtra = kind == NameKind::kExtra || around == NameKind::kExtra;
    (isExtra && !episodeName(stem) ? extras : films).push_back(file);
  }
  const std::vector<EpisodeName> counted = countedNames(stemsOf(films));
  Parts parts;
  for (size_t i = 0; i < films.size(); ++i) {
    const std::string stem = stemOf(*films[i]);
    Part part{films[i], episodeName(stem).value_or(EpisodeName{.title = shownName(stem)})};
    if (!part.name.number && !counted.empty() && counted[i].number) part.name = counted[i];
    // "Show 第1-10集" may hold ten files.
    const bool tellsItself = called.last && part.name.number;
    // The folder of a single episode overrules the file: what lies in "Show S01E02" is that
    // episode, whatever it is called. In the folder "三国 第1-2集" the file "三国01" keeps its own 1.
    if (called.number && !tellsItself) part.name = called;
    if (!part.name.season) part.name.season = called.season;
    parts.push_back(part);
  }
  append(parts, extrasOf(extras));
  return parts;
}

// A folder's name is mostly the tidier one, but may tell of something else.
std::string filmTitle(const Folder& folder, const std::string& called, const OwnFile& film) {
  const std::string stem = stemOf(film);
  // "To Live/movie.mkv" is called "To Live" as "movie" says nothing, while "Heat" in a folder
  // "Action" keeps the file's title. The user's whole folder and shelves lend no names.
  const bool isOfFolder = !folder.name.empty() && !isShelfName(folder.name) &&
                          (hasYear(folder.name) || isBareFileName(stem) || isCameraName(stem) ||
                           startsAlike(shownName(folder.name), shownName(stem)));
  return isOfFolder ? called : titleName(stem);
}

// How the titles of the folders in one are called: "Disc 2" and "02 Basics" tell nothing without
// the folder around them, "Rocky 2" does, and a camera's folders tell nothing at all.
std::map<const Folder*, std::string> calledIn(const Folder& folder, const std::string& called) {
  const bool tells = !called.empty() && !isShelfName(folder.name);
  std::vector<std::string> names;
  std::map<std::string, int> uses;
  for (const auto& [key, inner] : folder.folders) {
    names.push_back(inner.name);
    ++uses[titleName(inner.name)];
  }
  const std::vector<EpisodeName> counted = countedNames(names);
  // A 1 among the numbers means chapters: "01 Start" in "Python" becomes "Python 01 Start".
  // Without it a leading number is left as part of a title.
  const bool countOn =
      std::ranges::any_of(counted, [](const auto& name) { return name.number == 1; });

  std::map<const Folder*, std::string> result;
  for (const auto& [key, inner] : folder.folders) {
    std::string& name = result[&inner] = titleName(inner.name);
    // Where two folders would get the same tidy title, both go by shownName instead.
    if (uses[name] > 1) name = shownName(inner.name);
    if (!tells) continue;
    if (isCameraFolder(inner.name)) {
      name = called;
    } else if (isPartName(inner.name) ||
               (countOn && folded(name).find_first_of("0123456789") == 0)) {
      name = called + " " + name;
    }
  }
  return result;
}

// Of the folders around a file, those that tell something.
std::string shelvesAround(const OwnFile& file) {
  std::string names;
  for (const fs::path& name : fs::path(file.path).parent_path()) {
    if (!isShelfName(name)) names += " " + shownName(name);
  }
  return names;
}

std::vector<std::string> pathsOf(const std::vector<OwnFile>& films) {
  std::vector<std::string> paths;
  for (const OwnFile& film : films) paths.push_back(film.path);
  return paths;
}

class Shelves {
 public:
  Shelves(const OwnFiles& files, const fs::path& root, const std::string& language)
      : mRoot(root), mLanguage(language), mSubtitles(pathsOf(files.films), files.subtitles) {}

  // `called` is the title of what the folder holds as a whole.
  void add(const Folder& folder, const std::string& called);
  std::vector<Title> take();

 private:
  struct Content {
    // Episodes that name no show go under "", which sorts before the other keys; isOneShow counts
    // on that.
    std::map<std::string, std::pair<std::string, Parts>> shows;  // by folded name; with the name
    std::vector<const OwnFile*> films;
    std::vector<const OwnFile*> extras;
    // Kept apart from the others, since they belong to a film or show only if the folder turns out
    // to be one.
    std::vector<const Folder*> extraFolders;
    std::vector<const Folder*> others;

    Parts& show(const std::string& name) {
      auto& [shown, parts] = shows[folded(name)];
      if (shown.empty()) shown = name;
      return parts;
    }
  };

  static Content sortOut(const Folder& folder);
  static bool isOneShow(const Folder& folder, Content& content);
  void addShow(const std::string& name, Parts parts);
  void addFilm(const std::string& name, const OwnFile& film, const Parts& extras);
  void addDisc(const std::string& name, const std::vector<const OwnFile*>& files);
  void tellApart();
  Video videoOf(const OwnFile& file, const std::string& name) const;

  const fs::path mRoot;
  const std::string mLanguage;
  const SubtitleFiles mSubtitles;
  std::vector<Title> mTitles;
};

Shelves::Content Shelves::sortOut(const Folder& folder) {
  Content content;
  std::vector<const OwnFile*> files = folder.files, samples;
  sortNaturally(files);
  for (const OwnFile* file : files) {
    const NameKind kind = kindBeside(files, *file);
    const auto episode = episodeName(stemOf(*file));
    // Samples are kept out: "fargo.s01e01.sample" names an episode too but must not become a
    // second copy of it.
    if (episode && kind != NameKind::kSample) {
      content.show(episode->show).push_back({file, *episode});
      continue;
    }
    (kind == NameKind::kFilm    ? content.films
     : kind == NameKind::kExtra ? content.extras
                                : samples)
        .push_back(file);
  }
  for (const auto& [key, inner] : folder.folders) {
    // add has already made a film of these by filmOfDisc, so listing them here would show their
    // files twice.
    if (isDisc(inner)) continue;
    // Comes before the season is looked at: "Lost S01" with two discs in it becomes a shelf of two
    // films, not one season with the files of both.
    if (kindOfFolder(inner.name) == NameKind::kFilm && holdsOnlyDiscs(inner)) {
      content.others.push_back(&inner);
      continue;
    }
    const auto episode = episodeName(inner.name);
    const auto season = episode ? episode : seasonName(inner.name);
    // A folder named "Lost S01-S02" with "Season 2" inside is no part of one season, so it goes to
    // the others and is opened by itself.
    const bool isPart = season && !holdsOtherSeasons(inner, *season);
    const Parts parts = isPart ? partsOf(inner, *season) : Parts();
    const NameKind kind = kindOfFolder(inner.name);
    if (!parts.empty()) {
      append(content.show(season->show), parts);
    } else if (isPart || kind == NameKind::kSample) {
      // A season or episode whose parts came out empty has nothing but samples.
      const auto more = allBelow(inner);
      samples.insert(samples.end(), more.begin(), more.end());
    } else {
      (kind == NameKind::kExtra ? content.extraFolders : content.others).push_back(&inner);
    }
  }
  // Without a film beside them these are no samples of one, and no extras.
  if (content.films.empty() && content.shows.empty()) std::swap(content.films, content.extras);
  // Samples are shown when nothing better is there, as for an episode that is still on its way.
  // Otherwise they are dropped here.
  if (content.films.empty() && content.shows.empty()) content.films = samples;
  return content;
}

// Then its content is in the one show of `content`.
bool Shelves::isOneShow(const Folder& folder, Content& content) {
  if (folder.name.empty() || isShelfName(folder.name)) return false;
  // Without episode names the films may still count on: their numbers make them parts of a
  // nameless show, and those without one stay films, which add puts behind the show.
  if (content.shows.empty()) {
    const std::vector<EpisodeName> counted = countedNames(stemsOf(content.films));
    std::vector<const OwnFile*> others;
    for (size_t i = 0; i < counted.size(); ++i) {
      if (counted[i].number) {
        content.show("").push_back({content.films[i], counted[i]});
      } else {
        others.push_back(content.films[i]);
      }
    }
    if (!counted.empty()) content.films = others;
  }
  // "Season 1" beside "Show S02E01".
  if (content.shows.size() == 2 && content.shows.contains("")) {
    // "" is the smallest key, so the second entry is the named show. Its parts move to the
    // nameless one before it is erased.
    const auto named = std::next(content.shows.begin());
    if (startsAlike(named->second.first, shownName(folder.name))) {
      append(content.shows.begin()->second.second, named->second.second);
      content.shows.erase(named);
    }
  }
  if (content.shows.size() != 1) return false;
  // "New" is no show, though "Fargo S01E01" lies there beside "Heat".
  const auto& [key, show] = *content.shows.begin();
  // A nameless show passes at once, since an empty key is found in any name. "Fargo" in the folder
  // "Neu" beside "Heat" fails both tests, while "Friends" in "老友记" passes, as "Friends Reunion"
  // starts alike.
  return folded(folder.name).find(key) != std::string::npos ||
         std::ranges::all_of(content.films, [&](const OwnFile* film) {
           return startsAlike(shownName(stemOf(*film)), show.first);
         });
}

void Shelves::add(const Folder& folder, const std::string& called) {
  if (const auto files = filmOfDisc(folder); !files.empty())
    addDisc(called.empty() ? titleName(mRoot.filename()) : called, files);
  Content content = sortOut(folder);
  const bool isShow = isOneShow(folder, content);
  // A folder of extras doesn't stand in the way, but another inner folder does: "Rocky" with
  // "Rocky.mkv" and a folder "Rocky 2" is a shelf.
  const bool isFilm = !folder.name.empty() && content.shows.empty() && content.films.size() == 1 &&
                      content.others.empty();
  Parts extras = extrasOf(content.extras);
  if (isShow || isFilm) {
    for (const Folder* inner : content.extraFolders) append(extras, extrasOf(allBelow(*inner)));
  } else {
    content.others.insert(content.others.end(), content.extraFolders.begin(),
                          content.extraFolders.end());
  }

  if (isShow) {
    Parts parts = std::move(content.shows.begin()->second.second);
    append(parts, extrasOf(content.films));
    append(parts, extras);
    addShow(called, std::move(parts));
  } else {
    for (auto& [key, show] : content.shows) {
      const std::string name = show.first.empty() ? called : show.first;
      // The top folder has no `called`, so its nameless episodes take the name of the user's
      // folder.
      addShow(name.empty() ? shownName(mRoot.filename()) : name, std::move(show.second));
    }
    for (const OwnFile* film : content.films) {
      const std::string stem = stemOf(*film);
      const bool needsFolder = isCameraName(stem) && !called.empty() && !isShelfName(folder.name);
      const std::string name = isFilm ? filmTitle(folder, called, *film)
                                      : (needsFolder ? called + " " : "") + titleName(stem);
      Parts own;
      // Moves an extra from the common list to its film, so no second film can take it.
      // "Heat-trailer" goes to "Heat"; the blank behind the name keeps a trailer of "Heathers"
      // out.
      std::erase_if(extras, [&](const Part& extra) {
        const bool isIts = isFilm || folded(extra.name.title).starts_with(folded(name) + " ");
        if (isIts) own.push_back(extra);
        return isIts;
      });
      addFilm(name, *film, own);
    }
    for (const Part& extra : extras) addFilm(extra.name.title, *extra.file, {});
  }
  const auto names = calledIn(folder, called);
  // `names` has an entry for each inner folder, so at() finds those of `others` and the extra
  // folders added to it.
  for (const Folder* inner : content.others) add(*inner, names.at(inner));
}

// "Show 第2季 第3集 Title"
std::string nameOf(const std::string& show, const EpisodeName& episode) {
  std::string name = show;
  if (episode.season) {
    name += *episode.season == 0 ? " 特别篇" : " 第" + std::to_string(*episode.season) + "季";
  }
  if (episode.number) {
    name += " 第" + std::to_string(*episode.number);
    if (episode.last) name += "-" + std::to_string(*episode.last);
    name += "集";
  }
  if (episode.title.empty()) return name;
  // A trailer of "Alien" called "alien-trailer" keeps that name instead of becoming "Alien
  // alien-trailer". The length is compared because startsAlike would also accept a title shorter
  // than the show's.
  const bool tellsShow = !episode.number && startsAlike(episode.title, show) &&
                         folded(episode.title).size() > folded(show).size();
  return tellsShow ? episode.title : name + " " + episode.title;
}

// `parts` must not be empty, as the first one tells the shelves. The id stays empty until take.
void Shelves::addShow(const std::string& name, Parts parts) {
  std::ranges::stable_sort(parts, {}, &Part::place);
  Title show{"", name, kSeries, true};
  show.shelves = shelvesAround(*parts[0].file);
  std::set<int> numbers;
  std::map<std::string, int> uses;
  for (const Part& part : parts) {
    show.videos.push_back(videoOf(*part.file, nameOf(name, part.name)));
    show.time = std::max(show.time, part.file->time);
    ++uses[show.videos.back().name];
    if (part.name.number && !part.name.last) numbers.insert(*part.name.number);
  }
  for (Video& video : show.videos) {
    // Two qualities of one episode get the same name, so both add their file's: "第1集 S01E01
    // 1080p".
    if (uses[video.name] > 1) video.name += " " + shownName(video.file.stem());
  }
  // Each season begins with its first, extras have none, and some files have two.
  show.needsNames = numbers.size() < parts.size();
  for (size_t i = 0; i < parts.size(); ++i) {
    // Numbers 1, 2 and 10 in three files stay as they are. Season 1 with 1 and 2 and season 2 with
    // 1 give two numbers for three files, so the videos become 1, 2 and 3. value() finds a number
    // where needsNames is false, as then each part has put in one of its own.
    show.videos[i].number =
        show.needsNames ? static_cast<int>(i) + 1 : parts[i].name.number.value();
  }
  mTitles.push_back(std::move(show));
}

void Shelves::addDisc(const std::string& name, const std::vector<const OwnFile*>& files) {
  addFilm(name, *files[0], {});
  // addFilm has just put the title at the end. The files behind the first keep their order and add
  // to its length.
  Video& film = mTitles.back().videos[0];
  for (const OwnFile* further : std::span(files).subspan(1)) {
    film.furtherFiles.push_back(mRoot / further->path);
    film.milliseconds += further->facts.milliseconds;
  }
}

void Shelves::addFilm(const std::string& name, const OwnFile& film, const Parts& extras) {
  // With extras the film is laid out like a show: it is video 1 and they are 2 and up, while the
  // kind stays kFilms.
  Title title{film.id, name, kFilms, !extras.empty(), {videoOf(film, name)}};
  title.time = film.time;
  title.shelves = shelvesAround(film);
  title.needsNames = title.isShow;
  for (const Part& extra : extras) {
    title.videos.push_back(videoOf(*extra.file, nameOf(name, extra.name)));
    title.videos.back().number = static_cast<int>(title.videos.size());
  }
  mTitles.push_back(std::move(title));
}

Video Shelves::videoOf(const OwnFile& file, const std::string& name) const {
  Video video{file.id, name, 1, mRoot / file.path};
  for (const SubtitleFile& subtitle : mSubtitles.of(file.path, mLanguage))
    video.subtitles.push_back({mRoot / subtitle.path, subtitle.language});
  // Unlike the id, this changes when the file is moved or renamed. hashedId in own_films.cpp forms
  // a video's id the same way.
  video.pathId = "V" + md5Text(file.path).substr(0, 16);
  video.time = file.time;
  video.milliseconds = file.facts.milliseconds;
  video.height = file.facts.height;
  return video;
}

// Two versions of a film have their files' whole names.
void Shelves::tellApart() {
  // Shows are counted but not renamed, so a film that shares its name with a show is. "Dune -
  // 1080p" and "Dune - 2160p" are both titled "Dune" at first and end with their whole names. A
  // bare file name would tell less than the title and is not used.
  std::map<std::string, int> uses;
  for (const Title& title : mTitles) ++uses[title.name];
  for (Title& title : mTitles) {
    const std::string stem = title.videos[0].file.stem();
    if (title.isShow || uses[title.name] == 1 || isBareFileName(stem)) continue;
    title.name = title.videos[0].name = shownName(stem);
  }
}

std::vector<Title> Shelves::take() {
  // Comes first, since the order below goes by the final names.
  tellApart();
  std::vector<std::pair<std::string, size_t>> order;
  for (size_t i = 0; i < mTitles.size(); ++i) order.emplace_back(naturalKey(mTitles[i].name), i);
  std::ranges::sort(order);
  std::vector<Title> titles;
  std::set<std::string> ids;
  for (const auto& [key, i] : order) {
    Title& title = titles.emplace_back(std::move(mTitles[i]));
    if (!title.isShow) continue;
    // A show has no file of its own to take an id from, so its name serves, and new episodes don't
    // change it. A film with extras gets such an id too, in place of its file's.
    title.id = "S" + md5Text(title.name).substr(0, 16);
    // Another of that name.
    if (!ids.insert(title.id).second) title.id = "S" + md5Text(title.videos[0].id).substr(0, 16);
  }
  return titles;
}

}  // namespace

std::vector<Title> titlesOf(const OwnFiles& files, const fs::path& folder,
                            const std::string& language) {
  Shelves shelves(files, folder, language);
  shelves.add(treeOf(files), "");
  return shelves.take();
}

}  // namespace service
