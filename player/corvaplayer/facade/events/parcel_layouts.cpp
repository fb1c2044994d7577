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
// A layout is a row of letters, each with an optional count before it:
// i int32, l int64, f float, d double, s text.
struct Layout {
  std::initializer_list<int32_t> codes;
  std::string_view items;
};

constexpr std::string_view kBufferAdaptation = "4i l";

const Layout kByWhat[] = {
    {{kReportNetwork}, "3i"},
    {{kReportPrepared, kReportStopped}, "3i s"},
    {{kReportBitrate}, "2i l"},
    {{TYPE_MSG_FIRST_FRAME_TIME}, "12l i"},
    {{TYPE_MSG_TRACE}, "s"},
    {{kReportSeek}, "3i 2l 2i"},
    {{TYPE_MSG_BUFFER_ADAPT_INFO}, kBufferAdaptation},
    {{TYPE_MSG_ABR_SWITCH_INFO}, "16i 2f 5i l 2i l 4i"},
    {{kReportMonitor}, "18i 5f"},
    {{419}, "i"},
};

const Layout kByDataSourceReport[] = {
    {{kSourceBufferState}, "2i l i"},
    {{kSourceAbnormal, kSourceChanged}, "4i"},
    {{kSourceSegment, kSourcePlayNumber}, "3i"},
    {{MEDIA_INFO_EXTEND_SLICE_BEGIN}, "i l i s"},
    {{MEDIA_INFO_EXTEND_SLICE_END}, "i l i"},
    {{MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN, MEDIA_INFO_EXTEND_HLS_SLICE_END}, "i l 2s"},
    {{MEDIA_INFO_EXTEND_ABR_STREAM_TYPE}, "i"},
};

// Beside those that data sources send.
const Layout kByInfoCode[] = {
    {{1011, 1013, 1014, 1015, 1033, 15406}, "s"},
    {{1008, 1010, 1012, 1034, 13000, 14000, 15001, 15400, 15401, 15403, 15404, 15411, 15501, 15502,
      30000},
     "i"},
    {{kInfoSubtitleStatistics}, "i s"},
    {{MEDIA_INFO_TASK_CHANGE}, "5i l"},
};

PlayerLog Log() { return PlayerLog::OfThread(kInterfaceTag); }

template <size_t N>
std::string_view Find(const Layout (&layouts)[N], int32_t code) {
  for (const auto& [codes, items] : layouts) {
    if (std::ranges::count(codes, code) > 0) return items;
  }
  return {};
}

void Append(std::string_view layout, Parcel& parcel, Param& param) {
  int count = 0;
  for (const char letter : layout) {
    if (letter >= '0' && letter <= '9') {
      count = count * 10 + (letter - '0');
      continue;
    }
    for (int left = std::max(std::exchange(count, 0), 1); left > 0; --left) {
      if (letter == 'i') param.addInt32(parcel.readInt32());
      if (letter == 'l') param.addInt64(parcel.readInt64());
      if (letter == 'f') param.addFloat(parcel.readFloat());
      if (letter == 'd') param.addDouble(parcel.readDouble());
      if (letter == 's') param.addString(parcel.readCString());
    }
  }
}

std::string LayoutOfInfo(int32_t code) {
  if (IsOpenFailure(code)) return "4i";
  const std::string items(Find(kByInfoCode, code));
  return items.empty() ? DataSourceInfoLayout(code) : items;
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

Param Read(std::string_view layout, Parcel& parcel) {
  parcel.setDataPosition(0);
  Param param;
  Append(layout, parcel, param);
  return param;
}

// What follows depends on the report's third item.
void AppendSegmentReport(Parcel& parcel, Param& param) {
  const auto kind = static_cast<int32_t>(param.getRawValue(2));
  if (kind == 2) Append("i", parcel, param);
  if (kind == 1) Append(kBufferAdaptation, parcel, param);
  if (kind != 0) return;
  Append("i 6l", parcel, param);
  const int32_t addressLength = parcel.readInt32();
  if (addressLength <= 0) return;
  param.addInt32(addressLength);
  Append("s", parcel, param);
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
  if (msg == MEDIA_EVENT_INFO && what == MEDIA_INFO_BUFFERING_START) return Read("i", parcel);
  if (msg == MEDIA_EVENT_SUBTITLE_DATA) return Read("2i 2l i s", parcel);
  if (msg != MEDIA_EVENT_INFO_EXTEND) return {};
  if (what == TYPE_MSG_ZPLAYER_UP) {
    LogInfoCode(extra);
    return Read(LayoutOfInfo(extra), parcel);
  }
  if (what == kReportDataSource) {
    Param param = Read(Find(kByDataSourceReport, extra), parcel);
    if (extra == kSourceSegment) AppendSegmentReport(parcel, param);
    return param;
  }
  ZudAssert(what != TYPE_MSG_TRACE, "0");  // trace lines come as finished events
  return Read(Find(kByWhat, what), parcel);
}

Param ParcelToParamReply(int32_t key, Parcel& parcel) {
  std::string layout;
  for (const Item& item : AnswerItems(key)) layout += LayoutOf(item.type);
  return Read(layout, parcel);
}

Param ParcelToParamTracks(Parcel& parcel) {
  Param param = Read("i", parcel);
  const auto count = static_cast<int32_t>(param.getRawValue(0));
  Log().verbose("INVOKE_ID_GET_TRACK_INFO, count:%d", count);
  for (int32_t track = 0; track < std::min(count, Param::kCapacity); ++track)
    Append("3i s", parcel, param);
  return param;
}
