#pragma once

#include <cstdint>
#include <ios>
#include <span>
#include <string>
#include <vector>

#include "media/libnetcache/extcache/cache_files.h"
#include "media/libnetcache/extcache/memory_block.h"

// For files that are a header only.
template <class File>
class header_file_parser_t {
 public:
  File allocate_file(const std::string& path) const { return File(path); }
  bool load(File& file) const { return file.open(std::ios::in) && file.load_header(); }
  bool save(File& file) const {
    return file.open(std::ios::out) && file.save_header() && file.close();
  }
};

// For stored blocks and segments.
class block_file_parser_t {
 public:
  blk_parser_v1_t allocate_file(const std::string& path) const { return blk_parser_v1_t(path); }

  bool prepare_load(blk_parser_v1_t& file) const { return file.open(std::ios::in); }
  // The record must be empty and stays so when the file is damaged or holds the other of the two.
  bool load(blk_parser_v1_t& file, MVBlock& block) const;
  bool load(blk_parser_v1_t& file, std::vector<uint8_t>& segment) const;

  // The file must exist and keeps the space that was taken for it.
  bool prepare_save(blk_parser_v1_t& file) const { return file.open(std::ios::in | std::ios::out); }
  bool save(blk_parser_v1_t& file, const MVBlock& block) const;
  bool save(blk_parser_v1_t& file, std::span<const uint8_t> segment) const;
  // False when the disk has refused a part.
  bool post_save(blk_parser_v1_t& file) const { return file.close(); }
};

// Layout 2 of a cache home.
class dir_parser_v2_t {
 public:
  int32_t version() const { return 2; }
  int32_t block_size() const { return MVBlock::kSize; }
  int32_t block_file_size() const { return blk_parser_v1_t::kBodyStart + block_size(); }

  const block_file_parser_t& block_file_parser() const { return m_block_files; }
  const header_file_parser_t<verfile_t>& version_file_parser() const { return m_version_files; }
  const header_file_parser_t<fszfile_t>& size_file_parser() const { return m_size_files; }

 private:
  block_file_parser_t m_block_files;
  header_file_parser_t<verfile_t> m_version_files;
  header_file_parser_t<fszfile_t> m_size_files;
};

// The layouts that are known. Their parsers live as long as the process. Any thread.
class parser_manager_t {
 public:
  // Null when there is none of this version.
  static const dir_parser_v2_t* find_dir_parser(int32_t version);
};
