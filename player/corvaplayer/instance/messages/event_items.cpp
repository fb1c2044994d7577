// What the events hold. An instance writes them by these rows, and its facade reads them by the
// same.

#include <algorithm>

#include "media/player_types/player_codes.h"
#include "player/corvaplayer/instance/item_list.h"
#include "player/corvaplayer/instance/report_codes.h"

using namespace corvaplayer;

namespace {
struct Event {
  int32_t what;
  std::vector<int32_t> extras;  // none: any
  ItemList items;
};

constexpr Item Fixed(int32_t number) { return {Item::kInt32, nullptr, number}; }
constexpr Item kConsumerPts = I64("consumer current pts", -1);

// Many records begin with their own two codes.
Event Record(int32_t what, int32_t extra, ItemList items) {
  items.insert(items.begin(), {Fixed(what), Fixed(extra)});
  return {what, {extra}, std::move(items)};
}

// Of MEDIA_EVENT_INFO_EXTEND.
const std::vector<Event>& Reports() {
  static const auto& reports = *new std::vector<Event>{
      Record(kReportNetwork, kNetworkDisconnect, {I32("statis network disconnect")}),
      Record(kReportNetwork, kNetworkReconnect, {I32("statis network reconnect")}),
      Record(kReportNetwork, kNetworkResponse, {I32("statis network response")}),
      Record(kReportPrepared, kPreparedInvalid, {CountedText("static prepared invalid")}),
      Record(kReportPrepared, kPreparedDecoder, {CountedText("static prepared video dec type")}),
      Record(kReportPrepared, kPreparedVideoTrack, {CountedText("statis video track info")}),
      {kReportStopped,
       {},
       {Fixed(kReportStopped), Fixed(kStopInfo), CountedText("statis stop info")}},
      Record(kReportBitrate, kCurrentBitrate, {I64("current bit rate")}),

      Record(kReportDataSource, kSourceBufferState, {I64("speed"), I32("bufferpool ratio")}),
      Record(kReportDataSource, kSourceAbnormal, {I32("abnormal info"), Fixed(0)}),
      Record(kReportDataSource, kSourceSegment, {I32("ts_info_type", -1)}),
      Record(kReportDataSource, kSourcePlayNumber, {I32("play_list_info")}),
      Record(kReportDataSource, kSourceChanged,
             {I32("change_source_result"), I32("change_source_tag")}),
      {kReportDataSource,
       {MEDIA_INFO_EXTEND_SLICE_BEGIN},
       {I32("playlist slice begin"), kConsumerPts, I32("playlist slice type"), Text("slice url")}},
      {kReportDataSource,
       {MEDIA_INFO_EXTEND_SLICE_END},
       {I32("playlist slice end"), kConsumerPts, I32("playlist slice type")}},
      {kReportDataSource,
       {MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN},
       {I32("playlist hls slice begin"), kConsumerPts, Text("playlist hls slice vid"),
        Text("playlist hls slice ccode")}},
      {kReportDataSource,
       {MEDIA_INFO_EXTEND_HLS_SLICE_END},
       {I32("playlist hls slice end"), kConsumerPts, Text("playlist hls slice vid"),
        Text("playlist hls slice ccode")}},
      {kReportDataSource, {MEDIA_INFO_EXTEND_ABR_STREAM_TYPE}, {I32("ABR gear index")}},

      {TYPE_MSG_FIRST_FRAME_TIME,
       {},
       {I64("prepared after"), I64("first frame after"), I64("m3u8 download time"),
        I64("m3u8 parser time"), I64("prepare stage ffmpeg open"), I64("prepare stage avio open"),
        I64("prepare stage probe"), I64("prepare stage read header"),
        I64("prepare stage find stream info"), I64("drive pipeline time"),
        I64("first frame read after"), I64("first frame decoded after"), I32("first frame late")}},
      {kReportSeek,
       {},
       {I32("seek in buffer"), I32("index before seek"), I32("index after seek"),
        I64("seek response time"), I64("seek consumed time"), I32("buffer after seek"),
        I32("seek in buffer need load")}},
      {TYPE_MSG_BUFFER_ADAPT_INFO,
       {},
       {I32("beforeTargetBuffer"), I32("afterTargetBuffer"), I32("currentBuffer"),
        I32("currentBitrate"), I64("playDuration")}},
      {TYPE_MSG_ABR_SWITCH_INFO,
       {},
       {I32("switch_success"),
        I32("current_download_chunk_id"),
        I32("current slice index"),
        I32("gear_before_switch"),
        I32("gear_after_switch"),
        I32("current_chunk_speed"),
        I32("current_chunk_avg_speed"),
        I32("current_chunk_variance"),
        I32("current_speed_shake_level"),
        I32("current_buffer_in_ms"),
        I32("safehold_buffer_in_ms"),
        I32("predict_chunk_bitrate"),
        I32("predict_chunk_speed"),
        I32("seconds played"),
        I32("seconds since seek", -1),
        I32("abrDownLoadM3u8Time"),
        F32("abrGearSwitchUpFactor"),
        F32("abrGearSwitchDwonFactor"),
        I32("abrGearImpairmentCount"),
        I32("maxBufferInMs"),
        I32("minBufferInMs"),
        I32("abrSwitchID"),
        I32("abrSwitchMethod"),
        I64("abrDurationFromStart"),
        I32("abrTimeoutIndex"),
        I32("abrTimeoutCount"),
        I64("abrTimeoutDurationFromStart"),
        I32("abrTimeoutCurrentSetting"),
        I32("abrChangeGearNumber"),
        I32("abrChangeGearOnSeekNumber"),
        I32("abr_scheme")}},
      {kReportMonitor,
       {},
       {I32("player_monitor_msg_report_index"),
        I32("player_monitor_msg_event_type"),
        I32("player_monitor_msg_error_code"),
        I32("player_monitor_msg_current_drop_frames"),
        I32("player_monitor_msg_current_unsync_count"),
        I32("player_monitor_msg_is_265"),
        I32("player_monitor_msg_is_hw"),
        I32("player_monitor_msg_play_time"),
        I32("player_monitor_msg_total_video_decode_drop"),
        I32("player_monitor_msg_total_video_render_drop"),
        I32("player_monitor_msg_total_audio_decode_drop"),
        I32("player_monitor_msg_total_audio_render_drop"),
        I32("player_monitor_msg_total_audio_decode_input"),
        I32("player_monitor_msg_total_audio_decode_output"),
        I32("player_monitor_msg_total_video_decode_input"),
        I32("player_monitor_msg_total_video_decode_output"),
        I32("player_monitor_msg_frame_rate"),
        I32("player_monitor_msg_sample_rate"),
        F32("player_monitor_msg_avg_video_decode_rate"),
        F32("player_monitor_msg_avg_video_render_rate"),
        F32("player_monitor_msg_avg_audio_decode_rate"),
        F32("player_monitor_msg_avg_audio_render_rate"),
        F32("player_monitor_msg_avg_video_render_cost")}},
      {TYPE_MSG_TRACE, {}, {Text("line")}},
      {419, {}, {I32("value")}},

      {TYPE_MSG_ZPLAYER_UP,
       {STATIC_SEI_INFO, kInfoVideoCodec, MEDIA_INFO_DISPLAY_INFO, STATIC_CUR_DISPLAY_INFO,
        kInfoCachedDurations, 15406},
       {Text("value")}},
      {TYPE_MSG_ZPLAYER_UP,
       {1008, STATIC_ACCURATE_SEEK_FIRST_SYNC, kInfoVideoIsHardware, kInfoBitrate,
        kInfoSoundKeepsFailing, ERRCODE_PLAYING_NET_ERR, ERRCODE_VIDEO_OPEN_DEVICE_ERROR, 15400,
        15401, 15403, ERRCODE_SNAPSHOT_MUX_MP4_PROGRESS, 15411,
        ERRCODE_RENDER_TC_CONFIG_FILE_NOT_EXIST, ERRCODE_RENDER_TC_FILTER_INIT_FAILED,
        kInfoNetCacheError},
       {I32("value")}},
      {TYPE_MSG_ZPLAYER_UP,
       {kInfoSubtitleStatistics},
       {I32("subtitle statistics"), Text("subtitle sts url")}},
      {TYPE_MSG_ZPLAYER_UP,
       {MEDIA_INFO_TASK_CHANGE},
       {I32("switch type"), I32("average bufferWater"), I32("average speed"),
        I32("reference bufferWater"), I32("reference speed"), I64("switch time")}},
  };
  return reports;
}
}  // namespace

const ItemList& corvaplayer::EventItems(int32_t event, int32_t what, int32_t extra) {
  static const ItemList kNothing;
  static const ItemList kNetworkScore = {I32("source current network score", -1)};
  static const ItemList kSubtitle = {I32("subtitle header flag"), I32("subtitle track index"),
                                     I64("subtitle start time"), I64("subtitle duration time"),
                                     CountedText("subtitle context")};
  if (event == MEDIA_EVENT_SUBTITLE_DATA) return kSubtitle;
  if (event == MEDIA_EVENT_INFO && what == MEDIA_INFO_BUFFERING_START) return kNetworkScore;
  if (event != MEDIA_EVENT_INFO_EXTEND) return kNothing;
  if (what == TYPE_MSG_ZPLAYER_UP && IsOpenFailure(extra)) return RequestItems();
  const auto found = std::ranges::find_if(Reports(), [&](const Event& row) {
    return row.what == what && (row.extras.empty() || std::ranges::count(row.extras, extra) > 0);
  });
  return found != Reports().end() ? found->items : kNothing;
}

const ItemList& corvaplayer::SegmentItems(int32_t kind) {
  static const ItemList kNothing;
  static const ItemList kOfDownloaded = {
      I32("ts_segment_number"), I64("ts_send_time"), I64("ts_first_btime"), I64("ts_last_btime"),
      I64("ts_bitrate"),        I64("ts_duration"),  I64("ts_length"),      CountedText("address")};
  static const ItemList kOfFailed = {I32("ts_error_code"), I32("ts_segment_number"),
                                     I32("ts_retry_cnt"), I32("ts_cdn_ip_decimal"),
                                     I64("ts_bandwidth")};
  static const ItemList kOfStart = {I32("value")};
  if (kind == kSegmentDownloaded) return kOfDownloaded;
  if (kind == kSegmentFailed) return kOfFailed;
  return kind == kSegmentStartsWithoutKeyFrame ? kOfStart : kNothing;
}

const ItemList& corvaplayer::RequestItems() {
  static const ItemList kItems = {I32("upload current index", -1), I32("upload cdn ip", -1),
                                  I32("http error code", -1), I32("info_extend_code")};
  return kItems;
}
