#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// A text that keeps the first kMax characters of what it is given.
template <size_t kMax>
class CutText {
 public:
  CutText& operator=(std::string_view text) {
    mText = text.substr(0, kMax);
    return *this;
  }
  const std::string& str() const { return mText; }
  const char* c_str() const { return mText.c_str(); }

 private:
  std::string mText;
};

// How a source's download is going. The caller owns it; a source or loader fills what it knows.
struct MVDownloadStatInfo {
  int32_t error = 0;    // the download error, or the phase in which the transfer failed
  int32_t urlType = 0;  // the class of `url`: MVUrlType
  CutText<127> ip;
  CutText<1023> url;
  int32_t phase_code = 0;
  int64_t ktime = 0;    // microseconds spent at the scheduling host
  int64_t cdntime = 0;  // microseconds spent at the content server
  int64_t income = 0;   // bytes of this transfer
  int64_t total = 0;    // bytes of the source
  double speed = 0;     // bytes per second; -1 when unknown
  CutText<511> via;
  CutText<255> connected_ips;      // joined by "&"
  int32_t network_error_code = 0;  // the transfer engine's own result
  int32_t download_status = 0;     // 1 while a transfer runs
  CutText<255> httpdns_list;
  int32_t use_local_dns = 0;
  int32_t task_num = 0;
  double avg_speed = 0;          // bytes per second; -1 when unknown
  int32_t multi_connection = 0;  // 1 when the slice comes over several connections
  int32_t complete_timeout = 0;  // seconds that the slice may take
};

// The record as one line of fields between ";", for the application's quality reports.
std::string mv_stat_text(const MVDownloadStatInfo& info);
