/*
 * Builds the lookup map and the search texts once, in the constructor; find() and search() then
 * only read them. Entries and hits refer to elements of mTitles, so own titles and samples are
 * joined before the first entry is made, and the vector must not grow after that. mSearchTexts
 * runs parallel to mTitles, by index. As emplace() keeps what a key already has, the order of the
 * loops settles which of two equal keys wins.
 */
#include "service/catalogue.h"

#include "common/osal/ascii_text.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {

// The space belongs to the prefix: "Show 3" in "Show" gives "3", while "Showtime" stays whole.
std::string nameWithin(const Title& title, const Video& video) {
  const std::string start = title.name + " ";
  return video.name.starts_with(start) ? video.name.substr(start.size()) : video.name;
}

Catalogue::Catalogue(std::vector<Title> ownTitles, OwnFolder ownFolder)
    : mTitles(std::move(ownTitles)), mOwnFolder(std::move(ownFolder)) {
  mTitles.insert(mTitles.end(), sampleTitles().begin(), sampleTitles().end());
  for (const Title& title : mTitles) {
    mEntries.emplace(title.id, Entry{title, title.videos.front()});
    for (const Video& video : title.videos) mEntries.emplace(video.id, Entry{title, video});
    for (const Video& video : title.dubbed) mEntries.emplace(video.id, Entry{title, video});

    SearchText& text =
        mSearchTexts.emplace_back(folded(title.name) + "\n" + folded(title.genre) + "\n" +
                                  title.category.name + "\n" + folded(title.shelves));
    // A file is also known by its own name, whatever its folder has made of that.
    for (const Video& video : title.videos)
      text.videos.push_back(folded(video.name) + "\n" + folded(video.file.stem().native()));
  }
  // These never take the place of an id.
  for (const Title& title : mTitles) {
    // Own titles stand in front, so the first sample ends the loop.
    if (!title.isOwn()) break;
    for (const Video& video : title.videos) {
      mEntries.emplace(video.pathId, Entry{title, video});
      mEntries.emplace(video.file.stem(), Entry{title, video});
    }
  }
  for (const Playlist& playlist : samplePlaylists()) {
    // The first video's id must be in the map by now, or at() throws.
    mEntries.emplace(playlist.id, mEntries.at(playlist.videoIds.front()));
  }
}

std::optional<Entry> Catalogue::find(const std::string& id) const {
  const auto found = mEntries.find(id);
  return found == mEntries.end() ? std::nullopt : std::optional(found->second);
}

std::vector<Hit> Catalogue::search(const std::string& words) const {
  const std::string wanted = folded(words);
  // An empty text is found in every other, so words that fold to nothing must stop here. Empty
  // input goes on and gives all titles.
  if (wanted.empty() && !Trimmed(words).empty()) return {};
  std::vector<Hit> hits;
  for (size_t i = 0; i < mTitles.size(); ++i) {
    const SearchText& text = mSearchTexts[i];
    if (text.title.find(wanted) != text.title.npos) {
      hits.push_back({mTitles[i]});
      continue;
    }
    for (size_t video = 0; video < text.videos.size(); ++video) {
      if (text.videos[video].find(wanted) != std::string::npos)
        hits.push_back({mTitles[i], &mTitles[i].videos[video]});
    }
  }
  return hits;
}

}  // namespace service
