// The bytes of requests and answers.

#include <algorithm>

#include "daemon/net/http_connection.h"

namespace mxget {
namespace {

constexpr uint16_t kHttpPort = 80;

// Addresses come from servers, and a line end in one would add lines of theirs to our request.
bool IsOneLine(std::string_view text) {
  // The length 3 is given because the NUL would otherwise end the set early.
  return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
}

const char* ConnectionValue(bool keep_alive) { return keep_alive ? "Keep-Alive" : "close"; }

// Appends only once every header has passed, so a refusal leaves the queue unchanged. The body is
// queued as a buffer of its own and is not copied.
int AppendPacket(http_connection::buffer_queue& out, std::string head,
                 const http_connection::header_list& headers, const buffer_ptr& body) {
  for (const auto& [name, value] : headers) {
    if (!IsOneLine(name) || !IsOneLine(value)) return -1;
    head.append(name).append(": ").append(value).append("\r\n");
  }
  out.push_back(std::make_shared<buffer>(head + "\r\n"));
  if (body) out.push_back(body);
  return 0;
}

}  // namespace

int http_connection::assemble_http_request_pkt(buffer_queue& out, const std::string& method,
                                               const std::string& path, const std::string& host,
                                               uint16_t port, header_map& headers, bool keep_alive,
                                               const buffer_ptr& body) {
  if (method.empty() || path.empty() || host.empty()) return -1;
  // emplace keeps a value that the caller gave. Port 80 is left out of Host; any other is written,
  // as in "h:8080".
  headers.emplace("Host", port == kHttpPort ? host : host + ":" + std::to_string(port));
  headers.emplace("User-Agent", "vizudir/1.0");
  headers.emplace("Content-Type", "text/plain");
  // Overwrites what the caller gave, since keep_alive decides: "mine" becomes "close".
  headers["Connection"] = ConnectionValue(keep_alive);
  return assemble_http_packet(out, method + " " + path + " HTTP/1.1", headers, body);
}

int http_connection::assemble_http_packet(buffer_queue& out, const std::string& start_line,
                                          const header_map& headers, const buffer_ptr& body) {
  if (start_line.empty() || !IsOneLine(start_line) || headers.empty()) return -1;
  header_list lines(headers.begin(), headers.end());
  // A body with Transfer-Encoding brings its own framing, and a length beside it would contradict
  // that.
  if (body && !headers.contains("Transfer-Encoding")) {
    lines.emplace_back("Content-Length", std::to_string(body->size()));
  }
  return AppendPacket(out, start_line + "\r\n", lines, body);
}

int http_connection::assemble_http_response_pkt(buffer_queue& out, http_status_code_t code,
                                                const header_list& headers, bool keep_alive,
                                                const buffer_ptr& body) {
  // A list, unlike a map, keeps the caller's order and a name given twice. The additions go last.
  header_list lines = headers;
  const auto addUnlessGiven = [&](const std::string& name, const char* value) {
    if (std::ranges::find(lines, name, &header_list::value_type::first) == lines.end()) {
      lines.emplace_back(name, value);
    }
  };
  addUnlessGiven("Connection", ConnectionValue(keep_alive));
  addUnlessGiven("Content-Type", "text/plain");
  // Written even without a body, as 0, so the reader knows that nothing follows.
  lines.emplace_back("Content-Length", std::to_string(body ? body->size() : 0));
  // The status text already ends its line, so unlike start_line it gets no line end here.
  return AppendPacket(out, http_status_code_to_string(code), lines, body);
}

}  // namespace mxget
