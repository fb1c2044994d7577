#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "media/libnetcache/url/url_parser.h"

// The URL parsers, in the order in which they are asked. Any thread; parsers run without the lock.
class UrlParserManager {
 public:
  // -1 for a null one. A second one with the same id is not added.
  int32_t registerParser(MVRefPtr<IMVUrlParser> parser);
  void removeParser(int32_t id);
  void clear();

  // Null when there is none.
  MVRefPtr<IMVUrlParser> getParser(int32_t index) const;
  MVRefPtr<IMVUrlParser> getParserById(int32_t id) const;

  // The first parser that accepts the URL decides. When none does, `fileId` is empty.
  bool parse(const std::string& url, std::string* fileId) const;

 private:
  struct Entry {
    int32_t id;
    MVRefPtr<IMVUrlParser> parser;
  };

  mutable std::mutex mLock;
  std::vector<Entry> mParsers;
};
