#include "media/libnetcache/url/url_parser_manager.h"

#include <algorithm>
#include <utility>

#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr CacheLogger kLog("UrlParserManager");
}

int32_t UrlParserManager::registerParser(MVRefPtr<IMVUrlParser> parser) {
  if (!parser) {
    kLog.log(LOG_INFO, "invalid parser");
    return -1;
  }
  const int32_t id = parser->id();
  const std::scoped_lock lock(mLock);
  if (std::ranges::count(mParsers, id, &Entry::id) > 0) {
    kLog.log(LOG_INFO, "parser %d has been registered", id);
  } else {
    mParsers.push_back({id, std::move(parser)});
  }
  return 0;
}

void UrlParserManager::removeParser(int32_t id) {
  const std::scoped_lock lock(mLock);
  if (std::erase_if(mParsers, [id](const Entry& entry) { return entry.id == id; }) == 0)
    kLog.log(LOG_INFO, "cannot find parser by id(%d)", id);
}

void UrlParserManager::clear() {
  const std::scoped_lock lock(mLock);
  mParsers.clear();
}

MVRefPtr<IMVUrlParser> UrlParserManager::getParser(int32_t index) const {
  const std::scoped_lock lock(mLock);
  return index >= 0 && index < std::ssize(mParsers) ? mParsers[index].parser : nullptr;
}

MVRefPtr<IMVUrlParser> UrlParserManager::getParserById(int32_t id) const {
  const std::scoped_lock lock(mLock);
  const auto entry = std::ranges::find(mParsers, id, &Entry::id);
  return entry == mParsers.end() ? nullptr : entry->parser;
}

bool UrlParserManager::parse(const std::string& url, std::string* fileId) const {
  fileId->clear();
  int32_t index = 0;
  for (; const MVRefPtr<IMVUrlParser> parser = getParser(index); ++index) {
    if (parser->parse(url, fileId)) return true;
    fileId->clear();
  }
  if (index == 0) kLog.log(LOG_INFO, "no available parser at all");
  return false;
}
