/*
 * Stores media blocks and segments as files under one home folder and removes the oldest when room
 * runs short. initialize starts a thread that works through m_tasks, where do_init_task counts the
 * files of earlier runs and then sets ECIS_READY, which loads and saves of blocks and segments
 * require. A save waits for the tasks, makes room, writes under /temporary and renames the file
 * into place; only then does add_using count it. Loads go straight to the file and leave the queue
 * alone, so reading a file doesn't delay its removal in this run.
 */
#include "media/libnetcache/extcache/extblock_manager.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

#include "common/osal/whole_file.h"
#include "media/libnetcache/extcache/file_system.h"
#include "media/libnetcache/extcache/tasks.h"
#include "media/libnetcache/extcache/visitors.h"
#include "media/libnetcache/tools/cache_log.h"

using namespace std::chrono_literals;

namespace {
constexpr const char* kCrashMarker = "/.cachecrash";  // left by the application's crash handler

std::string SizeFileOf(const std::string& content) {
  return content + "/" + std::string(kSizeFile);
}

std::string VersionsFileOf(const std::string& content) {
  return content + "/" + std::string(kVersionsFile);
}
}  // namespace

bool extblock_manager_t::initialize(const std::string& home, int64_t capacity, int32_t version) {
  if (m_state != ECIS_UNINIT) return CacheFailed("extblock_manager_t ECIS_UNINIT failure()");
  if (capacity <= 0) return CacheFailed("extblock_manager_t capacity failure()");
  CacheLog(LOG_ERROR, "extblock_manager_t initialize:%d", version);
  m_home = home;
  m_using = home + "/using";
  m_capacity = capacity;
  if (!init_home_dir()) return CacheFailed("extblock_manager_t init_home_dir failure()");

  m_parser = parser_manager_t::find_dir_parser(version);
  if (!m_parser) {
    CacheLog(LOG_ERROR, "extblock_manager_t find_dir_parser failure()");
    return false;
  }
  m_block_size = m_parser->block_size();
  m_bfparser = &m_parser->block_file_parser();
  // A mismatch doesn't fail the start. It is kept until the thread exists and then leads to a
  // recovery.
  const bool valid = check_version();

  // Set before the thread starts, since do_init_task gives up when it finds this false.
  m_running = true;
  m_thread = CThread::Create("ext_mgr", [this] { background_thread(); });
  if (!m_thread) return CacheFailed("extblock_manager_t pthread_create failure()");
  // Must precede the first push: a quick init_task could otherwise set ECIS_READY and have it
  // overwritten here, and the cache would never open.
  m_state = ECIS_INITIALIZING;
  // The recovery is queued ahead of init_task, so that the count covers what is left after it.
  if (!valid || file_exists(m_home + kCrashMarker)) {
    m_tasks.push(std::make_unique<recovery_task>(m_using));
    remove_file(m_home + kCrashMarker);
  }
  m_tasks.push(std::make_unique<init_task>());
  return true;
}

bool extblock_manager_t::init_home_dir() {
  // The empty name stands for the home itself, which has to exist before its subfolders.
  for (const char* folder : {"", "/temporary", "/using", "/mergetemp"}) {
    if (!create_directory(m_home + folder)) return false;
  }
  return true;
}

// True only if the stored block size equals the current one. A new home has no such file, so its
// first start also returns false and writes one. A failed write is only logged, as the cache can
// work without it.
bool extblock_manager_t::check_version() {
  const auto& parser = m_parser->version_file_parser();
  const std::string path = m_home + "/.version";
  verfile_t stored = parser.allocate_file(path);
  if (parser.load(stored) && stored.get_value() == m_block_size) return true;
  verfile_t current = parser.allocate_file(path);
  current.set_value(m_block_size);
  if (!parser.save(current)) {
    CacheLog(LOG_INFO, "extblock_manager_t Warning: failed to save file %s", path.c_str());
  }
  return false;
}

// The order matters: m_running turns false to cut long work short, the stopped queue lets
// background_thread return, and the thread goes before the data it uses. Ending in ECIS_UNINIT
// allows another initialize.
bool extblock_manager_t::finalize() {
  if (m_state == ECIS_UNINIT) {
    return CacheFailed("Warning: try to finalize without initialize properly");
  }
  // No later run repeats a recovery, so that one that has just begun gets some time.
  wait_until_ready(500ms);
  m_running = false;
  m_tasks.stop();
  m_thread.reset();
  remove_file(m_home + kCrashMarker);
  // Cleared without m_using_lock, which relies on the thread being gone and no other call still
  // running.
  m_using_pq = {};
  m_latest.clear();
  m_using_pq_filesize = 0;
  m_state = ECIS_UNINIT;
  return true;
}

// Polls every millisecond and returns at once in any state but ECIS_INITIALIZING. It doesn't tell
// whether the time ran out; loads and saves simply fail until the cache is ready.
void extblock_manager_t::wait_until_ready(std::chrono::milliseconds limit) const {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (m_state == ECIS_INITIALIZING && std::chrono::steady_clock::now() < end) {
    std::this_thread::sleep_for(1ms);
  }
}

void extblock_manager_t::background_thread() {
  while (true) {
    CacheLog(LOG_INFO, "before wait");
    const std::unique_ptr<task_t> task = m_tasks.take();
    CacheLog(LOG_INFO, "after wait");
    // Null is the sign to stop. Otherwise tasks run one at a time, in this thread, and each is
    // destroyed before the next is taken.
    if (!task) return;
    task->process(*this);
  }
}

void extblock_manager_t::do_init_task() {
  recycle_visitor half_written(false);
  visit(*this, half_written, m_home + "/temporary", 1);
  init_using_visitor stored(*this, *m_parser);
  visit(*this, stored, m_using, 2);
  // A stop during the visits leaves the count incomplete, so the state stays short of ECIS_READY
  // and no save can build on it.
  if (!m_running) return;

  // Nobody saves yet, so that the queue needs no lock.
  CacheLog(LOG_INFO, "do_init_task using,m_using_pq_filesize:%ld, capacity: %ld",
           m_using_pq_filesize, m_capacity);
  // With a capacity of 1000, 1300 bytes stored and plenty of free disk, the excess is 300. All of
  // it goes now, as no save is waiting.
  if (const int64_t excess = missing_room(0); excess > 0) {
    CacheReport(LOG_ALWAYS, REPORT_START, "storage is bigger than config, [%zu, %ld]",
                m_using_pq.size(), m_capacity);
    recycle_blocks(excess, true);
    CacheLog(LOG_INFO, "after recycle, [%zu, %ld]", m_using_pq.size(), m_capacity);
  }
  delete_visitor merged;
  visit(*this, merged, m_home + "/mergetemp", 1);
  // Comes last, because from here on other threads write to /temporary and change the queue.
  m_state = ECIS_READY;
}

// Saving a path again adds a second entry and leaves the first in the queue. A file of 100 bytes
// saved twice counts as 200 until recycle_blocks pops the older entry; m_latest tells which of the
// two is current.
int64_t extblock_manager_t::add_using(using_entry_t entry) {
  const std::scoped_lock lock(m_using_lock);
  m_using_pq_filesize += entry.size;
  m_latest[entry.path] = entry.time;
  // The move may empty entry.path, so m_latest has to be updated before it.
  m_using_pq.push(std::move(entry));
  return m_using_pq_filesize;
}

// Works in two steps: entries are chosen and taken off the count under the lock, then the files
// are removed without it, so that slow disk work doesn't hold up other threads that need the
// queue.
int64_t extblock_manager_t::recycle_blocks(int64_t wanted, bool at_start) {
  constexpr int64_t kLargeCapacity = 256 << 20;
  // An eighth of the capacity, at most 32 MiB: a capacity of 80 MiB allows 10 MiB per save, 1 GiB
  // allows 32 MiB. The save goes on even if that frees less than it needs.
  if (!at_start) wanted = std::min(wanted, std::min(m_capacity, kLargeCapacity) / 8);

  std::vector<using_entry_t> oldest;
  int64_t freed = 0;
  {
    const std::scoped_lock lock(m_using_lock);
    wanted = std::min(wanted, m_using_pq_filesize);
    CacheLog(LOG_INFO, "recycle block:size_want = %ld, avail_size:%ld", wanted,
             m_using_pq_filesize);
    // Whole files go, so more may be freed than wanted: for 150 bytes, two files of 100 give 200.
    for (; freed < wanted && !m_using_pq.empty(); m_using_pq.pop()) {
      const using_entry_t& entry = m_using_pq.top();
      // An outdated entry counts as freed too, since add_using counted it, but its file stays: the
      // path now holds newer data that has its own entry.
      freed += entry.size;
      const auto latest = m_latest.find(entry.path);
      if (latest == m_latest.end() || latest->second != entry.time) continue;
      m_latest.erase(latest);
      // Copied here, because the pop that follows ends the life of the reference.
      oldest.push_back(entry);
    }
    m_using_pq_filesize -= freed;
  }
  for (const using_entry_t& entry : oldest) {
    CacheLog(LOG_INFO, "recycle block:path = %s, file_size: %ld, sliceid: %d", entry.path.c_str(),
             entry.size, entry.slice_number);
    if (!remove_file(entry.path)) {
      CacheLog(LOG_INFO, "Error: failed to remove %s", entry.path.c_str());
    }
  }
  CacheLog(LOG_INFO, "recycle block end: recycled size: %ld", freed);
  return freed;
}

// Callers must test for the empty result before they add a file name to it, or the path would
// start at the root.
std::string extblock_manager_t::content_path(const std::string& id) const {
  return is_cache_name(id) ? m_using + "/" + id : "";
}

std::string extblock_manager_t::stored_path(const std::string& id, const std::string& name) const {
  return is_cache_name(id) && is_cache_name(name) ? m_using + "/" + id + "/" + name : "";
}

// The block is emptied first, so that no early return leaves old data in it. A file that fails to
// load stays on disk.
bool extblock_manager_t::load_block(MVBlock& block, const std::string& file, int32_t index) const {
  block.recycle();
  const std::string path = stored_path(file, std::to_string(index));
  if (m_state != ECIS_READY || !is_readable(path)) return false;
  blk_parser_v1_t stored = m_bfparser->allocate_file(path);
  const bool loaded = m_bfparser->prepare_load(stored) && m_bfparser->load(stored, block);
  CacheLog(LOG_INFO, "load_block for mp4 (%s, %s, %d)", path.c_str(), file.c_str(), index);
  return loaded;
}

bool extblock_manager_t::load_buffer(std::vector<uint8_t>& data, const std::string& stream,
                                     const std::string& segment, int32_t slice_number) const {
  data.clear();
  if (m_state != ECIS_READY) return CacheFailed("load_buffer dont init");
  const std::string path = stored_path(stream, segment);
  if (!is_readable(path)) return CacheFailed("load_buffer path dont readable(%s)", path.c_str());

  blk_parser_v1_t stored = m_bfparser->allocate_file(path);
  const bool loaded =
      (m_bfparser->prepare_load(stored) || CacheFailed("load_buffer prepare_load failure")) &&
      (m_bfparser->load(stored, data) || CacheFailed("load_buffer load failure"));
  // These two checks only log. The load has already refused a file of another variant, while one
  // with a different slice number is still returned as a success. If the file couldn't be opened,
  // the values are the defaults, VARIANT_BLOCK and 0.
  if (stored.get_variant() != VARIANT_SEGMENT) {
    CacheLog(LOG_INFO, "Error: load_block filetype failed (%d)", stored.get_variant());
  }
  if (stored.get_slice_number() != slice_number) {
    CacheLog(LOG_INFO, "Error: load_block slice id failed (%d, %d)", stored.get_slice_number(),
             slice_number);
  }
  CacheLog(LOG_INFO, "load_buffer for ts (%s, %s, %s)(%zu)(%d)", path.c_str(), stream.c_str(),
           segment.c_str(), data.size(), loaded);
  return loaded;
}

// block_offset must lie within block `index`: for index 3, from 3 * m_block_size to just below 4 *
// m_block_size. Nothing checks it here, but load_block would refuse the file later, as its name
// wouldn't match.
bool extblock_manager_t::save_block(const MVBlock& block, const std::string& file, int32_t index,
                                    int32_t importance_level, int64_t block_offset) {
  if (m_state != ECIS_READY) {
    CacheLog(LOG_ERROR, "Error: save_block dont init");
    return false;
  }
  const std::string name = std::to_string(index);
  const std::string path = stored_path(file, name);
  const bool saved = store(path, m_parser->block_file_size(), [&](blk_parser_v1_t& stored) {
    stored.set_importance_level(importance_level);
    stored.set_block_offset(block_offset);
    return m_bfparser->save(stored, block);
  });
  if (!saved) return false;
  // Counted after the rename, so a failed save leaves no entry. The size is that of the body,
  // without the header.
  const int64_t used = add_using({std::chrono::system_clock::now(), path, m_block_size});
  CacheLog(LOG_ERROR, "save_block using, m_using_pq_filesize:%ld, fsize:%d", used, m_block_size);
  CacheLog(LOG_INFO, "save_block for mp4 path %s, uid:%s, sbid:%s", path.c_str(), file.c_str(),
           name.c_str());
  return true;
}

bool extblock_manager_t::save_buffer(std::span<const uint8_t> data, const std::string& stream,
                                     const std::string& segment, int32_t slice_number,
                                     int32_t tag) {
  if (m_state != ECIS_READY) return false;
  const std::string path = stored_path(stream, segment);
  const auto size = static_cast<int64_t>(data.size());
  const bool saved = store(path, size, [&](blk_parser_v1_t& stored) {
    stored.set_importance_level(tag);
    stored.set_slice_number(slice_number);
    return m_bfparser->save(stored, data);
  });
  if (!saved) return false;
  const int64_t used = add_using({std::chrono::system_clock::now(), path, size, slice_number});
  CacheLog(LOG_INFO, "save_block using, m_using_pq_filesize:%ld, fsize:%ld, sliceid: %d, path: %s",
           used, size, slice_number, path.c_str());

  // Reading, adding and writing must be one step. If segments of 100 and 50 bytes joined a total
  // of 1000 at the same time, one could overwrite the other's sum and leave 1100 or 1050 instead
  // of 1150.
  const std::scoped_lock lock(m_size_lock);
  const int64_t total = get_file_size(stream).value_or(0) + size;
  CacheLog(LOG_INFO, "save_buffer for ts(%d) path %s, hlsfsize:%ld, blocksize:%ld", slice_number,
           path.c_str(), total, size);
  // The result isn't used: the segment is stored and counted even if its stream's size can't be
  // written. The flag 1 makes merge refuse the stream.
  set_file_size(stream, total, 1);
  return true;
}

// `save` fills in the header fields and writes the body; opening and closing are done here. Since
// it waits for the tasks, a task must not call it.
bool extblock_manager_t::store(const std::string& path, int64_t size,
                               const std::function<bool(blk_parser_v1_t&)>& save) {
  if (path.empty()) return false;
  m_tasks.wait();  // they may be removing this very directory
  const std::string content = std::filesystem::path(path).parent_path();
  if (!create_directory(content)) {
    return CacheFailed("Error: failed to create directory %s for save block", content.c_str());
  }
  if (!is_directory(content)) return CacheFailed("Error: %s is not a directory", content.c_str());

  // Whatever this frees, the write is tried; a disk that is still too full shows up when the file
  // is created.
  if (const int64_t missing = missing_room(size); missing > 0) recycle_blocks(missing, false);

  return replace_file(path, [&](const std::string& staged) {
    // Taking the full size first lets a lack of space fail before any data is written.
    if (!create_sized_file(staged, size)) {
      return CacheFailed("Error: failed to allocate a block to save");
    }
    blk_parser_v1_t file = m_bfparser->allocate_file(staged);
    if (!m_bfparser->prepare_save(file)) {
      return CacheFailed("Error: failed to m_bfparser->prepare_save");
    }
    if (!save(file)) return CacheFailed("Error: failed to m_bfparser->save");
    // Closing writes out what the stream still buffers, so it has to succeed before replace_file
    // renames the file.
    return m_bfparser->post_save(file) || CacheFailed("Error: failed to m_bfparser->post_save");
  });
}

// Say the capacity is 1000, 300 bytes are stored and the disk has 500 free: the room is min(1000,
// (300 + 500) / 2) = 400, so 150 more bytes need 300 + 150 - 400 = 50 removed. If the disk can't
// be asked, the capacity alone decides.
int64_t extblock_manager_t::missing_room(int64_t size) {
  std::error_code error;
  const std::filesystem::space_info disk = std::filesystem::space(m_home, error);
  const std::scoped_lock lock(m_using_lock);
  int64_t room = m_capacity;
  // On a disk that is nearly full, others need the space more: half of it stays free for them.
  if (!error)
    room = std::min(room, (m_using_pq_filesize + static_cast<int64_t>(disk.available)) / 2);
  return m_using_pq_filesize + size - room;
}

// `path` isn't touched until `write` has returned true, so a failed write leaves an earlier file
// as it was. `write` must have closed the staged file by then.
bool extblock_manager_t::replace_file(const std::string& path,
                                      const std::function<bool(const std::string& staged)>& write) {
  const std::string staged = make_temp_path(m_home + "/temporary");
  if (staged.empty()) return CacheFailed("Error: generate temporary path");
  if (write(staged)) {
    if (rename_file(staged, path)) return true;
    CacheLog(LOG_INFO, "Error: failed to rename from %s to %s", staged.c_str(), path.c_str());
  }
  std::error_code error;
  // The error is ignored, as `write` may have failed before it made the file. Leftovers are dealt
  // with at the next start.
  std::filesystem::remove(staged, error);
  return false;
}

std::optional<int64_t> extblock_manager_t::get_file_size(const std::string& id) const {
  const std::string content = content_path(id);
  const auto& parser = m_parser->size_file_parser();
  fszfile_t file = parser.allocate_file(SizeFileOf(content));
  // The test for an empty content must come first: for a refused id, the path made above lies
  // outside the cache.
  if (!content.empty() && parser.load(file)) return file.get_size();
  CacheLog(LOG_INFO, "failed to load fszfile %s", content.c_str());
  return std::nullopt;
}

// Replaces size and flag together, so a caller must pass both even to change one. It needs the
// parser that initialize has set, but not ECIS_READY.
bool extblock_manager_t::set_file_size(const std::string& id, int64_t size, int8_t flag) {
  const std::string content = content_path(id);
  if (content.empty()) return false;
  m_tasks.wait();  // they may be removing this very directory
  if (!create_directory(content)) {
    return CacheFailed("Error: failed to create directory %s for set_file_size", content.c_str());
  }
  if (!is_directory(content)) return CacheFailed("Error: %s is not directory", content.c_str());
  return replace_file(SizeFileOf(content), [&](const std::string& staged) {
    const auto& parser = m_parser->size_file_parser();
    fszfile_t file = parser.allocate_file(staged);
    file.set_size(size);
    file.set_flag(flag);
    return parser.save(file);
  });
}

std::string extblock_manager_t::get_versions(const std::string& id) const {
  const std::string content = content_path(id);
  return content.empty() ? "" : ReadWholeFile(VersionsFileOf(content)).value_or("");
}

bool extblock_manager_t::set_versions(const std::string& id, const std::string& text) {
  m_tasks.wait();  // they may be removing the directory
  if (!create_file_dir(id)) return false;
  // create_file_dir has refused bad ids, so content_path can't be empty here.
  return replace_file(VersionsFileOf(content_path(id)), [&](const std::string& staged) {
    std::ofstream file(staged, std::ios::binary);
    file << text;
    file.close();
    // Stream errors persist, so this one test after the close covers opening, writing and
    // flushing.
    return !file.fail();
  });
}

// Doesn't wait for the tasks, so a removal queued earlier may still take the directory away;
// set_versions waits before it calls this.
bool extblock_manager_t::create_file_dir(const std::string& id) {
  const std::string content = content_path(id);
  if (content.empty() || !create_directory(content)) return false;
  return is_directory(content) ||
         CacheFailed("Warning: %s exists, but NOT a directory", content.c_str());
}

// Tells only that the file exists. load_block may still refuse it, for example when the checksum
// is wrong.
bool extblock_manager_t::has_block(const std::string& file, int32_t index) const {
  return is_regular_file(stored_path(file, std::to_string(index)));
}

bool extblock_manager_t::has_blocks(const std::string& file) const {
  std::error_code error;
  // Skips the cache's own description files and stops at the first other entry. An error, such as
  // a missing directory, turns the iterator into the end, so the answer is then false.
  std::filesystem::directory_iterator entry(content_path(file), error);
  while (entry != std::filesystem::directory_iterator() && is_description(entry->path().native()))
    entry.increment(error);
  return entry != std::filesystem::directory_iterator();
}

std::string extblock_manager_t::get_file_path(const std::string& stream,
                                              const std::string& segment) const {
  if (m_state == ECIS_READY) return stored_path(stream, segment);
  CacheLog(LOG_INFO, "load_buffer dont init");
  return {};
}

std::string extblock_manager_t::get_cached_files(const std::string& stream) const {
  const std::string content = content_path(stream);
  return content.empty() ? "" : mv_list_dir_files(content);
}

// True means that the removal is queued, not done. Later saves to this content wait for it.
bool extblock_manager_t::clean_file(const std::string& id) {
  const std::string content = content_path(id);
  if (content.empty()) return false;
  m_tasks.push(std::make_unique<recycle_task>(content));
  return true;
}

// Unlike clean_file, this runs on the caller's thread and returns after the visit.
void extblock_manager_t::clear_cached_files() {
  remove_visitor visitor;
  visit(*this, visitor, m_using, 2);
}

bool extblock_manager_t::merge(const std::string& file, const std::string& destination) {
  const std::string content = content_path(file);
  m_tasks.wait();  // the first clears the folder where files are written
  // Held from the test for `destination` to the rename, so that two merges can't both find the
  // name free.
  const std::scoped_lock lock(m_merge_lock);
  if (!is_directory(content)) {
    return CacheFailed("Warning: %s is not directory", content.c_str());
  }
  if (file_exists(destination)) {
    return CacheFailed("Warning: file %s exists", destination.c_str());
  }
  const auto& parser = m_parser->size_file_parser();
  fszfile_t size = parser.allocate_file(SizeFileOf(content));
  if (!parser.load(size)) return false;
  // The flag 1 comes from save_buffer, whose size is a sum of segments and says nothing of
  // numbered blocks.
  if (size.get_flag() == 1) {
    return CacheFailed("Warning: file %s is hls, dont support merge", content.c_str());
  }
  return replace_file(destination, [&](const std::string& staged) {
    std::ofstream merged(staged, std::ios::binary);
    merge_visitor visitor(*m_bfparser, merged, size.get_size());
    // A size of two and a half blocks asks for 0, 1 and 2, and a size of 0 gives an empty file.
    // The first block that fails ends the merge, and replace_file drops the partial result.
    for (int64_t index = 0; index * m_block_size < size.get_size(); ++index) {
      if (!m_running || !visitor.action_on_file(content + "/" + std::to_string(index))) {
        return false;
      }
    }
    merged.close();
    return !merged.fail();
  });
}
