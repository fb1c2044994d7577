#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace mxget {

/// One TCP connection, plain or under TLS. It must live until its handlers have run.
class tcp_link {
 public:
  using error_code = boost::system::error_code;
  using tcp = boost::asio::ip::tcp;
  using Transferred = std::function<void(const error_code&, size_t)>;

  explicit tcp_link(boost::asio::io_context& service);
  ~tcp_link();

  /// To be called before connecting. The peer must then show a certificate for this name or
  /// address from an authority that the system trusts.
  void use_tls(const std::string& host);

  /// Done once the peer is connected and, with TLS, checked.
  void connect(const tcp::endpoint& peer, std::function<void(const error_code&)> done);
  void write(const std::vector<boost::asio::const_buffer>& bytes, Transferred done);
  /// Done as soon as there is anything.
  void read(boost::asio::mutable_buffer room, Transferred done);
  void close();

  tcp::socket& socket() { return mSocket; }
  /// Tells the links of one log apart.
  unsigned id() const { return mId; }

 private:
  struct Tls;

  const unsigned mId;
  tcp::socket mSocket;
  std::unique_ptr<Tls> mTls;
};

}  // namespace mxget
