/*
 * Ties the keys of the remote switch service to the numbers under which the store keeps their
 * values, and says for each row how it is read and when that read is logged. SwitchLoader::load()
 * walks the rows it is given from top to bottom, so the order inside a table can matter.
 * propertyNumber() goes from a key to its number at compile time, searching the loaded tables
 * first and then the properties that the application sets. Everything here is constant, so threads
 * can share it without a lock.
 */
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string_view>

// Which remote switch fills which property of the store.
struct SwitchRow {
  // When a read is logged. A key that a fetched namespace lacks is not read, so never logged.
  enum class Trace { kNever, kByNamespace, kByKey, kUnlessEmptyByKey, kAlways };
  // SwitchLoader::read() sends a kSingly row to getInfo() even when the namespace was fetched, so
  // such a row can still get a value when the fetch returned nothing. kCopyOfPrevious has a
  // meaning in load() only, which then skips the read. As the first row of a span it would find an
  // empty value and store nothing, and if passed to read() or loadOr() it would be looked up under
  // its own key.
  enum class Lookup {
    kAsLoader,        // from the fetched namespace or by key, whichever the loader does
    kSingly,          // by key in both forms
    kCopyOfPrevious,  // no switch of its own: the value of the row above
  };

  // May stand in more than one table, as 137 does in kNetworkRetry and kSpeedControl. The load
  // that comes later then replaces the text of the earlier one, unless its own value is empty.
  int32_t number;
  // Has two uses: it is sent to the service or searched in the fetched namespace, and it is the
  // name that propertyNumber() accepts. Correcting a spelling such as
  // "zeruvid_disalbe_adapt_speed" would make the lookup miss, and the property would silently stay
  // without a value.
  const char* key;
  // SwitchLoader::isTraced() weighs this against the form of the loader. With kUnlessEmptyByKey,
  // for example, an empty buffertime_for_feed is logged when it came with a fetched namespace but
  // not when it was asked for by key.
  Trace trace = Trace::kNever;
  Lookup lookup = Lookup::kAsLoader;
  // A kAsLoader row must leave this null. By key the name would be obeyed, but by namespace the
  // row would still be searched in the loader's own fetched map, and only the log line would show
  // the other name. The two forms would then fill the store differently.
  const char* ownNamespace = nullptr;  // with kSingly; null means the loader's
};

// Rows stand in the order of loading, which is not the order of the items in a core player's
// parameter lists. Keys are spelled as the service spells them.
namespace switch_table {
using enum SwitchRow::Trace;
using enum SwitchRow::Lookup;

// Comes from network_retry_config, or from network_retry_config_live for a live play. The last
// three rows belong to namespaces that this loader does not fetch, so they are asked for singly
// under their own names. The 137 in this table is a first choice that can be overruled: if it is
// "9" here and empty in kSpeedControl, the store keeps "9", while any other text there replaces
// it.
inline constexpr SwitchRow kNetworkRetry[] = {
    {28, "stealtime_max"},
    {438, "timeout_first_packet"},
    {439, "timeout_data_receive"},
    {440, "timeout_complete_init"},
    {441, "timeout_complete_max"},
    {442, "timeout_complete_inc"},
    {238, "disable_decoder_drop_frame"},
    {240, "decoder_drop_frame_interval"},
    {30, "switch_multi_cdn", kByNamespace},
    {34, "enable_rtmpe_via_netcache"},
    {37, "enable_cpu_monitor"},
    {47, "speed_sample_interval"},
    {43, "play_limit_highestspeed"},
    {45, "play_limit_lowestspeed"},
    {44, "preload_limit_highestspeed"},
    {46, "preload_limit_lowestspeed"},
    {49, "seekbufferdone_checkinterval"},
    {50, "enable_seekcache", kByNamespace},
    {52, "enable_accurate_seek"},
    {72, "disable_p2p_playbegin", kByNamespace},
    {100, "enable_m3u8_netcache"},
    {102, "hls_buffer_time"},
    {237, "hls_force_update_time"},
    {103, "enable_start_index_control"},
    {104, "parse_content_length", kByNamespace},
    {108, "seek_mode", kByNamespace},
    {118, "enable_keep_alive"},
    {119, "enable_upload_m3u8_param_normal"},
    {120, "live_source_select_type"},
    {40, "enable_netcache_hls"},
    {41, "enable_netcache_rtmp"},
    {123, "extsize_in_fast_mode", kByNamespace},
    {351, "extsize_in_fast_mode_archaic"},
    {137, "speed_control_launch_time"},
    {187, "speed_control_ai_buffer"},
    {188, "speed_control_ai_unlimit"},
    {189, "speed_control_ai_ratio"},
    {190, "speed_control_ai_switch_out"},
    {53, "enable_accurate_seek_duration"},
    {131, "enableRenderVersion"},
    {178, "jitter_monitor_duration_threshold"},
    {179, "jitter_monitor_lowspeed_threshold"},
    {84, "enable_p2p_switch_to_cdn"},
    {370, "local_stream_seek_buffer"},
    {213, "pcdn_heartbeat_interval"},
    {221, "enable_reset_download_handle"},
    {29, "loading_optimize_mode"},
    {239, "delete_preload_task_async"},
    {124, "enable_rebuild_stream_parser"},
    {126, "mvplayer_enable_ios_release_lock"},
    {308, "network_retry_total_timeout"},
    {309, "network_retry_rounds"},
    {310, "network_tcp_connect_timeout"},
    {336, "ext_buf_enable", kByNamespace},
    {337, "ext_buf_total", kByNamespace},
    {338, "ext_buf_mem"},
    {339, "ext_buf_prefetch"},
    {340, "ext_buf_factor"},
    {454, "max_redirect_times"},
    {482, "preload_task_num"},
    {353, "render_use_new_metal", kNever, kSingly, "player_new_core"},
    {480, "netcache_tcp_proto_info_upload_on", kNever, kSingly, "network_proto_info"},
    {301, "zplayer_subtitle_enable_httpdns", kNever, kSingly, "player_subtitle_fonts"},
};

// Comes from adaptive_bitrate on wifi and from adaptive_bitrate_4g otherwise, for live and other
// plays alike. 109 is asked for singly, so when the fetch of the namespace brings nothing, it is
// the one row of this table that can still get a value.
inline constexpr SwitchRow kAdaptiveBitrate[] = {
    {110, "zeruvid_min_up_gear_factor"},
    {111, "zeruvid_max_up_gear_factor"},
    {112, "zeruvid_min_down_gear_factor"},
    {113, "zeruvid_max_down_gear_factor"},
    {114, "zeruvid_qoe_factor1"},
    {115, "zeruvid_qoe_factor2"},
    {116, "zeruvid_qoe_factor3"},
    {117, "zeruvid_predict_deviation"},
    {109, "source_adaptive_mode", kNever, kSingly},
    {144, "zeruvid_max_gear_keep"},
    {135, "zeruvid_min_safe_buffer"},
    {136, "zeruvid_max_safe_buffer"},
    {152, "zeruvid_using_fixed_gear"},
    {153, "zeruvid_fixed_gear_index"},
    {154, "zeruvid_sd_up_gear_need_buffer"},
    {155, "zeruvid_hd_up_gear_need_buffer"},
    {156, "zeruvid_hd2_up_gear_need_buffer"},
    {157, "zeruvid_hd3_up_gear_need_buffer"},
    {158, "zeruvid_disalbe_adapt_speed"},
    {159, "zeruvid_adapt_speed_max_safe_buffer_factor"},
    {160, "zeruvid_adapt_speed_min_safe_buffer_diff"},
    {161, "zeruvid_min_safe_buffer_low_value"},
    {162, "zeruvid_max_min_safe_buffer_diff"},
    {163, "zeruvid_segment_speed_calc_count"},
    {164, "zeruvid_speed_light_shake_variance_value"},
    {165, "zeruvid_speed_serious_shake_variance_value"},
    {166, "zeruvid_buffer_base_adapt_method"},
    {167, "zeruvid_buffer_base_adapt_low_gear_index"},
    {168, "zeruvid_buffer_base_adapt_safe_gear_index"},
    {169, "zeruvid_buffer_base_adapt_high_gear_index"},
    {170, "zeruvid_next_segment_speed_calc_count"},
    {171, "zeruvid_next_download_speed_calc_count"},
    {172, "zeruvid_start_play_gear_index"},
    {173, "zeruvid_seek_gear_index"},
    {174, "zeruvid_sd_loading_factor_step"},
    {175, "zeruvid_hd_loading_factor_step"},
    {176, "zeruvid_hd2_loading_factor_step"},
    {177, "zeruvid_hd3_loading_factor_step"},
    {181, "zeruvid_download_timeout_factor"},
    {182, "zeruvid_using_timeout_logic"},
    {183, "zeruvid_timeout_logic_keep_count"},
    {184, "zeruvid_max_duration_in_start"},
    {185, "zeruvid_last_speed_factor"},
    {186, "zeruvid_disable_speed_control"},
    {191, "zeruvid_using_timeout_less_then_cur_buffer"},
    {192, "zeruvid_timeout_less_then_cur_buffer_diff"},
    {193, "zeruvid_using_down_gear_punish"},
    {194, "zeruvid_seek_keep_max_count"},
    {195, "zeruvid_seek_gear_select_when_gear_keep"},
    {202, "zeruvid_using_fast_download_from_ext_cache_logic"},
    {203, "zeruvid_fast_download_from_extcache_logic_max_count"},
    {204, "zeruvid_lowest_gear_index"},
    {205, "zeruvid_using_netcache_buffer_state"},
    {311, "zeruvid_higest_gear_control_str"},
    {312, "zeruvid_buffer_monitor_safe_buffer"},
    {400, "zeruvid_vv_gear_continue"},
    {401, "zeruvid_fast_start_playing"},
    {402, "zeruvid_fast_start_playing_max_count"},
    {403, "zeruvid_fast_change_gear"},
    {404, "zeruvid_fast_change_gear_safe_buffer"},
    {405, "zeruvid_fast_change_gear_diffbuffer"},
    {420, "zeruvid_fast_start_in_netcache"},
    {421, "zeruvid_fast_gear_change_in_netcache"},
    {422, "zeruvid_enable_ups_cost"},
    {423, "zeruvid_ups_cost_for_hd3"},
    {424, "zeruvid_ups_cost_for_hd2"},
    {425, "zeruvid_ups_cost_for_hd"},
    {460, "zeruvid_start_and_seek_time_out_factor"},
    {461, "zeruvid_time_out_safe_buffer"},
    {462, "zeruvid_fast_mode_speed_factor"},
    {463, "zeruvid_gear_max_down_gear_count"},
    {464, "zeruvid_down_gear_when_buffer_less"},
    {467, "zeruvid_preload_select_start"},
    {468, "zeruvid_start_need_low_buffer"},
    {469, "zeruvid_start_need_mid_buffer"},
    {470, "zeruvid_seek_need_low_buffer"},
    {471, "zeruvid_seek_need_mid_buffer"},
    {207, "zeruvid_segment_mean_duration"},
    {214, "aiabr_timeout_scheme"},
    {215, "aiabr_timeout_lowest"},
    {216, "aiabr_timeout_base"},
    {217, "aiabr_timeout_buffer_protection"},
    {218, "aiabr_timeout_factor"},
    {219, "aiabr_lowest_gear"},
    {222, "aiabr_assigned_timeout"},
    {223, "aiabr_no_timeout_case"},
    {224, "aiabr_timeout_effect_scheme"},
    {380, "aiabr_using_netcache_state"},
    {381, "aiabr_segment_mean_duration"},
    {307, "impair_info_enable"},
    {302, "impair_after_start"},
    {303, "impair_after_seek"},
    {304, "abnormal_segs_threshold"},
    {305, "abnormal_buffer_threshold"},
    {306, "avg_speed_seg_count"},
    {335, "use_trace_route"},
};

// Shares its namespace with kEngineBuffer: player_engine_buffer, or the live retry namespace for a
// live play. With kAlways, a load by key logs a line for each row, even for an empty answer. A
// load by namespace logs only the keys that the service sent.
inline constexpr SwitchRow kEngineTimeouts[] = {
    {1, "key_timeout", kAlways},
    {2, "cdn_timeout", kAlways},
    {3, "cdn_read_timeout", kAlways},
    {4, "cdn_timeout_local_ad", kAlways},
    {5, "cdn_read_timeout_local_ad", kAlways},
};

// Not read under these names: the values depend on the memory of the device.
inline constexpr SwitchRow kEngineSizes[] = {
    {10, "netcache_size"},
    {33, "netcache_memory_free_rate"},
    {11, "hal_buffer_size"},
};

// The row for 231 must stay directly below the one for 21, because it has no switch and takes
// whatever value was read last. If buffertime_playing is "5", both 21 and 231 become "5"; if it is
// empty or missing, neither is stored. A row put between the two would hand its own value to 231
// instead.
inline constexpr SwitchRow kEngineBuffer[] = {
    {20, "buffertime_before_play", kAlways},
    {21, "buffertime_playing", kUnlessEmptyByKey},
    {231, "buffertime_playing_copy", kNever, kCopyOfPrevious},
    {250, "buffertime_for_feed", kUnlessEmptyByKey},
    {251, "video_start_buffer_control_timeout_ms", kUnlessEmptyByKey},
    {27, "max_mem_duration", kAlways},
    {23, "buffertime_min_high", kAlways},
    {24, "speed_ratio_to_adjust_high", kAlways},
    {22, "loading_minimum_buffer_time", kAlways},
    {130, "seek_buffertime_ms", kAlways},
    {465, "dynamic_seek_buffer_ratio", kAlways},
    {201, "switch_buffer_ms", kAlways},
    {206, "pause_buffer_ms", kAlways},
    {196, "loading_buffer_control_timeout_init", kAlways},
    {197, "loading_buffer_control_timeout_increase", kAlways},
    {198, "loading_buffer_control_playbuffer_init", kAlways},
    {199, "loading_buffer_control_playbuffer_decrease", kAlways},
    {200, "loading_buffer_control_playbuffer_min", kAlways},
    {230, "mvplayer_strategy_enable", kAlways},
    {232, "mvplayer_strategy_impair_buf_max", kAlways},
    {233, "mvplayer_strategy_impair_buf_min", kAlways},
    {234, "mvplayer_strategy_impair_buf_inc_interval", kAlways},
    {235, "mvplayer_strategy_impair_buf_dec_interval_array", kAlways},
    {236, "mvplayer_strategy_impair_buf_dec_time_interval_array", kAlways},
    {320, "mvplayer_strategy_enable_first", kAlways},
    {321, "mvplayer_strategy_first_impair_buf_min", kAlways},
    {322, "mvplayer_strategy_first_impair_buf_dec_interval_array", kAlways},
    {323, "mvplayer_strategy_first_impair_buf_dec_time_interval_array", kAlways},
    {324, "mvplayer_strategy_fuse_enable", kAlways},
    {325, "mvplayer_strategy_fuse_wait_timeout", kAlways},
    {326, "mvplayer_strategy_fuse_buffer_high_time", kAlways},
    {327, "mvplayer_strategy_download_speed_ctl_enable", kAlways},
    {328, "mvplayer_strategy_download_speed_ctl_count", kAlways},
    {329, "mvplayer_strategy_download_speed_ctl_duration", kAlways},
    {352, "player_engine_buffer_session", kAlways},
    {466, "player_enable_seek_inbuffer_control", kAlways},
};

// Comes from player_monitor, whatever the play and the network. The last three rows are read from
// screendetection and need kSingly for that. Since a single read does not skip a missing key, they
// are logged in both forms even when the value is empty, whereas the rows above them leave no line
// if the fetched namespace lacks their key.
inline constexpr SwitchRow kPlayerMonitor[] = {
    {411, "player_monitor_video_frame_rate", kAlways},
    {413, "player_monitor_av_unsync_count", kAlways},
    {414, "player_monitor_av_unsync_interval", kAlways},
    {412, "player_monitor_audio_frame_rate", kAlways},
    {415, "player_monitor_max_report_count", kAlways},
    {410, "player_monitor_enable", kAlways},
    {416, "player_monitor_start_time", kAlways},
    {450, "player_monitor_check_interval", kAlways},
    {451, "player_monitor_exception_max", kAlways},
    {452, "player_monitor_video_stop_frame", kAlways},
    {453, "player_monitor_audio_stop_frame", kAlways},
    {417, "mode", kAlways, kSingly, "screendetection"},
    {418, "detect_frequency", kAlways, kSingly, "screendetection"},
    {419, "detect_duration", kAlways, kSingly, "screendetection"},
};

// Comes from the same namespace as kNetworkRetry, so 426 and 28 change together between live and
// other plays. All rows are traced kByNamespace: a load by key leaves no lines for them, and a
// load by namespace leaves one for each key that was sent, even if its value is empty.
inline constexpr SwitchRow kMultiTask[] = {
    {426, "multi_download_ctl_force_multi_task", kByNamespace},
    {427, "multi_download_ctl_force_multi_connection", kByNamespace},
    {428, "multi_download_ctl_buffer_water_low_threshold", kByNamespace},
    {429, "multi_download_ctl_buffer_water_normal_threshold", kByNamespace},
    {430, "multi_download_ctl_buffer_water_high_threshold", kByNamespace},
    {431, "multi_download_ctl_bitrate_ratio", kByNamespace},
    {432, "multi_download_ctl_detect_seconds", kByNamespace},
    {433, "multi_download_ctl_task_number", kByNamespace},
    {434, "multi_download_ctl_multi_conn_count", kByNamespace},
    {435, "multi_download_ctl_multi_conn_threshold_in_KB", kByNamespace},
    {436, "multi_download_ctl_multi_stable_seconds", kByNamespace},
    {443, "multi_download_ctl_enable_for_abr", kByNamespace},
    {444, "multi_download_ctl_enable_for_p2p", kByNamespace},
    {445, "multi_download_ctl_session", kByNamespace},
    {437, "iptable_config_timeout_coef", kByNamespace},
};

// A live play uses speed_control_config_live on any network. Other plays use speed_control_config
// on wifi and speed_control_config_4g without it. This table has to be loaded after kNetworkRetry,
// or the 137 from there would win over the one here. 54 is asked for singly and so does not depend
// on the fetch.
inline constexpr SwitchRow kSpeedControl[] = {
    {55, "adaptive_speed_control_buffer"},
    {54, "adaptive_speed_control_enable", kNever, kSingly},
    {56, "adaptive_speed_control_window"},
    {57, "adaptive_speed_control_frequency"},
    {58, "adaptive_speed_control_bitrate_factor"},
    {59, "adaptive_speed_control_bitrate_change_factor"},
    {60, "adaptive_speed_control_buffer_factor"},
    {61, "adaptive_speed_control_initial_speed"},
    {64, "adaptive_speed_control_hungrygap"},
    {65, "adaptive_speed_control_hungrygap_factor"},
    {66, "adaptive_speed_control_pause_download_factor"},
    {132, "speed_control_minbuffer", kByNamespace},
    {133, "speed_control_maxbuffer", kByNamespace},
    {134, "speed_control_increase_rate", kByNamespace},
    {137, "speed_control_launch_time", kByNamespace},
    {122, "speed_control_time", kByNamespace},
    {209, "speed_control_boundary_min_sec", kByNamespace},
    {210, "speed_control_boundary_low_rate", kByNamespace},
    {211, "speed_control_boundary_high_rate", kByNamespace},
    {212, "speed_control_ratio_of_bitrate", kByNamespace},
    {220, "speed_control_session", kByNamespace},
    {143, "disable_p2p_limit", kByNamespace},
    {334, "disable_cdn_limit", kByNamespace},
    {208, "enable_switch_ip_flag", kAlways},
    {140, "buffer_change_ip_duration_ms", kAlways},
    {141, "buffer_change_ip_duration_threshold_ms", kAlways},
    {142, "buffer_speed_to_bitrate_ratio", kAlways},
    {225, "switch_cdn_to_p2p_duration", kAlways},
    {73, "ip_validity_duration"},
    {74, "enable_use_current_speed"},
    {75, "ip_speed_check_duration"},
    {76, "enable_ip_fast_switch"},
    {77, "switch_speed_multiple"},
    {226, "enable_switch_ip_buffer_low"},
    {227, "speed_control_first_frame_timer_ms", kAlways},
};

// A new table has to be added here, or propertyNumber() will not find its keys and the tests will
// not offer them in their fake service. The tables have 63, 96, 5, 3, 36, 14, 15 and 35 rows, 267
// in all; with 137 counted once, that makes the 266 properties a test expects, so a new row
// changes that number too.
inline constexpr std::span<const SwitchRow> kAll[] = {
    kNetworkRetry, kAdaptiveBitrate, kEngineTimeouts, kEngineSizes,
    kEngineBuffer, kPlayerMonitor,   kMultiTask,      kSpeedControl};

// No loader fills these: they have a value only when the application sets one.
inline constexpr SwitchRow kApplicationOnly[] = {
    {31, "multi_task_config"},        {42, "enable_ad_netcache"},
    {51, "snapshot_stream_type"},     {67, "midad_speed_limit"},
    {94, "live_play_low_speed_type"}, {101, "enable_netcache_httpflv"},
    {105, "hls_max_reload_times"},    {106, "enable_ipv6"},
    {150, "enable_calc_seek_buffer"},
};
}  // namespace switch_table

// Lets readers name a property, as in getConfigString(propertyNumber("seek_mode")). A name that no
// row has does not compile.
consteval int32_t propertyNumber(std::string_view key) {
  // The first match wins. That does no harm for speed_control_launch_time, which stands in two
  // tables with the same 137, but a key listed with two different numbers would quietly give the
  // first. The search is linear and costs nothing at run time, as a consteval function runs only
  // in the compiler.
  for (const std::span<const SwitchRow> rows : switch_table::kAll) {
    for (const SwitchRow& row : rows) {
      // Compares the characters and not the addresses, because one side is a string_view.
      if (key == row.key) return row.number;
    }
  }
  // Reached only when no loaded table has the key: "enable_ipv6" passes all of them and gives 106
  // here.
  for (const SwitchRow& row : switch_table::kApplicationOnly) {
    if (key == row.key) return row.number;
  }
  // Never thrown in a running program. A throw cannot be part of a constant expression, so a call
  // that gets this far, such as one with "seek_mod", stops the build.
  throw std::invalid_argument("no such property");
}
