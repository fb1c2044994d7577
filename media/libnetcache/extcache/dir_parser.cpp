/*
 * Fills a block or segment from an opened file, or writes one, by calling the steps of
 * blk_parser_v1_t in the order it needs, and finds the layout for a version number. What was read
 * counts only once its checksum agrees.
 */
#include "media/libnetcache/extcache/dir_parser.h"

#include <algorithm>
#include <array>
#include <limits>

#include "media/libnetcache/tools/cache_log.h"

bool block_file_parser_t::load(blk_parser_v1_t& file, MVBlock& block) const {
  // The header goes first, as the tests after it read its fields.
  if (!file.load_header() || file.get_variant() != VARIANT_BLOCK || !file.is_in_its_place() ||
      !file.prepare_body()) {
    return false;
  }
  if (!file.load_body_chunk(block.getBuffer()) || !file.check_body()) return false;
  // Set last: after a failed read or checksum the buffer may hold bytes, but no page is marked as
  // filled.
  block.setBitmap(file.get_bitmap());
  return true;
}

bool block_file_parser_t::load(blk_parser_v1_t& file, std::vector<uint8_t>& segment) const {
  if (!file.load_header() || file.get_variant() != VARIANT_SEGMENT) return false;
  CacheLog(LOG_INFO, "blk_parser_v1_t copy chunk size (%d, %zu)", file.get_body_size(),
           segment.size());
  // load_header has compared this size with the file's length, so a damaged header can't ask for a
  // huge buffer.
  segment.resize(file.get_body_size());
  const bool loaded = (file.prepare_body() && file.load_body_chunk(segment)) ||
                      CacheFailed("blk_parser_v1_t load_body_chunk failure");
  const bool valid = loaded && file.check_body();
  if (!valid) segment.clear();
  CacheLog(LOG_INFO, "blk_parser_v1_t set chunk size (%zu)", segment.size());
  return valid;
}

bool block_file_parser_t::save(blk_parser_v1_t& file, const MVBlock& block) const {
  file.set_variant(VARIANT_BLOCK);
  file.set_body_size(MVBlock::kSize);
  file.set_bitmap(block.getBitmap());
  // In one piece: the stream makes a system call of each chunk that is as long as a page.
  if (!file.prepare_body() || !file.save_body_chunk(block.getBytes())) return false;
  file.finish_body_save();
  return file.save_header();
}

bool block_file_parser_t::save(blk_parser_v1_t& file, std::span<const uint8_t> segment) const {
  // The header keeps the size in 32 bits, so 2^31 bytes or more are refused before anything is
  // written.
  if (segment.size() > std::numeric_limits<int32_t>::max()) return false;
  file.set_variant(VARIANT_SEGMENT);
  file.set_body_size(static_cast<int32_t>(segment.size()));
  if (!file.prepare_body() || !file.save_body_chunk(segment)) return false;
  file.finish_body_save();
  return file.save_header();
}

const dir_parser_v2_t* parser_manager_t::find_dir_parser(int32_t version) {
  // Static, so that the returned pointer stays valid. Version 2 finds the one entry, version 3
  // gives null.
  static constexpr std::array<dir_parser_v2_t, 1> parsers{};
  const auto found = std::ranges::find(parsers, version, &dir_parser_v2_t::version);
  return found != parsers.end() ? &*found : nullptr;
}
