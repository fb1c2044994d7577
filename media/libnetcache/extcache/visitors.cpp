/*
 * Walks the directories of the block cache and counts, merges or removes the files in them.
 * visit() goes down a fixed number of levels and calls the visitor before a directory, on its
 * files and after it. Visitors carry state between these calls: init_using_visitor what it knows
 * of the present directory, merge_visitor the bytes still wanted. Those that remove directories
 * clear the files first and leave the rest to recycle_folder().
 */
#include "media/libnetcache/extcache/visitors.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <memory>
#include <optional>
#include <system_error>

#include "media/libnetcache/extcache/extblock_manager.h"
#include "media/libnetcache/extcache/file_system.h"
#include "media/libnetcache/tools/cache_log.h"

namespace fs = std::filesystem;

namespace {
bool delete_bfile(const std::string& path) {
  if (!is_regular_file(path)) {
    return CacheFailed("Error: %s is not a block file", path.c_str());
  }
  return remove_file(path);
}

bool remove_bfile(const std::string& path) {
  if (!is_regular_file(path)) {
    return CacheFailed("Warning: %s is not regular file", path.c_str());
  }
  if (access(path.c_str(), R_OK | W_OK) != 0) {
    return CacheFailed("Can not access %s, Error: %s", path.c_str(), strerror(errno));
  }
  return remove_file(path) || CacheFailed("Error: failed to remove %s", path.c_str());
}

// Removes the size and versions files and then the directory, which rmdir does only when nothing
// else is left in it. With a depth above 1 it does nothing, so a deeper walk keeps the directory
// it started from.
void recycle_folder(const std::string& path, int32_t depth) {
  if (depth > 1) return;
  const std::string size_file = path + "/" + std::string(kSizeFile);
  if (!file_exists(size_file)) {
    CacheLog(LOG_INFO, "Warning: %s not found", size_file.c_str());
  } else if (!is_regular_file(size_file)) {
    CacheLog(LOG_INFO, "Warning: %s not a file", size_file.c_str());
    return;
  }
  if (unlink(size_file.c_str()) != 0) {
    CacheLog(LOG_INFO, "Warning: remove file %s , description: %s", size_file.c_str(),
             strerror(errno));
  }
  unlink((path + "/" + std::string(kVersionsFile)).c_str());
  if (rmdir(path.c_str()) != 0) {
    CacheLog(LOG_INFO, "failed to rmdir %s , Error: %s", path.c_str(), strerror(errno));
  }
}

// Nothing, with the reason logged, when it isn't a regular file.
std::optional<using_entry_t> EntryOf(const std::string& path) {
  struct stat status = {};
  // lstat does not follow a symbolic link, so a link is refused below even when it points to a
  // regular file.
  if (lstat(path.c_str(), &status) != 0) {
    CacheLog(LOG_INFO, "failed to lstat %s , Error: %s", path.c_str(), strerror(errno));
    return std::nullopt;
  }
  if (!S_ISREG(status.st_mode)) {
    CacheLog(LOG_INFO, "Warning: %s is not regular file", path.c_str());
    return std::nullopt;
  }
  const auto last_read = std::chrono::seconds(status.st_atim.tv_sec) +
                         std::chrono::nanoseconds(status.st_atim.tv_nsec);
  return using_entry_t{.time = std::chrono::system_clock::time_point(last_read),
                       .path = path,
                       .size = status.st_size};
}
}  // namespace

void visit(const extblock_manager_t& manager, visitor_t& visitor, const std::string& path,
           int32_t depth) {
  if (depth == 0) {
    visitor.action_on_file(path);
    return;
  }
  if (!is_directory(path)) {
    CacheLog(LOG_INFO, "Warning: %s is not directory", path.c_str());
    return;
  }
  visitor.before_visit_dir(path);
  std::error_code error;
  fs::directory_iterator entry(path, error);
  // Leaves without after_visit_dir(), so a directory that can't be opened is not removed.
  if (error) return;
  // A failed increment turns the iterator into the end one, so an error ends the loop.
  // after_visit_dir() follows in that case too, and when the manager has ended, so it is no proof
  // that all entries were seen.
  for (; manager.is_running() && entry != fs::directory_iterator(); entry.increment(error)) {
    visit(manager, visitor, entry->path(), depth - 1);
  }
  visitor.after_visit_dir(path, depth);
}

void init_using_visitor::before_visit_dir(const std::string& path) {
  const auto& parser = m_parser.size_file_parser();
  fszfile_t file = parser.allocate_file(path + "/" + std::string(kSizeFile));
  // A size file that can't be loaded counts as flag 0, and the files are then judged as mp4
  // blocks.
  m_flag = parser.load(file) ? file.get_flag() : 0;
  m_is_empty = true;
  CacheLog(LOG_INFO, "before_visit_dir: %s , isHLS: %d", path.c_str(), m_flag == 1);
}

bool init_using_visitor::action_on_file(const std::string& path) {
  if (is_description(path)) return true;
  // Set before the file is judged, so one that is refused below still keeps its directory from
  // being removed.
  m_is_empty = false;
  if (m_flag == 1) {
    CacheLog(LOG_INFO, "action_on_file: %s , on ts", path.c_str());
    return init_using_bfile_ts(path);
  }
  CacheLog(LOG_INFO, "action_on_file: %s , on mp4: %d", path.c_str(), m_flag);
  return init_using_bfile_mp4(path);
}

// The depth matters: in an upper directory m_is_empty still tells of the last one below it.
void init_using_visitor::after_visit_dir(const std::string& path, int32_t depth) {
  // When the manager ends, not all has been seen.
  if (depth == 1 && m_is_empty && m_manager.is_running()) recycle_folder(path, depth);
}

bool init_using_visitor::init_using_bfile_ts(const std::string& path) {
  const auto entry = EntryOf(path);
  if (!entry) return false;
  const fs::path file(path);
  CacheLog(LOG_INFO, "Ts using: %s, path:parent:%s, fileid:%s", path.c_str(),
           file.parent_path().filename().c_str(), file.filename().c_str());
  const int64_t used = m_manager.add_using(*entry);
  CacheLog(LOG_INFO, "Ts using, m_using_pq_filesize:%ld, fsize:%ld", used, entry->size);
  return true;
}

bool init_using_visitor::init_using_bfile_mp4(const std::string& path) {
  const auto entry = EntryOf(path);
  if (!entry || entry->size != m_parser.block_file_size()) return false;
  const std::string name = fs::path(path).filename();
  if (!isdigit(static_cast<unsigned char>(name.front()))) return false;
  const int64_t used = m_manager.add_using(*entry);
  CacheLog(LOG_INFO, "Mp4 using, m_using_pq_filesize:%ld, fsize:%ld", used, entry->size);
  return true;
}

bool merge_visitor::action_on_file(const std::string& path) {
  const int64_t budget = std::min<int64_t>(m_missing, MVBlock::kSize);
  // Shares out the total, one block at most per file: for 2.5 blocks the calls get 1, 1 and 0.5,
  // and later ones 0, which write nothing.
  m_missing -= budget;
  return merge_bfile(path, budget);
}

bool merge_visitor::merge_bfile(const std::string& path, int64_t budget) {
  if (!is_regular_file(path)) {
    return CacheFailed("Warning: %s is not regular file", path.c_str());
  }
  if (!is_readable(path)) return CacheFailed("Error: file %s can not read", path.c_str());
  const std::unique_ptr<MVBlock> block = MVBlock::create();
  blk_parser_v1_t file = m_parser.allocate_file(path);
  if (!block || !m_parser.prepare_load(file) || !m_parser.load(file, *block)) return false;
  // Blocks may be stored before they are full.
  if (block->findEmptyPage(0) * MVS_PAGE_SIZE < budget) return false;
  // With 2.5 pages of budget this writes two whole pages and then half of the third, and ends at
  // minus half a page. The test above has made sure that these pages are filled, so nothing is
  // written of a block that falls short.
  for (int32_t page = 0; budget > 0; ++page, budget -= MVS_PAGE_SIZE) {
    const char* const bytes = reinterpret_cast<const char*>(block->getPage(page).data());
    if (!m_merged.write(bytes, std::min<int64_t>(budget, MVS_PAGE_SIZE))) return false;
  }
  return true;
}

bool delete_visitor::action_on_file(const std::string& path) { return delete_bfile(path); }

bool remove_visitor::action_on_file(const std::string& path) { return remove_bfile(path); }

void remove_visitor::after_visit_dir(const std::string& path, int32_t depth) {
  recycle_folder(path, depth);
}

// Reports description files as done without removing them; recycle_folder() takes the ones it
// knows by name when the directory goes too.
bool recycle_visitor::action_on_file(const std::string& path) {
  return is_description(path) || remove_bfile(path);
}

void recycle_visitor::after_visit_dir(const std::string& path, int32_t depth) {
  if (m_remove_folders) recycle_folder(path, depth);
}
