#include "service/catalogue.h"

#include "common/osal/ascii_text.h"
#include "service/samples.h"

namespace service {

Catalogue::Catalogue(std::vector<Title> ownTitles) : mTitles(std::move(ownTitles)) {
  mTitles.insert(mTitles.end(), sampleTitles().begin(), sampleTitles().end());
  for (const Title& title : mTitles) {
    mEntries.emplace(title.id, Entry{title, title.videos.front()});
    for (const Video& video : title.videos) mEntries.emplace(video.id, Entry{title, video});
    if (title.dubbed) mEntries.emplace(title.dubbed->id, Entry{title, *title.dubbed});
  }
  // These never take the place of an id.
  for (const Title& title : mTitles) {
    if (title.isOwn() && !title.isShow) mEntries.emplace(title.name, mEntries.at(title.id));
  }
  for (const Playlist& playlist : samplePlaylists()) {
    mEntries.emplace(playlist.id, mEntries.at(playlist.videoIds.front()));
  }
}

std::optional<Entry> Catalogue::find(const std::string& id) const {
  const auto found = mEntries.find(id);
  return found == mEntries.end() ? std::nullopt : std::optional(found->second);
}

std::vector<const Title*> Catalogue::search(const std::string& words) const {
  const std::string wanted = LowerCase(Trimmed(words));
  std::vector<const Title*> hits;
  for (const Title& title : mTitles) {
    const std::string text =
        LowerCase(title.name) + "\n" + title.genre + "\n" + title.category.name;
    if (text.find(wanted) != text.npos) hits.push_back(&title);
  }
  return hits;
}

}  // namespace service
