#pragma once

#include <array>

namespace mxget {

enum dl_status {
  DL_INITIAL,
  DL_PAUSED,
  DL_WAITING,    // for a run slot, and for the source to begin opening
  DL_ERRONEOUS,  // no source accepts the URL
  DL_DOWNLOADING,
  DL_DOWNLOADED,
  DL_DOWNLOAD_FAILED,
  DL_MEDIA_MERGING,
  DL_MEDIA_MERGED,
  DL_MEDIA_MERGE_FAILED,
  DL_SUCCEEDED,
  DL_STATUS_N
};

inline constexpr std::array<const char*, DL_STATUS_N + 1> dl_status_string = {
    "DL_INITIAL",         "DL_PAUSED",
    "DL_WAITING",         "DL_ERRONEOUS",
    "DL_DOWNLOADING",     "DL_DOWNLOADED",
    "DL_DOWNLOAD_FAILED", "DL_MEDIA_MERGING",
    "DL_MEDIA_MERGED",    "DL_MEDIA_MERGE_FAILED",
    "DL_SUCCEEDED",       "DL_STATUS_N"};

// Classes of failures, as the statistics collector knows them.
inline constexpr char local_error_code[] = "0001";        // no HTTP answer at all
inline constexpr char ups_outtime_code[] = "0201";        // the play-info request failed
inline constexpr char ups_service_error_code[] = "0202";  // its answer was empty
inline constexpr char ups_return_error_code[] = "0203";   // its answer carried an error code
inline constexpr char cnd_outtime_code[] = "0301";  // HTTP error when connecting for a segment
inline constexpr char cdn_service_error_code[] = "0302";  // HTTP error while receiving it

// Error codes of a task, besides those for a video that the service refuses.
inline constexpr int kRefusedWithoutCode = 2001;
inline constexpr int kUnusableAnswer = 2002;
inline constexpr int kServiceUnreachable = 2003;

inline constexpr char mv_resource_protocol_scheme[] = "mvseg://";
inline constexpr char pn_resource_protcol_scheme[] = "pnseg://";

/// The daemon's name with the play-info service.
inline constexpr char kClientCode[] = "03020201";

// Results of tasks and sources. The application knows these numbers, so they are not this
// system's errno values.
inline constexpr int kInvalidArgument = -22;
inline constexpr int kOutOfRange = -34;
inline constexpr int kNotNow = -35;
inline constexpr int kTimedOut = -60;

}  // namespace mxget
