#include "app/PlayCenter/barrage_models/small_records.h"

#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "sdk/values/safe_value.h"

QVariantMap MVVideoSnippet::toJsonDict() const {
  QVariantMap json;
  MVHD_setObject(json, albumId, "aid");
  MVHD_setObject(json, playListId, "lid");
  MVHD_setObject(json, ownerUId, "ouid");
  MVHD_setObject(json, channelId, "cid");
  return json;
}

const std::array<MVBarrageColor::Entry, MVBarrageColor::kCount>& MVBarrageColor::colorsArray() {
  static constexpr std::array<Entry, kCount> kPalette{{{"golden", 0xFFB59143},
                                                       {"green", 0x7ED321},
                                                       {"blue", 0x2692FF},
                                                       {"purple", 0xA93BFE},
                                                       {"pink", 0xF400A6},
                                                       {"red", 0xFE0000},
                                                       {"yellow", 0xF9F204},
                                                       {"white", 0xFFFFFF}}};
  return kPalette;
}

QColor MVBarrageColor::colorAtIndex(Index index) {
  return MVBarrageUtil::colorForValue(colorValueAtIndex(index));
}
