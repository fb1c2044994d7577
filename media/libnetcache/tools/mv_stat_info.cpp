#include "media/libnetcache/tools/mv_stat_info.h"

#include <locale>
#include <sstream>

std::string mv_stat_text(const MVDownloadStatInfo& info) {
  std::ostringstream text;
  text.imbue(std::locale::classic());
  text << info.error << ';' << info.urlType << ';' << info.ip.str() << ';' << info.url.str()
       << "&error_code=" << info.network_error_code << ';' << info.phase_code << ';' << info.ktime
       << ';' << info.cdntime << ';' << info.income << ';' << info.total << ';' << info.speed << ';'
       << info.via.str() << ';' << info.connected_ips.str();
  return text.str();
}
