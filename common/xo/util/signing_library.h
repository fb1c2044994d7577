#pragma once

#include <map>
#include <string>

// The interface of the library that makes client keys. It is no part of the product, and must be
// built against the same standard library.

enum SecureSignatureDefine {
  kSignedClientCode = 46,
  kSignedClientIp = 47,
  kSignedTimeStamp = 48,
  kSignedDeviceId = 49,
  kSignedVideoId = 50,
};

/// The type of its symbol "_signRequest".
using SignRequest = std::string(int requestType, const std::string& resourceFile,
                                const std::string& keyName,
                                std::map<SecureSignatureDefine, std::string>& values);
