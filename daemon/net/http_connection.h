#pragma once

#include <atomic>
#include <boost/asio/io_service.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "daemon/net/buffer.h"
#include "daemon/net/http_parser.h"
#include "daemon/net/http_status.h"
#include "daemon/net/mxget_error.h"
#include "daemon/net/tcp_link.h"

namespace mxget {

class http_connection;
using http_connection_ptr = std::shared_ptr<http_connection>;

/// One HTTP exchange over one TCP connection, as a client or as a server.
///
/// Lives in a shared pointer, which every pending operation holds. All calls and callbacks belong
/// to the thread of the io_service; only `close` with `async` is for others. No callback runs
/// inside the call that starts the exchange, and none after `close`.
class http_connection : public std::enable_shared_from_this<http_connection>, public http_exchange {
 public:
  using error_code = boost::system::error_code;
  using tcp = boost::asio::ip::tcp;
  using callback_t = std::function<void(const error_code&, http_connection_ptr)>;
  using write_callback_t = std::function<void(const error_code&, size_t, http_connection_ptr)>;
  using buffer_queue = std::deque<buffer_ptr>;
  using header_map = std::map<std::string, std::string>;
  using header_list = std::vector<std::pair<std::string, std::string>>;

  /// A client. `on_connect` hears of each connection that opens, or could_not_resolve or
  /// could_not_connect. `on_data` hears of the finished answer or of any other error, and before
  /// that, unless `whole_body` is set, of each piece of the body. An answer that has no length may
  /// finish without a new piece.
  http_connection(boost::asio::io_service& service, bool whole_body, callback_t on_connect,
                  callback_t on_data, std::shared_ptr<http_parser> parser);
  /// A server. `on_data` queues the answer, or closes the connection when it has none.
  http_connection(boost::asio::io_service& service, callback_t on_data,
                  write_callback_t on_write_completed, std::shared_ptr<http_parser> parser,
                  bool whole_body);
  virtual ~http_connection() = default;

  /// Not positive: no limit.
  void connect_timeout(int seconds) { connect_timeout_ = std::chrono::seconds(seconds); }
  void idle_timeout(int seconds) { idle_timeout_ = std::chrono::seconds(seconds); }
  /// Whether `connect` speaks TLS. Unless told, it does on port 443.
  void secure(bool on) { mSecure = on; }

  /// Neither starts writing. -1 when there is nothing to append.
  int send_queue_append(buffer_ptr data);
  int send_queue_append(const buffer_queue& data);

  /// Queues a GET of this http or https URL and connects. -1, without a callback, for a URL that
  /// is of no use.
  int request_url(const std::string& url, header_map headers = {});
  /// Connects, in two attempts at most, and sends the queue. Names go to the process's
  /// dns_resolver. -1 for an empty host, port 0, or a local address that cannot be bound.
  virtual int connect(const std::string& host, uint16_t port,
                      const boost::asio::ip::address& local_address = {});
  /// A server begins to read the request from `socket()`.
  virtual int start();
  /// A server sends its queue and closes; it does so by itself after `on_data`.
  int initiate_delivery();
  /// Without `force` the socket stays open until the connection is destroyed. -1 when closed.
  virtual int close(bool force, bool async);
  /// Makes it fit for another exchange, with the same callbacks and time-outs.
  virtual void reset();

  tcp::socket& socket() { return socket_->socket(); }
  /// The address of the latest attempt; empty before the first.
  std::string getaddr() const { return mAddress; }
  /// Whether the last attempt found the machine, but no server that listens.
  bool was_refused() const { return mWasRefused; }
  const buffer_queue& send_queue() const { return send_queue_; }
  /// Where the answer to `request_url` sends its reader; empty when nowhere.
  std::string location() const;

  // These append to `out` and return 0, or -1 for input that is missing or holds a line end.
  static int assemble_http_request_pkt(buffer_queue& out, const std::string& method,
                                       const std::string& path, const std::string& host,
                                       uint16_t port, header_map& headers, bool keep_alive,
                                       const buffer_ptr& body);
  static int assemble_http_packet(buffer_queue& out, const std::string& start_line,
                                  const header_map& headers, const buffer_ptr& body);
  static int assemble_http_response_pkt(buffer_queue& out, http_status_code_t code,
                                        const header_list& headers, bool keep_alive,
                                        const buffer_ptr& body);

  const std::shared_ptr<http_parser> parser_;  // without one, every answer is invalid
  bool follow_redirects_ = false;              // 301 and 302

 protected:
  virtual void handle_resolve(const error_code& error, const tcp::resolver::results_type& results);
  virtual void handle_timeout(const error_code& error, std::chrono::milliseconds period);
  virtual void handle_connect(const error_code& error, unsigned socket_id);
  virtual void handle_write(const error_code& error, size_t bytes);
  virtual void handle_write_completed(const error_code& error, size_t bytes);
  virtual void handle_read(const error_code& error, size_t bytes);
  /// The one way to the owner.
  virtual void callback(const error_code& error);
  virtual bool perform_url_redirection();

 private:
  using Clock = std::chrono::steady_clock;
  using Handler = void (http_connection::*)(const error_code&, size_t);

  int initiate_connection();
  int connect_i(const tcp::endpoint& endpoint);
  void replace_socket();
  error_code bind_local_address();
  void arm_timer(std::chrono::milliseconds period);
  void handle_connection_idle_timeout();

  tcp_link::Transferred completion(Handler handler, buffer_queue in_use);
  void write_queue(Handler handler);
  void read_more();
  void log_first_bytes() const;
  bool consume_input();
  void handle_end_of_input();
  void break_off(const error_code& error);
  void deliver_pieces();
  void deliver_message();
  void fail(const error_code& error);
  bool is_over() const { return closed_ || should_close_sock_; }

  boost::asio::io_service& io_service_;
  const bool server_side_;
  callback_t on_data_;
  callback_t on_connect_;
  write_callback_t on_write_completed_;

  std::shared_ptr<tcp_link> socket_ = std::make_shared<tcp_link>(io_service_);  // of this attempt
  buffer_ptr recv_buf_ = std::make_shared<buffer>();
  buffer_queue send_queue_;  // a client keeps it for the next attempt
  int64_t bytes_received_ = 0;
  bool no_data_yet_ = true;
  bool mDelivering = false;
  std::atomic<bool> closed_ = false;

  boost::asio::steady_timer timer_{io_service_};
  std::optional<Clock::time_point> connect_since_;  // while connecting
  std::optional<Clock::time_point> active_since_;   // while connected
  std::chrono::seconds idle_timeout_{0};
  std::chrono::seconds connect_timeout_{0};

  std::string mUrl;
  std::string host_;
  uint16_t port_ = 0;
  std::optional<bool> mSecure;
  boost::asio::ip::address local_address_;
  std::deque<tcp::endpoint> endpoints_;
  size_t next_endpoint_ = 0;
  std::string mAddress;
  bool mWasRefused = false;
  int attempts_ = 0;
  int redirects_ = 0;
  static constexpr int max_attempts_ = 2;
  static constexpr int max_redirects_ = 5;
  static constexpr int max_request_size_ = 64 * 1024;
};

}  // namespace mxget
