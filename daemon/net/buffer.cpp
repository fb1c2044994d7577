#include "daemon/net/buffer.h"

namespace mxget {

buffer_ptr buffer::clone(const buffer& src, size_t n) {
  if (n == 0 || n > src.size()) return nullptr;
  return std::make_shared<buffer>(src.view().substr(0, n));
}

buffer_ptr buffer::split(size_t n) {
  if (n == 0 || n >= size()) return nullptr;
  auto rest = std::make_shared<buffer>(view().substr(n));
  setp(gptr() + n, epptr());
  setg(eback(), gptr(), pptr());
  return rest;
}

void buffer::append(std::string_view bytes) {
  commit(bytes.copy(static_cast<char*>(prepare(bytes.size()).data()), bytes.size()));
}

}  // namespace mxget
