#include "media/libnetcache/extcache/basic_file.h"

#include <algorithm>
#include <bit>
#include <filesystem>
#include <system_error>

#include "media/libnetcache/extcache/checksum.h"
#include "media/libnetcache/tools/cache_log.h"

static_assert(std::endian::native == std::endian::little, "headers are written as they are");

namespace {
std::array<uint8_t, 16> DigestOf(std::span<const uint8_t> bytes) {
  mv_md5_t state;
  mv_md5_init(state);
  mv_md5_update(state, bytes.data(), bytes.size());
  return mv_md5_final(state);
}
}  // namespace

bool basic_file::open(std::ios::openmode mode) {
  // Opening a pipe would never return.
  if (std::error_code error; std::filesystem::is_fifo(m_path, error)) return false;
  m_file.open(m_path, mode | std::ios::binary);
  return m_file.is_open();
}

bool basic_file::close() {
  m_file.close();
  return !m_file.fail();
}

bool basic_file::read(std::span<uint8_t> bytes) {
  return !m_file.read(reinterpret_cast<char*>(bytes.data()), bytes.size()).fail();
}

bool basic_file::write(std::span<const uint8_t> bytes) {
  return !m_file.write(reinterpret_cast<const char*>(bytes.data()), bytes.size()).fail();
}

bool basic_file::load_header_data(std::span<uint8_t> header) {
  if (!CacheAssert(m_file.is_open(), __func__) || !read(header)) return false;
  std::array<uint8_t, kBasicSize> basic;
  save_basic(basic);
  return std::ranges::equal(header.first(kBasicSize), basic) &&
         std::ranges::equal(header.last(kDigestSize),
                            DigestOf(header.first(header.size() - kDigestSize)));
}

bool basic_file::save_header_data(std::span<uint8_t> header) {
  if (!CacheAssert(m_file.is_open(), __func__)) return false;
  save_basic(header);
  const auto digest = DigestOf(header.first(header.size() - kDigestSize));
  std::ranges::copy(digest, header.last(kDigestSize).begin());
  m_file.seekp(0);
  return write(header);
}

void basic_file::save_basic(std::span<uint8_t> header) const {
  const int32_t numbers[] = {version(), kind()};
  std::ranges::copy(name(), header.begin());
  memcpy(&header[name().size()], numbers, sizeof(numbers));
}
