// The one call into the signing library, which lies in the folder above the daemon's.

#include <dlfcn.h>

#include <ctime>
#include <filesystem>

#include "common/xo/util/host_identity.h"
#include "common/xo/util/paths.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/control/signing_library.h"
#include "daemon/task/task_codes.h"

namespace mxget {
namespace {

constexpr int kRequestType = 16;
constexpr const char* kNoLibrary = "eree";
constexpr const char* kException = "catch_er";

std::string sign(std::map<SecureSignatureDefine, std::string> values) {
  const std::filesystem::path program = xo::utils::get_executable_image_full_name();
  if (program.empty()) return kNoLibrary;  // a bare name would be searched for elsewhere
  const std::filesystem::path folder = program.parent_path().parent_path();
  const std::unique_ptr<void, int (*)(void*)> library(
      dlopen((folder / "libClientToken_64.so").c_str(), RTLD_NOW), dlclose);
  void* const entry = library ? dlsym(library.get(), "_signRequest") : nullptr;
  if (!entry) return kNoLibrary;
  try {
    return reinterpret_cast<SignRequest*>(entry)(kRequestType, folder / "Corvana.ico",
                                                 "MirvoClientKey", values);
  } catch (...) {
    return kException;  // here, while the code that destroys the exception is still loaded
  }
}

}  // namespace

std::string mxget_gctx::get_ups_ckey(const std::string& vid, std::string& timeStamp,
                                     std::string& clientIp, std::string& deviceId) try {
  const std::scoped_lock lock(mKeyLock);
  deviceId = xo::utils::get_peerid_or_mac(true);
  clientIp = xo::utils::get_local_ip();
  timeStamp = std::to_string(std::time(nullptr));
  return sign({{kSignedClientCode, kClientCode},
               {kSignedClientIp, clientIp},
               {kSignedTimeStamp, timeStamp},
               {kSignedDeviceId, deviceId},
               {kSignedVideoId, vid}});
} catch (const std::exception&) {
  return kException;
}

}  // namespace mxget
