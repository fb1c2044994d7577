/*
 * Makes items that stand on their own: a field-by-field copy, and the one-entry list for a bare
 * URL.
 */
#include "player/playercore/contracts/player_items.h"

// The facade changes items in place, so the copy is a new object whose changes do not reach this
// one. A field added to the struct keeps its default in copies until it is also named here, in the
// order of declaration.
std::shared_ptr<MXCoreURLItem> MXCoreURLItem::copy() const {
  return std::make_shared<MXCoreURLItem>(MXCoreURLItem{.url = url,
                                                       .itemid = itemid,
                                                       .seconds = seconds,
                                                       .size = size,
                                                       .m3u8URL = m3u8URL,
                                                       .m3u8FilePath = m3u8FilePath,
                                                       .p2pUrl = p2pUrl,
                                                       .cdnUrl = cdnUrl,
                                                       .itemType = itemType,
                                                       .onlineUrl = onlineUrl,
                                                       .subtitleType = subtitleType});
}

MXCoreURLItems MXCorePlayerItemLive::videoURLsWithQuality(uint64_t) const {
  // Only a null URL gives an empty list; an empty text that is not null still yields an entry.
  if (url.isNull()) return {};
  return {std::make_shared<MXCoreURLItem>(MXCoreURLItem{.url = url, .m3u8URL = url})};
}
