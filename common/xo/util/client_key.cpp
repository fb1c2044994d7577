#include "common/xo/util/client_key.h"

#include <dlfcn.h>

#include <memory>

#include "common/xo/util/signing_library.h"

namespace xo::utils {
namespace {

constexpr int kRequestType = 16;
constexpr const char* kException = "catch_er";

}  // namespace

std::string make_client_key(const std::filesystem::path& libraryFolder,
                            const signed_values& values) {
  if (libraryFolder.empty()) return kNoSigningLibrary;  // a bare name is searched for elsewhere
  const std::unique_ptr<void, int (*)(void*)> library(
      dlopen((libraryFolder / "libClientToken_64.so").c_str(), RTLD_NOW), dlclose);
  void* const entry = library ? dlsym(library.get(), "_signRequest") : nullptr;
  if (!entry) return kNoSigningLibrary;
  try {
    std::map<SecureSignatureDefine, std::string> fields{{kSignedClientCode, values.clientCode},
                                                        {kSignedClientIp, values.clientIp},
                                                        {kSignedTimeStamp, values.timeStamp},
                                                        {kSignedDeviceId, values.deviceId},
                                                        {kSignedVideoId, values.vid}};
    return reinterpret_cast<SignRequest*>(entry)(kRequestType, libraryFolder / "Corvana.ico",
                                                 "MirvoClientKey", fields);
  } catch (...) {
    return kException;  // here, while the code that destroys the exception is still loaded
  }
}

bool is_client_key(const std::string& answer) {
  return !answer.empty() && answer.find("er") == answer.npos;
}

}  // namespace xo::utils
