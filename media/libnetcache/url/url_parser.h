#pragma once

#include <cstdint>
#include <string>

#include "media/libnetcache/tools/mv_ref.h"

// Knows one way to find a URL's file id. It keeps no state: any thread may call.
class IMVUrlParser : public MVRefBase {
 public:
  virtual bool parse(const std::string& url, std::string* fileId) = 0;
  // Names the kind of parser. Never 0, which stands for all of them.
  virtual int32_t id() const = 0;
};

// For URLs that state their file id.
class FileIdUrlParser : public IMVUrlParser {
 public:
  static constexpr int32_t kId = 0x4D564650;  // "MVFP"

  bool parse(const std::string& url, std::string* fileId) override;
  int32_t id() const override { return kId; }
};

// For "http://host/.../name.ext": the name in lower case, and the number of a segment. Only the
// service's addresses, known by their "ccode" or "ts_seg_no", share an id from host to host; any
// other gets the hash of the whole URL behind its name. Without such a name the hash is all.
class CdnUrlParser : public IMVUrlParser {
 public:
  static constexpr int32_t kId = 0x43444E50;  // "CDNP"

  bool parse(const std::string& url, std::string* fileId) override;
  int32_t id() const override { return kId; }
};
