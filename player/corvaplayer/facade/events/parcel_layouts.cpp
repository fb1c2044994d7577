#include "player/corvaplayer/facade/events/parcel_layouts.h"

#include <algorithm>
#include <string_view>

#include "media/player_types/parcel.h"
#include "media/player_types/player_codes.h"
#include "media/player_types/player_log.h"
#include "media/streams/datasource/info_relay.h"
#include "player/corvaplayer/instance/item_list.h"
#include "player/corvaplayer/instance/report_codes.h"

using namespace corvaplayer;

namespace {
PlayerLog Log() { return PlayerLog::OfThread(kInterfaceTag); }

// A layout is a row of letters: i int32, l int64, f float, d double, s text.
void Append(std::string_view layout, Parcel& parcel, Param& param) {
  for (const char letter : layout) {
    if (letter == 'i') param.addInt32(parcel.readInt32());
    if (letter == 'l') param.addInt64(parcel.readInt64());
    if (letter == 'f') param.addFloat(parcel.readFloat());
    if (letter == 'd') param.addDouble(parcel.readDouble());
    if (letter == 's') param.addString(parcel.readCString());
  }
}

std::string_view LayoutOf(Item::Type type) {
  switch (type) {
    case Item::kInt32:
      return "i";
    case Item::kInt64:
      return "l";
    case Item::kFloat:
      return "f";
    case Item::kDouble:
      return "d";
    case Item::kCountedText:
      return "is";
    default:
      return "s";
  }
}

std::string LayoutOf(const ItemList& items) {
  std::string layout;
  for (const Item& item : items) layout += LayoutOf(item.type);
  return layout;
}

Param Read(std::string_view layout, Parcel& parcel) {
  parcel.setDataPosition(0);
  Param param;
  Append(layout, parcel, param);
  return param;
}

void AppendSegment(Parcel& parcel, Param& param) {
  for (const Item& item : SegmentItems(static_cast<int32_t>(param.getRawValue(2)))) {
    if (item.type != Item::kCountedText) {
      Append(LayoutOf(item.type), parcel, param);
    } else if (const int32_t length = parcel.readInt32(); length > 0) {
      param.addInt32(length);
      Append("s", parcel, param);
    }
  }
}

void LogInfoCode(int32_t code) {
  switch (code) {
    case STATIC_ACCURATE_SEEK_FIRST_SYNC:
      return Log().verbose("accurate seek recive STATIC_ACCURATE_SEEK_FIRST_SYNC");
    case ERRCODE_SNAPSHOT_MUX_MP4_PROGRESS:
      return Log().verbose(
          "[ZSCREENSHOT]:CORVAPLAYER assistant ERRCODE_SNAPSHOT_MUX_MP4_PROGRESS enter!");
    case ERRCODE_VIDEO_OPEN_DEVICE_ERROR:
      return Log().error("[REZURE]:recive ERRCODE_VIDEO_OPEN_DEVICE_ERROR");
    case ERRCODE_RENDER_TC_CONFIG_FILE_NOT_EXIST:
      return Log().error("[REZURE]:recive ERRCODE_RENDER_TC_CONFIG_FILE_NOT_EXIST");
    case ERRCODE_RENDER_TC_FILTER_INIT_FAILED:
      return Log().error("[REZURE]:recive ERRCODE_RENDER_TC_FILTER_INIT_FAILED");
  }
}
}  // namespace

Param ParcelToParamNotify(int32_t msg, int32_t what, int32_t extra, Parcel& parcel) {
  const bool extends = msg == MEDIA_EVENT_INFO_EXTEND;
  // Trace lines come as finished events.
  ZudAssert(!extends || what != TYPE_MSG_TRACE, "0");
  if (extends && what == TYPE_MSG_ZPLAYER_UP) {
    LogInfoCode(extra);
    if (const std::string layout = DataSourceInfoLayout(extra); !layout.empty())
      return Read(layout, parcel);
  }
  Param param = Read(LayoutOf(EventItems(msg, what, extra)), parcel);
  if (extends && what == kReportDataSource && extra == kSourceSegment) AppendSegment(parcel, param);
  return param;
}

Param ParcelToParamReply(int32_t key, Parcel& parcel) {
  return Read(LayoutOf(AnswerItems(key)), parcel);
}

Param ParcelToParamTracks(Parcel& parcel) {
  Param param = Read("i", parcel);
  const auto count = static_cast<int32_t>(param.getRawValue(0));
  Log().verbose("INVOKE_ID_GET_TRACK_INFO, count:%d", count);
  for (int32_t track = 0; track < std::min(count, Param::kCapacity); ++track)
    Append("iiis", parcel, param);
  return param;
}
