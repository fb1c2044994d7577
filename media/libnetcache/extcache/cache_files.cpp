/*
 * Moves the body of a stored block or segment between the file and memory, keeping a running
 * CRC-32 in m_crc that prepare_body resets. After the chunks, check_body compares the sum with the
 * one load_header has put in m_fields, while finish_body_save puts it there for save_header to
 * write.
 */
#include "media/libnetcache/extcache/cache_files.h"

#include "media/libnetcache/extcache/checksum.h"
#include "media/libnetcache/extcache/file_system.h"
#include "media/libnetcache/tools/cache_log.h"

bool blk_parser_v1_t::load_header() {
  if (!load_fields(m_fields)) return false;
  // Memory is taken for no more than the file holds.
  if (file_size(m_path) != int64_t{kBodyStart} + get_body_size()) return false;
  CacheLog(LOG_INFO, "blk_parser_v1_t load_header body size :%d", get_body_size());
  return true;
}

// Block 3 starts at 3 * kSize, so its path must end with "/3"; the slash keeps a file named 13
// from matching.
bool blk_parser_v1_t::is_in_its_place() const {
  return m_path.ends_with('/' + std::to_string(m_fields.block_offset / MVBlock::kSize));
}

void blk_parser_v1_t::set_body_size(int32_t size) {
  m_fields.body_size = size;
  CacheLog(LOG_INFO, "blk_parser_v1_t set_body_size :%d", size);
}

bool blk_parser_v1_t::prepare_body() {
  mv_crc32_init(m_crc);
  return !m_file.seekg(kBodyStart).fail();
}

bool blk_parser_v1_t::load_body_chunk(std::span<uint8_t> chunk) {
  if (!read(chunk)) {
    return CacheFailed("blk_parser_v1_t load_body_chunk got(%td), request(%zu)", m_file.gcount(),
                       chunk.size());
  }
  mv_crc32_update(m_crc, chunk.data(), chunk.size());
  return true;
}

bool blk_parser_v1_t::check_body() const { return mv_crc32_final(m_crc) == m_fields.crc; }

bool blk_parser_v1_t::save_body_chunk(std::span<const uint8_t> chunk) {
  mv_crc32_update(m_crc, chunk.data(), chunk.size());
  return write(chunk);
}

void blk_parser_v1_t::finish_body_save() { m_fields.crc = mv_crc32_final(m_crc); }
