#pragma once

#include <algorithm>
#include <boost/asio/io_service.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/xo/util/message_block.h"
#include "daemon/net/http_parser.h"
#include "daemon/net/tcp_link.h"

namespace mac::svc::mxget {

class LogReportHandler;

struct HttpHeader {
  std::string name;
  std::string value;
};

/// At most one of them is called, once. Each may be empty.
struct LogClientCbFuncTable {
  using Callback = std::function<int(std::shared_ptr<LogReportHandler>)>;

  Callback connect_failed;
  Callback send_ok;      // status 200 and the whole body
  Callback send_failed;  // anything else once connected
};

/// One request to a collector. Lives in a shared pointer, which its pending operations hold, and
/// belongs to the thread of the io_service.
class LogReportHandler : public std::enable_shared_from_this<LogReportHandler> {
 public:
  using Blocks = std::vector<xo::common::Message_Block>;

  /// An exchange that takes longer than `limit` is ended.
  explicit LogReportHandler(boost::asio::io_service& service,
                            std::chrono::milliseconds limit = std::chrono::seconds(30))
      : mService(service), mLimit(limit) {}

  /// Whether `connect` speaks TLS.
  void secure(bool on) { mSecure = on; }
  /// Begins the exchange. Returns 0.
  int connect(const std::string& host, uint16_t port, Blocks request,
              const LogClientCbFuncTable& callbacks);

  std::string http_version() const { return mParser.version(); }
  unsigned status_code() const { return std::max(mParser.status(), 0); }
  const std::string& status_message() const { return mParser.reason(); }
  std::vector<HttpHeader> headers() const {
    std::vector<HttpHeader> all;
    for (const auto& [name, value] : mParser.headers()) all.push_back({name, value});
    return all;
  }
  const std::string& body() const { return mBody; }

 private:
  using tcp = boost::asio::ip::tcp;
  using error_code = boost::system::error_code;
  using Step = void (LogReportHandler::*)(const error_code&);

  void handle_resolve(const error_code& error, const tcp::resolver::results_type& results);
  void handle_connect(const error_code& error);
  void handle_write_request(const error_code& error);
  void handle_read_status_line(const error_code& error);
  void handle_read_headers(const error_code& error);
  void handle_read_content(const error_code& error);

  void connect_next();
  void read(Step next);
  void parse();
  bool is_over() const { return mParser.is_finished() || mParser.is_erroneous(); }
  void expire();
  void end(LogClientCbFuncTable::Callback LogClientCbFuncTable::*outcome);

  boost::asio::io_service& mService;
  const std::chrono::milliseconds mLimit;
  boost::asio::steady_timer mDeadline{mService};
  tcp::resolver mResolver{mService};
  std::optional<::mxget::tcp_link> mLink;  // of the latest attempt
  std::string mHost;
  bool mSecure = false;
  bool mExpired = false;
  std::vector<tcp::endpoint> mUntried;  // the next one last
  Blocks mRequest;
  LogClientCbFuncTable mCallbacks;

  ::mxget::http_exchange mExchange;
  ::mxget::http_response_parser mParser;
  ::mxget::buffer_ptr mInput = std::make_shared<::mxget::buffer>();  // read, and not yet parsed
  size_t mReceived = 0;
  std::string mBody;
};

}  // namespace mac::svc::mxget
