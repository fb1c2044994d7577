/*
 * Holds a list of interchangeable renditions and one signed index that marks the item in use.
 * Items are appended and not removed here, so an index stays valid once given out. The group's
 * type decides the starting choice and whether a track may be switched; later switches go through
 * selectTrack, and getActiveURI turns the index into an address.
 */
#include "media/m3u/media_group.h"

#include <utility>

#include "media/m3u/m3u_log.h"
#include "media/m3u/m3u_result.h"

int32_t MediaGroup::addMediaItem(const char* name, const char* uri, const char* language,
                                 uint32_t flags) {
  // A null address is stored as an empty one, for which getActiveURI still answers true.
  mItems.push_back({name, uri ? uri : "", language ? language : "", flags});
  return M3U_OK;
}

void MediaGroup::selectDefault() {
  if (mType == TYPE_AUDIO || mType == TYPE_VIDEO) {
    mSelectedIndex = 0;
  } else if (mType == TYPE_SUBS) {
    mSelectedIndex = kNone;
  } else {
    M3ULog(LOG_ERROR, "Should not be here!");
  }
}

int32_t MediaGroup::selectTrack(size_t index, bool select) {
  if (mType != TYPE_AUDIO && mType != TYPE_SUBS) {
    M3ULog(LOG_ERROR, "only select subtitile/audio tracks for now!");
    return M3U_BAD_TRACK;
  }
  return select ? this->select(index) : unselect(index);
}

int32_t MediaGroup::select(size_t index) {
  if (index >= mItems.size()) {
    M3ULog(LOG_ERROR, "track %zu does not exist", index);
    return M3U_BAD_TRACK;
  }
  // Selecting the current track again is an error, not a silent success.
  if (isSelected(index)) {
    M3ULog(LOG_ERROR, "track %zu already selected", index);
    return M3U_BAD_TRACK;
  }
  mSelectedIndex = static_cast<int64_t>(index);
  M3ULog(LOG_VERBOSE, "selected track %zu", index);
  return M3U_OK;
}

int32_t MediaGroup::unselect(size_t index) {
  if (!isSelected(index)) {
    M3ULog(LOG_ERROR, "track %zu is not selected", index);
    return M3U_BAD_TRACK;
  }
  mSelectedIndex = kNone;
  M3ULog(LOG_VERBOSE, "unselected track %zu", index);
  return M3U_OK;
}

// Compares by value across signedness, so kNone (-1) equals no index, not even the largest size_t.
bool MediaGroup::isSelected(size_t index) const { return std::cmp_equal(index, mSelectedIndex); }

sp<AMessage> MediaGroup::getTrackInfo(size_t index) const {
  if (index >= mItems.size()) return nullptr;
  const AString& language = mItems[index].language;
  auto info = std::make_shared<AMessage>();
  info->setInt32("type", mType < TYPE_CC ? mType : -1);
  info->setString("language", language.empty() ? AString("und") : language);
  return info;
}

bool MediaGroup::getActiveURI(AString* uri) const {
  // The upper bound matters because selectDefault stores 0 even when the group has no items.
  if (mSelectedIndex == kNone || mSelectedIndex >= std::ssize(mItems)) return false;
  *uri = mItems[mSelectedIndex].uri;
  return true;
}
