#include "media/rezav/config/buffer_tuning.h"

bool HalBufferConfig::Read(const AMessage& params) {
  if (!params.findInt32("hal start buffer duration sec", &startBufferSec)) return false;
  params.findInt32("hal loading buffer duration sec", &loadingBufferSec);
  params.findInt32("hal almost start buffer duration sec", &almostStartBufferSec);
  params.findInt32("hal max buffer size in bytes", &maxBufferBytes);
  params.findInt32("hal max buffer duration in sec", &maxBufferSec);
  params.findDouble("hal speed to bitrate ratio", &speedToBitrateRatio);
  params.findInt32("hal buffer use ration", &bufferUseRatio);
  params.findInt32("hal minimum high buffer duration sec", &minHighBufferSec);
  params.findInt32("hal speed ratio to adjust high buffer duration", &speedRatioToAdjustHighBuffer);
  params.findInt32("hal live max delay value", &liveMaxDelay);
  params.findInt32("hal seek loading buffer duration sec", &seekLoadingBufferSec);
  params.findInt32("max Steal Time", &maxStealTime);
  params.findInt32("loading optimize mode", &loadingOptimizeMode);
  params.findInt32("hal seek loading buffer time ms", &seekLoadingBufferMs);
  params.findInt32("hal buffer change ip duration", &changeIpBufferDuration);
  params.findInt32("hal change ip threshold value", &changeIpThreshold);
  return true;
}

bool SpeedControlConfig::Read(const AMessage& params) {
  if (!params.findInt32("speed control adaptive mode", &adaptiveMode)) return false;
  params.findInt32("speed control target buffer size", &targetBufferSize);
  params.findInt32("speed control buffer hungry gap", &bufferHungryGap);
  params.findInt32("speed control window size", &windowSize);
  params.findInt32("speed control frequency", &frequency);
  params.findFloat("speed control buffer hungry gap factor", &bufferHungryGapFactor);
  params.findFloat("speed control pause download factor", &pauseDownloadFactor);
  params.findFloat("speed control bitrate factor", &bitrateFactor);
  params.findFloat("speed control bitrate change factor", &bitrateChangeFactor);
  params.findFloat("speed control buffer factor", &bufferFactor);
  return true;
}

void SpeedControlBufferConfig::Read(const AMessage& params) {
  params.findInt32("speed control min buffer", &minBuffer);
  params.findInt32("speed control max buffer", &maxBuffer);
  params.findInt32("speed control buffer inc rate", &bufferIncreaseRate);
  params.findInt32("speed control launch time", &launchTime);
}

void SpeedControlBoundaryConfig::Read(const AMessage& params) {
  params.findInt32("speed_control_low_boundary_min", &lowBoundaryMin);
  params.findInt32("speed_control_low_boundary_rate", &lowBoundaryRate);
  params.findInt32("speed_control_high_boundary_rate", &highBoundaryRate);
  params.findInt32("speed_control_ratio_of_bitrate", &ratioOfBitrate);
}

void SpeedControlAiConfig::Read(const AMessage& params) {
  params.findInt32("speed control ai unlimit", &unlimit);
  params.findInt32("speed control ai switch out", &switchOut);
  params.findFloat("speed control ai buffer", &buffer);
  params.findFloat("speed control ai ratio", &ratio);
}

bool PlayerMonitorConfig::Read(const AMessage& params) {
  if (!params.findInt32("player_monitor_enable", &enable)) return false;
  params.findInt32("player_monitor_video_frame_rate", &videoFrameRate);
  params.findInt32("player_monitor_audio_frame_rate", &audioFrameRate);
  params.findInt32("player_monitor_av_unsync_count", &avUnsyncCount);
  params.findInt32("player_monitor_av_unsync_interval", &avUnsyncInterval);
  params.findInt32("player_monitor_max_report_count", &maxReportCount);
  params.findInt32("player_monitor_start_time", &startTime);
  params.findInt32("player_monitor_check_interval", &checkInterval);
  params.findInt32("player_monitor_max_exception", &maxExceptionCount);
  params.findInt32("player_monitor_video_stop_frame", &videoStopFrame);
  params.findInt32("player_monitor_audio_stop_frame", &audioStopFrame);
  params.findInt32("player_monitor_screen_detect_mode", &screenDetectMode);
  params.findInt32("player_monitor_screen_detect_interval", &screenDetectInterval);
  params.findInt32("player_monitor_screen_detect_duration", &screenDetectDuration);
  return true;
}

void DownloadSpeedControlConfig::Read(const AMessage& params) {
  params.findInt32("loading_ctl_s4_enable_download_speed_ctl", &enable);
  params.findInt32("loading_ctl_s4_download_speed_ctl_count", &count);
  params.findInt32("loading_ctl_s4_download_speed_ctl_duration", &duration);
}

bool LoadingControlConfig::Read(const AMessage& params) {
  if (!params.findInt32("loading_ctl_s1_timeout_init", &s1TimeoutInit)) return false;
  params.findInt32("loading_ctl_s1_timeout_increase", &s1TimeoutIncrease);
  params.findInt32("loading_ctl_s1_playbuffer_init", &s1PlayBufferInit);
  params.findInt32("loading_ctl_s1_playbuffer_dec", &s1PlayBufferDecrease);
  params.findInt32("loading_ctl_s1_playbuffer_min", &s1PlayBufferMin);
  params.findInt32("loading_ctl_s2_enable", &s2Enable);
  params.findInt32("loading_ctl_s2_playerbuffer_max", &s2PlayerBufferMax);
  params.findInt32("loading_ctl_s2_playerbuffer_min", &s2PlayerBufferMin);
  params.findInt32("loading_ctl_s2_playerbuffer_inc", &s2PlayerBufferIncrease);
  params.findString("loading_ctl_s2_playerbuffer_dec", &s2PlayerBufferDecrease);
  params.findString("loading_ctl_s2_dec_time_interval", &s2DecreaseTimeInterval);
  params.findInt32("loading_ctl_s2_enable_first", &s2EnableFirst);
  params.findInt32("loading_ctl_s2_first_playerbuffer_min", &s2FirstPlayerBufferMin);
  params.findString("loading_ctl_s2_first_playerbuffer_dec", &s2FirstPlayerBufferDecrease);
  params.findString("loading_ctl_s2_first_dec_time_interval", &s2FirstDecreaseTimeInterval);
  params.findInt32("loading_ctl_s3_enable_fuse", &s3EnableFuse);
  params.findInt32("loading_ctl_s3_fuse_wait_timeout", &s3FuseWaitTimeout);
  params.findInt32("loading_ctl_s3_fuse_buffer_time", &s3FuseBufferTime);
  s4.Read(params);
  return true;
}

bool MultiDownloadConfig::Read(const AMessage& params) {
  if (!params.findInt32("multi_download_ctl_force_multi_task", &forceMultiTask)) return false;
  params.findInt32("multi_download_ctl_force_multi_connection", &forceMultiConnection);
  params.findInt32("multi_download_ctl_buffer_water_low_threshold", &bufferWaterLow);
  params.findInt32("multi_download_ctl_buffer_water_normal_threshold", &bufferWaterNormal);
  params.findInt32("multi_download_ctl_buffer_water_high_threshold", &bufferWaterHigh);
  params.findDouble("multi_download_ctl_bitrate_ratio", &bitrateRatio);
  params.findInt32("multi_download_ctl_detect_seconds", &detectSeconds);
  params.findInt32("multi_download_ctl_task_number", &taskNumber);
  params.findInt32("multi_download_ctl_multi_conn_count", &multiConnCount);
  params.findInt32("multi_download_ctl_multi_conn_threshold_in_KB", &multiConnThresholdKB);
  params.findInt32("multi_download_ctl_multi_stable_seconds", &stableSeconds);
  return true;
}

bool ExtBufferConfig::Read(const AMessage& params) {
  if (!params.findInt32("ext buffer enable", &enable)) return false;
  params.findInt32("ext buffer total size", &totalSize);
  params.findInt32("ext buffer mem size", &memorySize);
  params.findInt32("ext buffer prefetch count", &prefetchCount);
  params.findFloat("ext buffer load factor", &loadFactor);
  return true;
}
