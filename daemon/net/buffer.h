#pragma once

#include <boost/asio/streambuf.hpp>
#include <cstdint>
#include <list>
#include <memory>
#include <string_view>

namespace mxget {

/// Leaves new bytes as they are: a read is about to fill them.
template <class T>
struct unfilled_allocator : std::allocator<T> {
  void construct(T*) {}
};

class buffer;
using buffer_ptr = std::shared_ptr<buffer>;
using buffer_list = std::list<buffer_ptr>;

/// Bytes that travel through the daemon, and the range of a segment that they stand for.
class buffer : public boost::asio::basic_streambuf<unfilled_allocator<char>> {
 public:
  enum Status : int { MISSING = 0, IN_MEMORY = 1, STORED = 2 };

  buffer() = default;
  buffer(int64_t first, int64_t last, int status) : start(first), end(last), mStatus(status) {}
  explicit buffer(std::string_view bytes) { append(bytes); }

  /// A copy of the first `n` bytes; null when `n` is 0 or there are fewer.
  static buffer_ptr clone(const buffer& src, size_t n);
  /// Keeps the first `n` bytes and returns the rest; null when `n` is 0 or there is no rest.
  buffer_ptr split(size_t n);

  /// The readable bytes, until the buffer is next changed.
  std::string_view view() const { return {gptr(), size()}; }
  void append(std::string_view bytes);
  bool exceed_max_buf() const { return false; }

  int status() const { return mStatus; }
  void status(int status) { mStatus = status; }

  int64_t start = 0;
  int64_t end = 0;     // inclusive
  bool saved = false;  // the bytes have been written to the swap file

 private:
  int mStatus = MISSING;
};

}  // namespace mxget
