#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

#include "common/foundation/a_message.h"

// The renditions of a master playlist that stand in for each other, such as one film's languages.
class MediaGroup {
 public:
  enum Type : int32_t { TYPE_AUDIO, TYPE_VIDEO, TYPE_SUBS, TYPE_CC };
  enum Flag : uint32_t {
    FLAG_AUTOSELECT = 1,
    FLAG_DEFAULT = 2,
    FLAG_FORCED = 4,
    FLAG_HAS_LANGUAGE = 8,
    FLAG_HAS_URI = 16,
  };

  explicit MediaGroup(Type type) : mType(type) {}

  Type type() const { return mType; }
  // `uri` and `language` may be null.
  int32_t addMediaItem(const char* name, const char* uri, const char* language, uint32_t flags);

  // The first item; no subtitles.
  void selectDefault();
  // M3U_OK or M3U_BAD_TRACK. Only for sound and subtitles.
  int32_t selectTrack(size_t index, bool select);
  size_t countTracks() const { return mItems.size(); }
  // "type" and "language"; null when there is no such item.
  sp<AMessage> getTrackInfo(size_t index) const;
  // The selected item's URI, which is empty when the variant itself carries the rendition.
  bool getActiveURI(AString* uri) const;

 private:
  struct MediaItem {
    AString name;
    AString uri;
    AString language;
    uint32_t flags;
  };
  static constexpr int64_t kNone = -1;

  int32_t select(size_t index);
  int32_t unselect(size_t index);
  bool isSelected(size_t index) const;

  const Type mType;
  std::vector<MediaItem> mItems;
  int64_t mSelectedIndex = kNone;
};

// By group id.
using MediaGroups = std::map<AString, sp<MediaGroup>>;
