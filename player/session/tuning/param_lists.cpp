#include "player/session/tuning/param_lists.h"

#include <span>
#include <variant>

#include "common/osal/number_text.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {
namespace {

// One item of a list. Its type is that of the value which stands in when the store has none.
struct Row {
  int key;
  std::variant<int, float, const char*> absent;
  const char* loggedAs = nullptr;
};
constexpr int kNoKey = -1;

constexpr Row kMonitor[] = {
    {410, 1},     // player_monitor_enable
    {411, 10},    // player_monitor_video_frame_rate
    {412, 8},     // player_monitor_audio_frame_rate
    {413, 5},     // player_monitor_av_unsync_count
    {414, 600},   // player_monitor_av_unsync_interval
    {415, 30},    // player_monitor_max_report_count
    {416, 5000},  // player_monitor_start_time
    {450, 5000},  // player_monitor_check_interval
    {451, 4},     // player_monitor_exception_max
    {452, 5},     // player_monitor_video_stop_frame
    {453, 8},     // player_monitor_audio_stop_frame
    {417, 0},     // mode
    {418, 100},   // detect_frequency
    {419, 1800},  // detect_duration
};

constexpr Row kZeruvidGears[] = {
    {114, 1.0f},     // zeruvid_qoe_factor1
    {115, 4.3f},     // zeruvid_qoe_factor2
    {116, 1.0f},     // zeruvid_qoe_factor3
    {117, 204800},   // zeruvid_predict_deviation
    {110, 0.8f},     // zeruvid_min_up_gear_factor
    {111, 1.0f},     // zeruvid_max_up_gear_factor
    {112, 0.5f},     // zeruvid_min_down_gear_factor
    {113, 1.0f},     // zeruvid_max_down_gear_factor
    {144, 5},        // zeruvid_max_gear_keep
    {152, 0},        // zeruvid_using_fixed_gear
    {153, 0},        // zeruvid_fixed_gear_index
    {154, 0},        // zeruvid_sd_up_gear_need_buffer
    {155, 0},        // zeruvid_hd_up_gear_need_buffer
    {156, 0},        // zeruvid_hd2_up_gear_need_buffer
    {157, 100},      // zeruvid_hd3_up_gear_need_buffer
    {135, 60},       // zeruvid_min_safe_buffer
    {136, 120},      // zeruvid_max_safe_buffer
    {158, 1},        // zeruvid_disalbe_adapt_speed
    {159, 0.6667f},  // zeruvid_adapt_speed_max_safe_buffer_factor
    {160, 10},       // zeruvid_adapt_speed_min_safe_buffer_diff
    {161, 10},       // zeruvid_min_safe_buffer_low_value
    {162, 10},       // zeruvid_max_min_safe_buffer_diff
    {163, 3},        // zeruvid_segment_speed_calc_count
    {164, 0.04f},    // zeruvid_speed_light_shake_variance_value
    {165, 0.54f},    // zeruvid_speed_serious_shake_variance_value
    {166, 1},        // zeruvid_buffer_base_adapt_method
    {167, 1},        // zeruvid_buffer_base_adapt_low_gear_index
    {168, 1},        // zeruvid_buffer_base_adapt_safe_gear_index
    {169, 1},        // zeruvid_buffer_base_adapt_high_gear_index
    {170, 0},        // zeruvid_next_segment_speed_calc_count
    {171, 1},        // zeruvid_next_download_speed_calc_count
    {172, 2},        // zeruvid_start_play_gear_index
    {173, -2},       // zeruvid_seek_gear_index
    {174, 0.0f},     // zeruvid_sd_loading_factor_step
    {175, 0.0f},     // zeruvid_hd_loading_factor_step
    {176, 0.0f},     // zeruvid_hd2_loading_factor_step
    {177, 0.0f},     // zeruvid_hd3_loading_factor_step
};

constexpr Row kZeruvidTimeouts[] = {
    {181, 3.0f},            // zeruvid_download_timeout_factor
    {182, 1},               // zeruvid_using_timeout_logic
    {183, 5},               // zeruvid_timeout_logic_keep_count
    {184, 3000},            // zeruvid_max_duration_in_start
    {185, 2.0f},            // zeruvid_last_speed_factor
    {191, 1},               // zeruvid_using_timeout_less_then_cur_buffer
    {192, 10},              // zeruvid_timeout_less_then_cur_buffer_diff
    {193, 0},               // zeruvid_using_down_gear_punish
    {194, 5},               // zeruvid_seek_keep_max_count
    {195, 0},               // zeruvid_seek_gear_select_when_gear_keep
    {202, 1},               // zeruvid_using_fast_download_from_ext_cache_logic
    {203, 3},               // zeruvid_fast_download_from_extcache_logic_max_count
    {204, 1},               // zeruvid_lowest_gear_index
    {205, 1},               // zeruvid_using_netcache_buffer_state
    {207, 10.0f},           // zeruvid_segment_mean_duration
    {311, "-1,0:0,23:59"},  // zeruvid_higest_gear_control_str
    {312, 0},               // zeruvid_buffer_monitor_safe_buffer
    {400, 1},               // zeruvid_vv_gear_continue
    {401, 0},               // zeruvid_fast_start_playing
    {402, 9},               // zeruvid_fast_start_playing_max_count
    {403, 0},               // zeruvid_fast_change_gear
    {404, 20},              // zeruvid_fast_change_gear_safe_buffer
    {405, 5},               // zeruvid_fast_change_gear_diffbuffer
    {420, 1},               // zeruvid_fast_start_in_netcache
    {421, 1},               // zeruvid_fast_gear_change_in_netcache
    {422, 1},               // zeruvid_enable_ups_cost
    {423, 300},             // zeruvid_ups_cost_for_hd3
    {424, 800},             // zeruvid_ups_cost_for_hd2
    {425, 1000},            // zeruvid_ups_cost_for_hd
    {460, 2.0f},            // zeruvid_start_and_seek_time_out_factor
    {461, 120},             // zeruvid_time_out_safe_buffer
    {462, 2.0f},            // zeruvid_fast_mode_speed_factor
    {463, 5},               // zeruvid_gear_max_down_gear_count
    {464, 1},               // zeruvid_down_gear_when_buffer_less
};

constexpr Row kZeruvidStart[] = {
    {467, 1},  // zeruvid_preload_select_start
    {468, 3},  // zeruvid_start_need_low_buffer
    {469, 5},  // zeruvid_start_need_mid_buffer
    {470, 3},  // zeruvid_seek_need_low_buffer
    {471, 5},  // zeruvid_seek_need_mid_buffer
};

constexpr Row kImpairment[] = {
    {307, 1},   // impair_info_enable
    {302, 20},  // impair_after_start
    {303, 20},  // impair_after_seek
    {304, 10},  // abnormal_segs_threshold
    {305, 20},  // abnormal_buffer_threshold
    {306, 10},  // avg_speed_seg_count
    {335, 0},   // use_trace_route
};

constexpr Row kExternalBuffer[] = {
    {336, 0},     // ext_buf_enable
    {337, -1},    // ext_buf_total
    {338, -1},    // ext_buf_mem
    {339, 1280},  // ext_buf_prefetch
    {340, 0.5f},  // ext_buf_factor
};

constexpr Row kAiAbr[] = {
    {214, 2},      // aiabr_timeout_scheme
    {215, 10},     // aiabr_timeout_lowest
    {216, 10},     // aiabr_timeout_base
    {217, 10},     // aiabr_timeout_buffer_protection
    {218, 3.0f},   // aiabr_timeout_factor
    {219, 1},      // aiabr_lowest_gear
    {222, 0},      // aiabr_assigned_timeout
    {223, 1},      // aiabr_no_timeout_case
    {224, 3},      // aiabr_timeout_effect_scheme
    {380, 1},      // aiabr_using_netcache_state
    {381, 10.0f},  // aiabr_segment_mean_duration
};

constexpr Row kMultiTask[] = {
    {426, 1},      // multi_download_ctl_force_multi_task
    {427, 0},      // multi_download_ctl_force_multi_connection
    {428, -1},     // multi_download_ctl_buffer_water_low_threshold
    {429, -1},     // multi_download_ctl_buffer_water_normal_threshold
    {430, -1},     // multi_download_ctl_buffer_water_high_threshold
    {431, 1.0f},   // multi_download_ctl_bitrate_ratio
    {432, 10},     // multi_download_ctl_detect_seconds
    {kNoKey, 1},   // the number of tasks
    {434, 1},      // multi_download_ctl_multi_conn_count
    {435, 10240},  // multi_download_ctl_multi_conn_threshold_in_KB
    {436, 60},     // multi_download_ctl_multi_stable_seconds
};

constexpr Row kIpTable[] = {
    {437, 3},  // iptable_config_timeout_coef
};

constexpr Row kLoadingControl[] = {
    {196, 20000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_TIMEOUT_INIT"},
    {197, 10000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_TIMEOUT_INCREASE"},
    {198, 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_INIT"},
    {199, 2000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_DEC"},
    {200, 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S1_PLAYBUFFER_MIN"},
    {230, -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_ENABLE"},
    {232, 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_MAX"},
    {233, 15000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_MIN"},
    {234, 1000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_INC_INTERVAL"},
    {235, "1000,3000,10000", "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_DEC_INTERVAL"},
    {236, "60000,90000,180000", "ZPLAYER_PROPERTY_TYPE_LOADING_S2_BUF_DEC_TIME_INTERVAL"},
    {320, -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_ENABLE_FIRST"},
    {321, 3000, "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_MIN"},
    {322, "500,1000,1500,3000,5000,8000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_DEC_INTERVAL"},
    {323, "60000,120000,240000,480000",
     "ZPLAYER_PROPERTY_TYPE_LOADING_S2_FIRST_BUF_DEC_TIME_INTERVAL"},
    {324, -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S3_ENABLE_FUSE"},
    {325, 70000, "ZPLAYER_PROPERTY_TYPE_LOADING_S3_FUSE_WAIT_TIMEOUT"},
    {326, 200, "ZPLAYER_PROPERTY_TYPE_LOADING_S3_FUSE_BUFFER_HIGH_TIME"},
    {327, -1, "ZPLAYER_PROPERTY_TYPE_LOADING_S4_ENABLE_CTL_DOWNLOAD_SPEED"},
    {328, 2, "ZPLAYER_PROPERTY_TYPE_LOADING_S4_DOWNLOAD_SPEED_COUNT"},
    {329, 60000, "ZPLAYER_PROPERTY_TYPE_LOADING_S4_DOWNLOAD_SPEED_DURATION"},
};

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

void addItem(Param& list, const Row& row) {
  const std::string text = configText(row.key);
  if (row.loggedAs && !text.empty()) {
    logInfo("[action_controller_loading]:%s(%s)", row.loggedAs, text.c_str());
  }
  if (const int* integer = std::get_if<int>(&row.absent)) {
    list.addInt32(text.empty() ? *integer : LeadingInt32(text));
  } else if (const float* real = std::get_if<float>(&row.absent)) {
    list.addFloat(text.empty() ? *real : static_cast<float>(LeadingReal(text)));
  } else {
    list.addString(text.empty() ? std::get<const char*>(row.absent) : text.c_str());
  }
}

}  // namespace

Param storedList(CoreKey key) {
  Param list;
  for (const auto& [listKey, rows] : kLists) {
    if (listKey != key) continue;
    for (const Row& row : rows) addItem(list, row);
  }
  return list;
}

}  // namespace MirvoPlayerNS
