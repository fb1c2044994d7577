// The life of a connection, and its reading and writing.

#include "daemon/net/http_connection.h"

#include <algorithm>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/error.hpp>

#include "common/osal/log_text.h"
#include "common/xo/runtime/log_manager.h"
#include "daemon/net/libcurl_get.h"

namespace mxget {
namespace {

using xo::common::LM_DEBUG;
using xo::common::LM_INFO;
using xo::common::logger;

// What one read may bring, and so what one write of the swap file takes: few system calls, and
// still within the processor's cache.
constexpr size_t kReadSize = 256 << 10;
constexpr std::chrono::milliseconds kServerCheckPeriod(100);

}  // namespace

http_connection::http_connection(boost::asio::io_service& service, bool whole_body,
                                 callback_t on_connect, callback_t on_data,
                                 std::shared_ptr<http_parser> parser)
    : parser_(std::move(parser)),
      io_service_(service),
      server_side_(false),
      on_data_(std::move(on_data)),
      on_connect_(std::move(on_connect)) {
  whole_body_ = whole_body;
}

http_connection::http_connection(boost::asio::io_service& service, callback_t on_data,
                                 write_callback_t on_write_completed,
                                 std::shared_ptr<http_parser> parser, bool whole_body)
    : parser_(std::move(parser)),
      io_service_(service),
      server_side_(true),
      on_data_(std::move(on_data)),
      on_write_completed_(std::move(on_write_completed)) {
  whole_body_ = whole_body;
}

int http_connection::start() {
  if (closed_) return -1;
  active_since_ = Clock::now();
  read_more();
  arm_timer(kServerCheckPeriod);
  return 0;
}

int http_connection::close(bool force, bool async) {
  if (closed_) return -1;
  logger().log(LM_DEBUG, "http_connection1::close force %d async %d\n", force, async);
  const auto self = shared_from_this();  // the callbacks may be its last holders
  if (async) {
    boost::asio::post(io_service_, [self, force] { self->close(force, false); });
    return 0;
  }
  logger().log(LM_DEBUG, "http_connection2::close force %d async %d\n", force, async);
  closed_ = true;
  idle_timeout_ = connect_timeout_ = {};
  active_since_ = connect_since_ = std::nullopt;
  timer_.cancel();
  on_data_ = nullptr;
  on_connect_ = nullptr;
  on_write_completed_ = nullptr;
  if (force) socket_->close();
  return 0;
}

void http_connection::reset() {
  replace_socket();
  host_.clear();
  port_ = 0;
  mSecure.reset();
  endpoints_.clear();
  attempts_ = 0;
  closed_ = body_pending_ = should_close_sock_ = keep_alive_ = mDelivering = false;
  no_data_yet_ = true;
  bytes_received_ = 0;
  if (parser_) parser_->reset();
  send_queue_.clear();
  recv_buf_ = std::make_shared<buffer>();
  active_since_ = connect_since_ = std::nullopt;
}

void http_connection::callback(const error_code& error) {
  logger().log(LM_DEBUG, "http_connection::callback err %d msg %s\n", error.value(),
               error.message().c_str());
  const bool aboutConnecting =
      error == could_not_resolve || error == could_not_connect || error == conn_timeout;
  // A copy, as the owner may close the connection, which drops the callbacks.
  const callback_t owner = aboutConnecting && !server_side_ ? on_connect_ : on_data_;
  if (owner) owner(error, shared_from_this());
  if (should_close_sock_) close(/*force=*/true, /*async=*/false);
}

void http_connection::fail(const error_code& error) {
  should_close_sock_ = true;
  callback(error);
}

// Keeps all alive that the operation uses. That of an attempt given up ends without effect.
tcp_link::Transferred http_connection::completion(Handler handler, buffer_queue in_use) {
  return [self = shared_from_this(), link = socket_, handler, in_use = std::move(in_use)](
             const error_code& error, size_t bytes) {
    if (link == self->socket_) std::invoke(handler, self, error, bytes);
  };
}

int http_connection::send_queue_append(buffer_ptr data) {
  if (!data) return -1;
  send_queue_.push_back(std::move(data));
  return 0;
}

int http_connection::send_queue_append(const buffer_queue& data) {
  for (const buffer_ptr& each : data) send_queue_append(each);
  return data.empty() ? -1 : 0;
}

int http_connection::initiate_delivery() {
  if (send_queue_.empty() || is_over() || std::exchange(mDelivering, true)) return 0;
  write_queue(&http_connection::handle_write_completed);
  return 0;
}

void http_connection::write_queue(Handler handler) {
  std::vector<boost::asio::const_buffer> bytes;
  for (const buffer_ptr& each : send_queue_) bytes.push_back(each->data());
  socket_->write(bytes, completion(handler, send_queue_));
}

void http_connection::handle_write(const error_code& error, size_t bytes) {
  logger().log(LM_DEBUG, "http_connection::handle_write err %d msg %s bytes_transferred %u bytes\n",
               error.value(), error.message().c_str(), static_cast<unsigned>(bytes));
  if (error == boost::asio::error::operation_aborted || closed_) return;
  if (error) return fail(error);
  active_since_ = Clock::now();
  read_more();
}

void http_connection::handle_write_completed(const error_code& error, size_t bytes) {
  if (closed_) return;
  if (error) return fail(error);
  active_since_ = Clock::now();
  send_queue_.clear();
  if (const write_callback_t owner = on_write_completed_) owner(error, bytes, shared_from_this());
  should_close_sock_ = true;
  close(/*force=*/true, /*async=*/false);
}

void http_connection::read_more() {
  const size_t unused = kReadSize - std::min(kReadSize, recv_buf_->size());
  const auto room = recv_buf_->prepare(std::max<size_t>(unused, recv_chunk_));
  socket_->read(room, completion(&http_connection::handle_read, {recv_buf_}));
}

void http_connection::handle_read(const error_code& error, size_t bytes) {
  logger().log(LM_DEBUG,
               "[http_connection::handle_read] err %d msg %s bytes_transferred %u bytes\n",
               error.value(), error.message().c_str(), static_cast<unsigned>(bytes));
  recv_buf_->commit(bytes);
  if (bytes > 0 && bytes_received_ == 0) log_first_bytes();
  bytes_received_ += static_cast<int64_t>(bytes);
  no_data_yet_ = false;
  if (error == boost::asio::error::operation_aborted || closed_) return;
  // Many servers end TLS without a word.
  if (error == boost::asio::error::eof || error == boost::asio::ssl::error::stream_truncated) {
    return handle_end_of_input();
  }
  if (error) return break_off(error);
  const bool isTooLong = server_side_ ? bytes_received_ > max_request_size_
                                      : whole_body_ && bytes_received_ > kMaxWholeAnswer;
  if (isTooLong) return fail(invalid_response);
  active_since_ = Clock::now();
  if (consume_input()) read_more();
}

void http_connection::log_first_bytes() const {
  for (const buffer_ptr& sent : send_queue_) {
    logger().log(LM_INFO, "[http_connection::handle_read:send]%s\n",
                 BlankSecrets(sent->view()).c_str());
  }
  const std::string_view bytes = recv_buf_->view().substr(0, recv_chunk_);
  const std::string text = BlankSecrets(bytes.substr(0, bytes.find('\0')));
  logger().log(LM_INFO, "[http_connection::handle_read all data threadid=%x]%s\n", 0, text.c_str());
  const size_t headEnd = std::min(text.find("\n\n"), text.find("\r\n\r\n"));
  logger().log(LM_INFO, "[http_connection: response(%s header)] %s\n",
               headEnd == text.npos ? "partial" : "full", text.substr(0, headEnd).c_str());
}

// Feeds the parser for as long as it takes anything. True when it needs more from the peer.
bool http_connection::consume_input() {
  const std::shared_ptr<tcp_link> link = socket_;
  for (size_t before = 0; recv_buf_->size() > 0 && recv_buf_->size() != before;) {
    before = recv_buf_->size();
    if (!parser_ || bool(!parser_->consume(*this, recv_buf_))) {
      fail(invalid_response);
      return false;
    }
    if (parser_->is_finished()) {
      deliver_message();
      return false;
    }
    deliver_pieces();
    if (is_over() || link != socket_) return false;
  }
  return true;
}

void http_connection::handle_end_of_input() {
  if (parser_) parser_->end_of_input(*this, recv_buf_);
  if (parser_ && parser_->is_finished()) return deliver_message();
  break_off(boost::asio::error::eof);
}

// The owner gets what has come before it hears of the error.
void http_connection::break_off(const error_code& error) {
  if (parser_) {
    parser_->hand_over_rest(*this, recv_buf_);
    deliver_pieces();
  }
  if (!closed_) fail(error);
}

void http_connection::deliver_pieces() {
  if (std::exchange(body_pending_, false) && !parser_->body_pieces.empty()) callback({});
}

void http_connection::deliver_message() {
  if (perform_url_redirection()) return;
  callback({});
  if (server_side_) initiate_delivery();
}

}  // namespace mxget
