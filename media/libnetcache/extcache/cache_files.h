#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "media/libnetcache/extcache/basic_file.h"
#include "media/libnetcache/extcache/memory_block.h"

// A content's ".filesize".
class fszfile_t : public basic_file {
 public:
  using basic_file::basic_file;
  std::string_view name() const override { return "mirvocachefilsiz"; }
  int32_t version() const override { return 2; }
  int32_t kind() const override { return 25; }

  bool load_header() { return load_fields(m_fields); }
  bool save_header() { return save_fields(m_fields); }

  int64_t get_size() const { return m_fields.size; }
  void set_size(int64_t size) { m_fields.size = size; }
  // 0: the size of a whole media file; 1: of the saved segments of a stream.
  int8_t get_flag() const { return m_fields.flag; }
  void set_flag(int8_t flag) { m_fields.flag = flag; }

 private:
  struct [[gnu::packed]] {
    int64_t size = 0;
    int8_t flag = 0;
  } m_fields;
  static_assert(kHeaderSize<decltype(m_fields)> == 49);
};

// The cache home's ".version".
class verfile_t : public basic_file {
 public:
  using basic_file::basic_file;
  std::string_view name() const override { return "mirvocacheversin"; }
  int32_t version() const override { return 2; }
  int32_t kind() const override { return 44; }

  bool load_header() { return load_fields(m_block_size); }
  bool save_header() { return save_fields(m_block_size); }

  int32_t get_value() const { return m_block_size; }
  void set_value(int32_t block_size) { m_block_size = block_size; }

 private:
  int32_t m_block_size = 0;
  static_assert(kHeaderSize<decltype(m_block_size)> == 44);
};

enum file_variant_t : int8_t { VARIANT_BLOCK, VARIANT_SEGMENT };

// A stored block or segment: its bytes, the body, follow the header.
class blk_parser_v1_t : public basic_file {
 public:
  static constexpr int32_t kBodyStart = 201;

  using basic_file::basic_file;
  std::string_view name() const override { return "mirvocacheblockz"; }
  int32_t version() const override { return 2; }
  int32_t kind() const override { return 73; }

  bool load_header();
  bool save_header() { return save_fields(m_fields); }

  int32_t get_body_size() const { return m_fields.body_size; }
  void set_body_size(int32_t size);
  file_variant_t get_variant() const { return m_fields.variant; }
  void set_variant(file_variant_t variant) { m_fields.variant = variant; }
  // 10 for advertisements, else 1 or 0.
  void set_importance_level(int32_t level) { m_fields.importance_level = level; }
  // Of a block: its place in the media file and the pages that are filled.
  void set_block_offset(int64_t offset) { m_fields.block_offset = offset; }
  // Whether the file is named by the number of the block that it holds.
  bool is_in_its_place() const;
  const MVBlock::Bitmap& get_bitmap() const { return m_fields.bitmap; }
  void set_bitmap(const MVBlock::Bitmap& bitmap) { m_fields.bitmap = bitmap; }
  // Of a segment.
  int32_t get_slice_number() const { return m_fields.slice_number; }
  void set_slice_number(int32_t number) { m_fields.slice_number = number; }

  // The body goes in chunks, from its start. The header has the checksum: load it before, save it
  // after them.
  bool prepare_body();
  bool load_body_chunk(std::span<uint8_t> chunk);
  bool check_body() const;
  bool save_body_chunk(std::span<const uint8_t> chunk);
  void finish_body_save();

 private:
  struct [[gnu::packed]] {
    int32_t importance_level = 0;
    int32_t body_size = 0;
    int64_t block_offset = 0;
    int64_t reserved = 0;
    uint32_t crc = 0;
    file_variant_t variant = VARIANT_BLOCK;
    int32_t slice_number = 0;
    MVBlock::Bitmap bitmap{};
  } m_fields;
  static_assert(kHeaderSize<decltype(m_fields)> == kBodyStart);
  uint32_t m_crc = 0;  // of the chunks so far
};
