/*
 * Carries one connection over a socket, directly or through a TLS stream laid over that same
 * socket. Whether mTls is set decides the way for connecting, reading and writing, so use_tls has
 * to come first. All three return at once and report through their handlers.
 */
#include "daemon/net/tcp_link.h"

#include <atomic>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>

namespace mxget {
namespace {

namespace ssl = boost::asio::ssl;

// Made once, as reading the authorities takes long, and never destroyed.
ssl::context& ClientContext() {
  static ssl::context* const context = [] {
    auto* const made = new ssl::context(ssl::context::tls_client);
    boost::system::error_code ignored;  // without authorities every check fails
    made->set_default_verify_paths(ignored);
    made->set_verify_mode(ssl::verify_peer);
    SSL_CTX_set_min_proto_version(made->native_handle(), TLS1_2_VERSION);
    return made;
  }();
  return *context;
}

// Atomic, so that links made on different threads get different numbers. The first is 1.
std::atomic<unsigned> gLastId{0};

}  // namespace

struct tcp_link::Tls : ssl::stream<tcp::socket&> {
  using stream::stream;
};

tcp_link::tcp_link(boost::asio::io_context& service) : mId(++gLastId), mSocket(service) {}
// Defined here, where Tls is complete, as the unique_ptr needs that to delete it.
tcp_link::~tcp_link() = default;

void tcp_link::use_tls(const std::string& host) {
  mTls = std::make_unique<Tls>(mSocket, ClientContext());
  mTls->set_verify_callback(ssl::host_name_verification(host));
  error_code isName;
  boost::asio::ip::make_address(host, isName);
  // Server name indication is meant for names, so an IP address, which make_address can read, is
  // not sent.
  if (isName) SSL_set_tlsext_host_name(mTls->native_handle(), host.c_str());
}

void tcp_link::connect(const tcp::endpoint& peer, std::function<void(const error_code&)> done) {
  mSocket.async_connect(peer, [this, done = std::move(done)](const error_code& error) {
    if (error || !mTls) return done(error);
    mTls->async_handshake(ssl::stream_base::client, done);
  });
}

void tcp_link::write(const std::vector<boost::asio::const_buffer>& bytes, Transferred done) {
  // Only the descriptions of the buffers are copied. The memory behind them must stay until `done`
  // runs.
  if (mTls) return boost::asio::async_write(*mTls, bytes, std::move(done));
  boost::asio::async_write(mSocket, bytes, std::move(done));
}

void tcp_link::read(boost::asio::mutable_buffer room, Transferred done) {
  if (mTls) return mTls->async_read_some(room, std::move(done));
  mSocket.async_read_some(room, std::move(done));
}

void tcp_link::close() {
  // Closing ends pending operations with an error, so their handlers still run afterwards.
  error_code ignored;
  mSocket.close(ignored);
}

}  // namespace mxget
