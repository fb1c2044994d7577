#include "daemon/report/log_report_handler.h"

#include <boost/asio/post.hpp>
#include <utility>

namespace mac::svc::mxget {
namespace {

using Parser = ::mxget::http_response_parser;

constexpr size_t kMaxAnswer = 1 << 20;
constexpr size_t kReadSize = 4096;
constexpr auto kConnectFailed = &LogClientCbFuncTable::connect_failed;
constexpr auto kSendOk = &LogClientCbFuncTable::send_ok;
constexpr auto kSendFailed = &LogClientCbFuncTable::send_failed;

}  // namespace

int LogReportHandler::connect(const std::string& host, uint16_t port, Blocks request,
                              const LogClientCbFuncTable& callbacks) {
  mHost = host;
  mRequest = std::move(request);
  mCallbacks = callbacks;
  mDeadline.expires_after(mLimit);
  mDeadline.async_wait([self = shared_from_this()](const error_code& cancelled) {
    if (!cancelled) self->expire();
  });
  mResolver.async_resolve(host, std::to_string(port), tcp::resolver::address_configured,
                          std::bind_front(&LogReportHandler::handle_resolve, shared_from_this()));
  return 0;
}

// The pending step then fails, and with it the exchange.
void LogReportHandler::expire() {
  mExpired = true;
  mResolver.cancel();
  if (mLink) mLink->close();
}

void LogReportHandler::end(LogClientCbFuncTable::Callback LogClientCbFuncTable::*outcome) {
  mDeadline.cancel();
  if (const auto callback = std::exchange(mCallbacks, {}).*outcome) callback(shared_from_this());
}

void LogReportHandler::handle_resolve(const error_code& error,
                                      const tcp::resolver::results_type& results) {
  if (error) return end(kConnectFailed);
  for (const auto& result : results) mUntried.insert(mUntried.begin(), result.endpoint());
  connect_next();
}

void LogReportHandler::connect_next() {
  if (mExpired || mUntried.empty()) return end(kConnectFailed);
  mLink.emplace(mService);
  if (mSecure) mLink->use_tls(mHost);
  mLink->connect(mUntried.back(),
                 std::bind_front(&LogReportHandler::handle_connect, shared_from_this()));
  mUntried.pop_back();
}

void LogReportHandler::handle_connect(const error_code& error) {
  if (error) {
    // Not from within the handler of the link that is about to be replaced.
    boost::asio::post(mService, [self = shared_from_this()] { self->connect_next(); });
    return;
  }
  std::vector<boost::asio::const_buffer> bytes;
  for (const auto& block : mRequest) bytes.emplace_back(block.rd_ptr(), block.length());
  mLink->write(bytes, [self = shared_from_this()](const error_code& failure, size_t) {
    self->handle_write_request(failure);
  });
}

void LogReportHandler::handle_write_request(const error_code& error) {
  if (error) return end(kSendFailed);
  read(&LogReportHandler::handle_read_status_line);
}

void LogReportHandler::read(Step next) {
  if (mReceived > kMaxAnswer) return end(kSendFailed);
  mLink->read(mInput->prepare(kReadSize),
              [self = shared_from_this(), next](const error_code& error, size_t bytes) {
                self->mReceived += bytes;
                self->mInput->commit(bytes);
                self->parse();
                std::invoke(next, self, error);
              });
}

void LogReportHandler::parse() {
  for (size_t before = 0; !is_over() && mInput->size() > 0 && mInput->size() != before;) {
    before = mInput->size();
    mParser.consume(mExchange, mInput);
  }
}

void LogReportHandler::handle_read_status_line(const error_code& error) {
  if (error || mParser.is_erroneous()) return end(kSendFailed);
  if (mParser.state() <= Parser::expecting_newline_1) {
    return read(&LogReportHandler::handle_read_status_line);
  }
  if (status_code() != 200) return end(kSendFailed);
  handle_read_headers({});
}

void LogReportHandler::handle_read_headers(const error_code& error) {
  if (error || mParser.is_erroneous()) return end(kSendFailed);
  if (!mParser.header_finished()) return read(&LogReportHandler::handle_read_headers);
  // Even with the whole body at hand: the collector, which keeps the connection alive, closes it.
  read(&LogReportHandler::handle_read_content);
}

void LogReportHandler::handle_read_content(const error_code& error) {
  if (error && !is_over()) mParser.end_of_input(mExchange, mInput);
  if (mParser.is_finished()) {
    if (const auto body = mParser.take_body()) mBody = body->view();
    return end(kSendOk);
  }
  if (error || mParser.is_erroneous()) return end(kSendFailed);
  read(&LogReportHandler::handle_read_content);
}

}  // namespace mac::svc::mxget
