#include "daemon/net/dns_resolver.h"

#include <utility>

namespace mxget {

int dns_resolver::init(std::vector<std::string>&) {
  name("dns_resolver");
  state(INITIALIZING);
  boost::asio::io_service* const service = m_pool ? m_pool->get_io_service() : nullptr;
  if (!service) return -1;
  const std::scoped_lock lock(m_lock);
  m_resolver.emplace(*service);
  state(INITIALIZED);
  return 0;
}

int dns_resolver::start() {
  state(STARTED);
  return 0;
}

int dns_resolver::stop(int) {
  const std::scoped_lock lock(m_lock);
  if (m_resolver) m_resolver->cancel();
  state(STOPPED);
  return 0;
}

int dns_resolver::fini() {
  const std::scoped_lock lock(m_lock);
  m_resolver.reset();
  state(FINISHED);
  return 0;
}

int dns_resolver::resolve(const std::string& host, uint16_t port, Callback callback) {
  const std::scoped_lock lock(m_lock);
  if (!m_resolver || host.empty()) return -1;
  m_resolver->async_resolve(host, std::to_string(port), std::move(callback));
  return 0;
}

}  // namespace mxget
