#include "media/libnetcache/extcache/external_storage.h"

#include "media/libnetcache/tools/cache_log.h"

namespace {
constexpr int32_t kLayout = 2;
}

bool external_storage_t::initPool(const std::string& home, int64_t total_size) {
  CacheLog(LOG_ALWAYS, "initPool home:%s, total_size%ld", home.c_str(), total_size);
  finalizePool();
  m_blk_mgr = std::make_unique<extblock_manager_t>();
  if (m_blk_mgr->initialize(home, total_size, kLayout)) return true;
  m_blk_mgr.reset();
  CacheLog(LOG_ALWAYS, "initPool m_blk_mgr initialize failed");
  return false;
}

std::string external_storage_t::getFilePath(const std::string& stream,
                                            const std::string& segment) const {
  CacheLog(LOG_INFO, "enter external_storage_t::getFilePath");
  if (m_blk_mgr) return m_blk_mgr->get_file_path(stream, segment);
  CacheLog(LOG_INFO, "no block manager");
  return {};
}

bool external_storage_t::merge(const std::string& file, const std::string& destination) {
  if (!m_blk_mgr) return false;
  if (m_blk_mgr->merge(file, destination)) return true;
  CacheLog(LOG_INFO, "Error: failed to merge %s to %s", file.c_str(), destination.c_str());
  return false;
}

void external_storage_t::clearCachedFiles() {
  CacheLog(LOG_INFO, "enter external_storage_t::clearCachedFiles");
  if (m_blk_mgr) {
    m_blk_mgr->clear_cached_files();
  } else {
    CacheLog(LOG_INFO, "no block manager");
  }
}
