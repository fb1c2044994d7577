#include <ctime>
#include <filesystem>

#include "common/xo/util/client_key.h"
#include "common/xo/util/host_identity.h"
#include "common/xo/util/paths.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/task/task_codes.h"

namespace mxget {

// The signing library lies in the folder above the daemon's.
std::string mxget_gctx::get_ups_ckey(const std::string& vid, std::string& timeStamp,
                                     std::string& clientIp, std::string& deviceId) try {
  const std::scoped_lock lock(mKeyLock);
  deviceId = xo::utils::get_peerid_or_mac(true);
  clientIp = xo::utils::get_local_ip();
  timeStamp = std::to_string(std::time(nullptr));
  const std::filesystem::path program = xo::utils::get_executable_image_full_name();
  return xo::utils::make_client_key(program.parent_path().parent_path(),
                                    {kClientCode, clientIp, timeStamp, deviceId, vid});
} catch (const std::exception&) {
  return "catch_er";
}

}  // namespace mxget
