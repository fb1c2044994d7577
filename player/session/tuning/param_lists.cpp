/*
 * Turns tuning tables into the value lists for the core player. Every table row pairs a store
 * property with a fallback, and storedList() picks the table for a key and hands its rows one by
 * one to addItem(), which appends one value per row. A list carries values without names, so a
 * row's place and the type of its fallback are all that tell one item from another. Nothing is
 * cached: each call asks the configuration store again, and a changed value shows up in the next
 * list that is built.
 */
#include "player/session/tuning/param_lists.h"

#include <span>
#include <variant>

#include "common/osal/number_text.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {
namespace {

// One item of a list. Its type is that of the value which stands in when the store has none.
struct Row {
  // Looked up as spelled in the table, so correcting the spelling of a name here would make the
  // row miss the value stored under it.
  Property property;
  // The way the literal is written picks the alternative: 5 makes an int item, 5.0f a float item
  // and "5" a text item. Changing 0.0f to 0 therefore changes both the item's type and the
  // conversion used for the stored text.
  std::variant<int, float, const char*> absent;
  // Null for rows that are not logged; the rows of kLoadingControl set it.
  const char* loggedAs = nullptr;
};

// The order of the rows is the order of the items. Inserting, removing or moving a row shifts the
// items after it, here and in the tables below.
constexpr Row kMonitor[] = {
    {"player_monitor_enable", 1},
    {"player_monitor_video_frame_rate", 10},
    {"player_monitor_audio_frame_rate", 8},
    {"player_monitor_av_unsync_count", 5},
    {"player_monitor_av_unsync_interval", 600},
    {"player_monitor_max_report_count", 30},
    {"player_monitor_start_time", 5000},
    {"player_monitor_check_interval", 5000},
    {"player_monitor_exception_max", 4},
    {"player_monitor_video_stop_frame", 5},
    {"player_monitor_audio_stop_frame", 8},
    {"mode", 0},
    {"detect_frequency", 100},
    {"detect_duration", 1800},
};

// Integers and floats are mixed on purpose of their items: the loading factor steps default to
// zero but are written 0.0f, so they still go out as floats. Negative fallbacks such as -2 are
// passed on as they are, since no range is checked on the way.
constexpr Row kZeruvidGears[] = {
    {"zeruvid_qoe_factor1", 1.0f},
    {"zeruvid_qoe_factor2", 4.3f},
    {"zeruvid_qoe_factor3", 1.0f},
    {"zeruvid_predict_deviation", 204800},
    {"zeruvid_min_up_gear_factor", 0.8f},
    {"zeruvid_max_up_gear_factor", 1.0f},
    {"zeruvid_min_down_gear_factor", 0.5f},
    {"zeruvid_max_down_gear_factor", 1.0f},
    {"zeruvid_max_gear_keep", 5},
    {"zeruvid_using_fixed_gear", 0},
    {"zeruvid_fixed_gear_index", 0},
    {"zeruvid_sd_up_gear_need_buffer", 0},
    {"zeruvid_hd_up_gear_need_buffer", 0},
    {"zeruvid_hd2_up_gear_need_buffer", 0},
    {"zeruvid_hd3_up_gear_need_buffer", 100},
    {"zeruvid_min_safe_buffer", 60},
    {"zeruvid_max_safe_buffer", 120},
    {"zeruvid_disalbe_adapt_speed", 1},
    {"zeruvid_adapt_speed_max_safe_buffer_factor", 0.6667f},
    {"zeruvid_adapt_speed_min_safe_buffer_diff", 10},
    {"zeruvid_min_safe_buffer_low_value", 10},
    {"zeruvid_max_min_safe_buffer_diff", 10},
    {"zeruvid_segment_speed_calc_count", 3},
    {"zeruvid_speed_light_shake_variance_value", 0.04f},
    {"zeruvid_speed_serious_shake_variance_value", 0.54f},
    {"zeruvid_buffer_base_adapt_method", 1},
    {"zeruvid_buffer_base_adapt_low_gear_index", 1},
    {"zeruvid_buffer_base_adapt_safe_gear_index", 1},
    {"zeruvid_buffer_base_adapt_high_gear_index", 1},
    {"zeruvid_next_segment_speed_calc_count", 0},
    {"zeruvid_next_download_speed_calc_count", 1},
    {"zeruvid_start_play_gear_index", 2},
    {"zeruvid_seek_gear_index", -2},
    {"zeruvid_sd_loading_factor_step", 0.0f},
    {"zeruvid_hd_loading_factor_step", 0.0f},
    {"zeruvid_hd2_loading_factor_step", 0.0f},
    {"zeruvid_hd3_loading_factor_step", 0.0f},
};

// The gear control row holds text with commas and colons. It travels as one string item and is not
// split here.
constexpr Row kZeruvidTimeouts[] = {
    {"zeruvid_download_timeout_factor", 3.0f},
    {"zeruvid_using_timeout_logic", 1},
    {"zeruvid_timeout_logic_keep_count", 5},
    {"zeruvid_max_duration_in_start", 3000},
    {"zeruvid_last_speed_factor", 2.0f},
    {"zeruvid_using_timeout_less_then_cur_buffer", 1},
    {"zeruvid_timeout_less_then_cur_buffer_diff", 10},
    {"zeruvid_using_down_gear_punish", 0},
    {"zeruvid_seek_keep_max_count", 5},
    {"zeruvid_seek_gear_select_when_gear_keep", 0},
    {"zeruvid_using_fast_download_from_ext_cache_logic", 1},
    {"zeruvid_fast_download_from_extcache_logic_max_count", 3},
    {"zeruvid_lowest_gear_index", 1},
    {"zeruvid_using_netcache_buffer_state", 1},
    {"zeruvid_segment_mean_duration", 10.0f},
    {"zeruvid_higest_gear_control_str", "-1,0:0,23:59"},
    {"zeruvid_buffer_monitor_safe_buffer", 0},
    {"zeruvid_vv_gear_continue", 1},
    {"zeruvid_fast_start_playing", 0},
    {"zeruvid_fast_start_playing_max_count", 9},
    {"zeruvid_fast_change_gear", 0},
    {"zeruvid_fast_change_gear_safe_buffer", 20},
    {"zeruvid_fast_change_gear_diffbuffer", 5},
    {"zeruvid_fast_start_in_netcache", 1},
    {"zeruvid_fast_gear_change_in_netcache", 1},
    {"zeruvid_enable_ups_cost", 1},
    {"zeruvid_ups_cost_for_hd3", 300},
    {"zeruvid_ups_cost_for_hd2", 800},
    {"zeruvid_ups_cost_for_hd", 1000},
    {"zeruvid_start_and_seek_time_out_factor", 2.0f},
    {"zeruvid_time_out_safe_buffer", 120},
    {"zeruvid_fast_mode_speed_factor", 2.0f},
    {"zeruvid_gear_max_down_gear_count", 5},
    {"zeruvid_down_gear_when_buffer_less", 1},
};

constexpr Row kZeruvidStart[] = {
    {"zeruvid_preload_select_start", 1},  {"zeruvid_start_need_low_buffer", 3},
    {"zeruvid_start_need_mid_buffer", 5}, {"zeruvid_seek_need_low_buffer", 3},
    {"zeruvid_seek_need_mid_buffer", 5},
};

constexpr Row kImpairment[] = {
    {"impair_info_enable", 1},       {"impair_after_start", 20},        {"impair_after_seek", 20},
    {"abnormal_segs_threshold", 10}, {"abnormal_buffer_threshold", 20}, {"avg_speed_seg_count", 10},
    {"use_trace_route", 0},
};

// Four integers and then one float; the -1 fallbacks are handed over unchanged.
constexpr Row kExternalBuffer[] = {
    {"ext_buf_enable", 0},      {"ext_buf_total", -1},    {"ext_buf_mem", -1},
    {"ext_buf_prefetch", 1280}, {"ext_buf_factor", 0.5f},
};

constexpr Row kAiAbr[] = {
    {"aiabr_timeout_scheme", 2},
    {"aiabr_timeout_lowest", 10},
    {"aiabr_timeout_base", 10},
    {"aiabr_timeout_buffer_protection", 10},
    {"aiabr_timeout_factor", 3.0f},
    {"aiabr_lowest_gear", 1},
    {"aiabr_assigned_timeout", 0},
    {"aiabr_no_timeout_case", 1},
    {"aiabr_timeout_effect_scheme", 3},
    {"aiabr_using_netcache_state", 1},
    {"aiabr_segment_mean_duration", 10.0f},
};

// The row with an empty property holds the eighth place. Dropping it would move the three
// connection and stability rows after it up by one.
constexpr Row kMultiTask[] = {
    {"multi_download_ctl_force_multi_task", 1},
    {"multi_download_ctl_force_multi_connection", 0},
    {"multi_download_ctl_buffer_water_low_threshold", -1},
    {"multi_download_ctl_buffer_water_normal_threshold", -1},
    {"multi_download_ctl_buffer_water_high_threshold", -1},
    {"multi_download_ctl_bitrate_ratio", 1.0f},
    {"multi_download_ctl_detect_seconds", 10},
    {{}, 1},  // the number of tasks
    {"multi_download_ctl_multi_conn_count", 1},
    {"multi_download_ctl_multi_conn_threshold_in_KB", 10240},
    {"multi_download_ctl_multi_stable_seconds", 60},
};

constexpr Row kIpTable[] = {
    {"iptable_config_timeout_coef", 3},
};

// These rows also name the label for their log line. An array property such as "1000,3000,10000"
// is one string item, not three integers, so the table's row count stays equal to the list's item
// count.
constexpr Row kLoadingControl[] = {
    {"loading_buffer_control_timeout_init", 20000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_TIMEOUT_INIT"},
    {"loading_buffer_control_timeout_increase", 10000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S1_TIMEOUT_INCREASE"},
    {"loading_buffer_control_playbuffer_init", 15000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_INIT"},
    {"loading_buffer_control_playbuffer_decrease", 2000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_DEC"},
    {"loading_buffer_control_playbuffer_min", 15000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_MIN"},
    {"mvplayer_strategy_enable", -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_ENABLE"},
    {"mvplayer_strategy_impair_buf_max", 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_MAX"},
    {"mvplayer_strategy_impair_buf_min", 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_MIN"},
    {"mvplayer_strategy_impair_buf_inc_interval", 1000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_INC_INTERVAL"},
    {"mvplayer_strategy_impair_buf_dec_interval_array", "1000,3000,10000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_DEC_INTERVAL"},
    {"mvplayer_strategy_impair_buf_dec_time_interval_array", "60000,90000,180000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_DEC_TIME_INTERVAL"},
    {"mvplayer_strategy_enable_first", -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_ENABLE_FIRST"},
    {"mvplayer_strategy_first_impair_buf_min", 3000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_MIN"},
    {"mvplayer_strategy_first_impair_buf_dec_interval_array", "500,1000,1500,3000,5000,8000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_DEC_INTERVAL"},
    {"mvplayer_strategy_first_impair_buf_dec_time_interval_array", "60000,120000,240000,480000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_DEC_TIME_INTERVAL"},
    {"mvplayer_strategy_fuse_enable", -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S3_ENABLE_FUSE"},
    {"mvplayer_strategy_fuse_wait_timeout", 70000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S3_FUSE_WAIT_TIMEOUT"},
    {"mvplayer_strategy_fuse_buffer_high_time", 200,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S3_FUSE_BUFFER_HIGH_TIME"},
    {"mvplayer_strategy_download_speed_ctl_enable", -1,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S4_ENABLE_CTL_DOWNLOAD_SPEED"},
    {"mvplayer_strategy_download_speed_ctl_count", 2,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S4_DOWNLOAD_SPEED_COUNT"},
    {"mvplayer_strategy_download_speed_ctl_duration", 60000,
     "ZPLAYER_PROPERTY_TYPE_LOADING_S4_DOWNLOAD_SPEED_DURATION"},
};

// The spans view the constant tables above and take their lengths from them, so a new row needs no
// change here. A new table does need an entry, or storedList() returns an empty list for its key.
constexpr std::pair<CoreKey, std::span<const Row>> kLists[] = {
    {kKeyMonitorConfig, kMonitor},
    {kKeyZeruvidGears, kZeruvidGears},
    {kKeyZeruvidTimeouts, kZeruvidTimeouts},
    {kKeyZeruvidStart, kZeruvidStart},
    {kKeyImpairment, kImpairment},
    {kKeyExternalBuffer, kExternalBuffer},
    {kKeyAiAbr, kAiAbr},
    {kKeyMultiTask, kMultiTask},
    {kKeyIpTable, kIpTable},
    {kKeyLoadingControl, kLoadingControl},
};

// The fallback decides the item's type, whatever the stored text looks like. For
// zeruvid_qoe_factor2, an empty text gives 4.3 and a stored "5" gives the float 5.0. The fallback
// stands in for an empty text alone: a text that is there but is no number still goes through the
// conversion, and its result is used.
void addItem(Param& list, const Row& row) {
  const std::string text = configText(row.property);
  // Logs stored values only, so a missing line in the log means that the fallback was sent.
  if (row.loggedAs && !text.empty()) {
    logInfo("[action_controller_loading]:%s(%s)", row.loggedAs, text.c_str());
  }
  // The branches must cover every alternative of Row::absent. The last one takes what is neither
  // int nor float, which leaves const char*, so its std::get cannot throw; a fourth alternative
  // would need a branch of its own.
  if (const int* integer = std::get_if<int>(&row.absent)) {
    list.addInt32(text.empty() ? *integer : LeadingInt32(text));
  } else if (const float* real = std::get_if<float>(&row.absent)) {
    list.addFloat(text.empty() ? *real : static_cast<float>(LeadingReal(text)));
  } else {
    // Both arms are plain pointers; text lives until the function ends, so its pointer holds for
    // the whole call.
    list.addString(text.empty() ? std::get<const char*>(row.absent) : text.c_str());
  }
}

}  // namespace

// Exactly one item is added per row, stored or not, so the length of a list does not depend on
// what the store holds.
Param storedList(CoreKey key) {
  Param list;
  for (const auto& [listKey, rows] : kLists) {
    // The scan goes on after a match, so a key entered twice in kLists would get the rows of both
    // tables in one list.
    if (listKey != key) continue;
    for (const Row& row : rows) addItem(list, row);
  }
  // Still empty when no table has the key; that is not logged or reported.
  return list;
}

}  // namespace MirvoPlayerNS
