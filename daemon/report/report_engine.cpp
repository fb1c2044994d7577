#include "daemon/report/report_engine.h"

#include <boost/asio/post.hpp>

#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"
#include "daemon/net/parse_url.h"
#include "daemon/report/log_report_handler.h"

namespace mac::svc::mxget {
namespace {

// Records quote servers. A blank or a line end of theirs must not end our request line.
std::string WithinOneWord(const std::string& query) {
  std::string word;
  for (const char c : query) {
    if (static_cast<unsigned char>(c) > ' ') {
      word += c;
    } else {
      word += "%" + xo::utils::to_hex_string(&c, 1);
    }
  }
  return word;
}

LogReportHandler::Blocks Request(const std::string& host, const std::string& target) {
  const std::string text = "GET " + target + " HTTP/1.1\r\nHost: " + host +
                           "\r\n"
                           "Accept: */*\r\n"
                           "Connection: Keep-Alive\r\n"
                           "Content-Type: application/octet-stream\r\n\r\n";
  LogReportHandler::Blocks blocks(1);
  blocks.front().write(text.data(), text.size());
  return blocks;
}

void Send(boost::asio::io_service& service, const std::string& target) {
  const ServiceAddress collector = AddressOf(services::kStatistics);
  if (!collector) return;
  boost::system::error_code error;
  const auto [scheme, user, host, port, prefix] = ::mxget::parse_url(collector.base, error);
  if (error) return;

  const bool secure = scheme == "https";
  const std::string authority =
      port == (secure ? 443 : 80) ? host : host + ":" + std::to_string(port);
  const auto handler = std::make_shared<LogReportHandler>(service);
  handler->secure(secure);
  handler->connect(::mxget::trim(host, "[]"), port, Request(authority, prefix + target), {});
}

}  // namespace

ReportEngine::ReportEngine() : Mpm(0) {
  init(1, 1, 1, "mpm_mxget_ups_log");
  Mpm::start();
}

ReportEngine::~ReportEngine() {
  Mpm::stop(WAIT);
  Mpm::fini();
}

int ReportEngine::report_mac_ups_to_corva(const std::string& query) {
  return report("/mx/mx_pcclient.mvpc-safety-chain.log", query);
}

int ReportEngine::report_mac_down_error_to_corva(const std::string& query) {
  return report("/mx/mx_pcclient.play-err.log", query);
}

// The settings are read from a file, which the caller's thread shouldn't wait for.
int ReportEngine::report(const char* path, const std::string& query) {
  io_service& service = *get_io_service();
  boost::asio::post(
      service, [&service, target = path + ("?" + WithinOneWord(query))] { Send(service, target); });
  return 0;
}

}  // namespace mac::svc::mxget
