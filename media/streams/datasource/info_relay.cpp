#include "media/streams/datasource/info_relay.h"

#include <algorithm>
#include <vector>

#include "common/foundation/a_message.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "media/player_types/parcel.h"
#include "media/player_types/player_codes.h"
#include "media/player_types/player_notify.h"

namespace {
constexpr const char* kTag = "DataSourceManager";
constexpr int32_t kSpeedStatistics = 1001;
constexpr int32_t MEDIA_INFO_CURRENT_INDEX = MV_INFO_OPENED;
constexpr int32_t STATIC_CDN_SWITCH = MV_INFO_CDN_SWITCH;

enum Type : char { kInt32 = 'i', kInt64 = 'l', kText = 's', kOne = 'I' };
constexpr bool kRequired = true;

struct Item {
  Type type;
  const char* name = "";
  bool required = false;  // else 0 or an empty text stands for one that is missing
};

struct Layout {
  int32_t code;
  std::vector<Item> items{};  // none: no parcel
};

const Layout* LayoutOf(int32_t code) {
  static const std::vector<Item> address = {{kInt32, "upload current index", kRequired},
                                            {kText, "upload cdn ip", kRequired},
                                            {kText, "httpdns_iplist"},
                                            {kText, "upload cdn url"}};
  static const auto& layouts = *new std::vector<Layout>{
      {kSpeedStatistics,
       {{kInt64, "min_speed", kRequired},
        {kInt64, "avg_speed", kRequired},
        {kInt64, "max_speed", kRequired}}},
      {MV_INFO_ADDRESS_CHANGED, address},
      {1003, address},
      {MV_INFO_CLOSING, {{kText, "vpm_info", kRequired}}},
      {MEDIA_INFO_CURRENT_INDEX,
       {{kInt32, "upload current index", kRequired}, {kInt32, "isCDN"}, {kText, "upload cdn url"}}},
      {STATIC_CDN_SWITCH},
      {MV_INFO_PRELOAD_HIT, {{kOne}}},
      {MV_INFO_PRELOAD_RESULT, {{kInt32, "result", kRequired}}},
      {MV_INFO_DOWNLOAD_FAILED},
      {MV_INFO_NEW_CONNECTION},
      {MV_INFO_SWITCH_IP, {{kText, "switch_ip_slice_info", kRequired}}},
      {MV_INFO_JITTER,
       {{kText, "jitter_event_ip"},
        {kText, "jitter_event_url"},
        {kInt64, "jitter_event_duration"},
        {kInt64, "jitter_event_income"}}},
      {MV_INFO_DOWNLOAD_URL, {{kText, "netcache_cur_download_url", kRequired}}},
      {MV_INFO_SUB_ERROR, {{kInt32, "sub_error_code"}}},
  };
  const auto found = std::ranges::find(layouts, code, &Layout::code);
  return found != layouts.end() ? &*found : nullptr;
}

// False when the message lacks the item.
bool Write(Parcel& parcel, const Item& item, const AMessage& info) {
  if (item.type == kText) {
    AString text;
    const bool found = info.findString(item.name, &text);
    parcel.writeCString(text.c_str());
    return found;
  }
  if (item.type == kInt64) {
    int64_t number = 0;
    const bool found = info.findInt64(item.name, &number);
    parcel.writeInt64(number);
    return found;
  }
  int32_t number = item.type == kOne ? 1 : 0;
  const bool found = info.findInt32(item.name, &number);
  parcel.writeInt32(number);
  return found;
}

void Log(int32_t code, const AMessage& info) {
  int32_t number = 0;
  if (code == MEDIA_INFO_CURRENT_INDEX && info.findInt32("upload current index", &number))
    ZudLogPrint(LOG_INFO, kTag, "MEDIA_INFO_CURRENT_INDEX msg: index(%d)", number);
  if (code == STATIC_CDN_SWITCH)
    ZudLogPrint(LOG_INFO, kTag, "DataSourceManager get STATIC_CDN_SWITCH");
  if (code == MV_INFO_PRELOAD_RESULT && info.findInt32("result", &number))
    ZudLogPrint(LOG_INFO, kTag, "load data from storage result is %d", number);
}
}  // namespace

std::string DataSourceInfoLayout(int32_t code) {
  std::string types;
  if (const Layout* const layout = LayoutOf(code)) {
    for (const Item& item : layout->items)
      types += static_cast<char>(item.type == kOne ? kInt32 : item.type);
  }
  return types;
}

void RelayDataSourceInfo(IPlayerNotify& listener, int32_t playerId, const AMessage& info) {
  int32_t code = 0;
  const Layout* const layout = info.findInt32("info_code", &code) ? LayoutOf(code) : nullptr;
  if (!layout) return;
  Parcel parcel;
  for (const Item& item : layout->items) {
    if (!Write(parcel, item, info) && item.required) return;
  }
  Log(code, info);
  parcel.setDataPosition(0);
  listener.notify(playerId, MEDIA_EVENT_INFO_EXTEND, TYPE_MSG_ZPLAYER_UP, code,
                  layout->items.empty() ? nullptr : &parcel);
}
