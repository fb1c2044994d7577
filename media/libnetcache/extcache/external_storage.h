#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "media/libnetcache/extcache/extblock_manager.h"

// How loaders reach the disk cache in one folder. Until initPool succeeds and after finalizePool,
// nothing is found and nothing is kept. These two must not overlap other calls; any thread may make
// the others. What they do is told with extblock_manager_t.
class external_storage_t {
 public:
  bool initPool(const std::string& home, int64_t total_size);
  void finalizePool() { m_blk_mgr.reset(); }
  bool hasPool() const { return m_blk_mgr != nullptr; }
  // Right after initPool nothing is found or kept yet.
  void waitUntilReady(std::chrono::milliseconds limit) const {
    if (m_blk_mgr) m_blk_mgr->wait_until_ready(limit);
  }

  bool hasBlock(const std::string& file, int32_t index) const {
    return m_blk_mgr && m_blk_mgr->has_block(file, index);
  }
  bool hasBlocks(const std::string& file) const { return m_blk_mgr && m_blk_mgr->has_blocks(file); }
  bool loadBlock(const std::string& file, int32_t index, MVBlock& block) const {
    return m_blk_mgr && m_blk_mgr->load_block(block, file, index);
  }
  bool saveBlock(const std::string& file, int32_t index, const MVBlock& block,
                 int32_t importance_level, int64_t block_offset) {
    return m_blk_mgr && m_blk_mgr->save_block(block, file, index, importance_level, block_offset);
  }

  bool loadBuffer(const std::string& stream, const std::string& segment, int32_t slice_number,
                  std::vector<uint8_t>& data) const {
    return m_blk_mgr && m_blk_mgr->load_buffer(data, stream, segment, slice_number);
  }
  bool saveBuffer(const std::string& stream, const std::string& segment, int32_t slice_number,
                  std::span<const uint8_t> data, int32_t tag) {
    return m_blk_mgr && m_blk_mgr->save_buffer(data, stream, segment, slice_number, tag);
  }
  std::string getFilePath(const std::string& stream, const std::string& segment) const;
  std::string getCachedFiles(const std::string& stream) const {
    return m_blk_mgr ? m_blk_mgr->get_cached_files(stream) : "";
  }

  bool createFileDir(const std::string& file) {
    return m_blk_mgr && m_blk_mgr->create_file_dir(file);
  }
  std::optional<int64_t> getFileSize(const std::string& file) const {
    return m_blk_mgr ? m_blk_mgr->get_file_size(file) : std::nullopt;
  }
  bool setFileSize(const std::string& file, int64_t size) {
    return m_blk_mgr && m_blk_mgr->set_file_size(file, size, 0);
  }

  // What FileVersions knows of a file. It is kept beside the size.
  std::string getVersions(const std::string& file) const {
    return m_blk_mgr ? m_blk_mgr->get_versions(file) : "";
  }
  bool setVersions(const std::string& file, const std::string& text) {
    return m_blk_mgr && m_blk_mgr->set_versions(file, text);
  }

  bool merge(const std::string& file, const std::string& destination);
  bool cleanFile(const std::string& file) { return m_blk_mgr && m_blk_mgr->clean_file(file); }
  void clearCachedFiles();

 private:
  std::unique_ptr<extblock_manager_t> m_blk_mgr;
};
