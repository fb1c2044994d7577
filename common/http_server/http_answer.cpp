#include "common/http_server/http_answer.h"

#include <sys/sendfile.h>

#include <algorithm>
#include <cstdio>
#include <memory>

#include <boost/asio/post.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "common/http_server/http_text.h"
#include "common/osal/ascii_text.h"

namespace service {
namespace {

namespace asio = boost::asio;

constexpr size_t kPieceSize = 2 * 1024 * 1024;  // then other connections get their turn

constexpr struct {
  std::string_view ending;
  const char* type;
} kContentTypes[] = {
    {".mp4", "video/mp4"},        {".m4v", "video/mp4"},
    {".mov", "video/quicktime"},  {".flv", "video/x-flv"},
    {".mkv", "video/x-matroska"}, {".webm", "video/webm"},
    {".avi", "video/x-msvideo"},  {".wmv", "video/x-ms-wmv"},
    {".mpg", "video/mpeg"},       {".mpeg", "video/mpeg"},
    {".ts", "video/mp2t"},        {".m3u8", "application/vnd.apple.mpegurl"},
    {".mts", "video/mp2t"},       {".m2ts", "video/mp2t"},
    {".vob", "video/mpeg"},       {".3gp", "video/3gpp"},
    {".ogv", "video/ogg"},        {".qvx", "video/mp4"},
    {".jpg", "image/jpeg"},       {".png", "image/png"},
    {".srt", "text/plain"},       {".ass", "text/plain"},
    {".ssa", "text/plain"},       {".vtt", "text/vtt"},
};

// The bytes never enter this process. False when the peer has gone or the file has shrunk.
asio::awaitable<bool> sendPart(HttpListener::Socket& socket, int file, ByteRange part) {
  socket.native_non_blocking(true);
  const auto end = static_cast<off_t>(part.end);
  for (auto offset = static_cast<off_t>(part.first); offset < end;) {
    const size_t wanted = std::min(static_cast<size_t>(end - offset), kPieceSize);
    const ssize_t sent = sendfile(socket.native_handle(), file, &offset, wanted);
    if (sent > 0) {
      co_await asio::post(socket.get_executor(), asio::use_awaitable);
    } else if (sent < 0 && errno == EAGAIN) {
      co_await socket.async_wait(HttpListener::Socket::wait_write, asio::use_awaitable);
    } else {
      co_return false;
    }
  }
  co_return true;
}

}  // namespace

std::string contentTypeOf(const std::filesystem::path& path) {
  for (const auto& row : kContentTypes) {
    if (EqualsIgnoringCase(path.extension().native(), row.ending)) return row.type;
  }
  return "application/octet-stream";
}

asio::awaitable<bool> sendText(HttpListener::Socket& socket, const HttpRequest& request, int status,
                               std::vector<std::string> headers, std::string body) {
  headers.push_back("Content-Length: " + std::to_string(body.size()));
  std::string text = answerHead(status, headers);
  if (request.method != "HEAD") text += body;
  co_await asio::async_write(socket, asio::buffer(text), asio::use_awaitable);
  co_return true;
}

asio::awaitable<bool> sendFile(HttpListener::Socket& socket, const HttpRequest& request,
                               std::vector<std::filesystem::path> pieces,
                               std::vector<std::string> headers, size_t start) {
  using File = std::unique_ptr<FILE, int (*)(FILE*)>;
  std::vector<std::pair<File, size_t>> files;
  size_t size = 0;
  for (const auto& piece : pieces) {
    std::error_code error;
    // To open a named pipe would wait for its writer.
    File file(is_regular_file(piece, error) ? fopen(piece.c_str(), "rbe") : nullptr, fclose);
    const size_t length = file_size(piece, error);
    if (error || !file) co_return co_await sendText(socket, request, 404, std::move(headers), "");
    files.emplace_back(std::move(file), length);
    size += length;
  }

  const Selection selection = selectPart(request, size - std::min(start, size));
  headers.push_back("Content-Type: " + contentTypeOf(pieces.front()));
  headers.push_back("Accept-Ranges: bytes");
  headers.push_back("Content-Length: " + std::to_string(selection.part.end - selection.part.first));
  if (!selection.contentRange.empty())
    headers.push_back("Content-Range: " + selection.contentRange);
  const std::string head = answerHead(selection.status, headers);
  co_await asio::async_write(socket, asio::buffer(head), asio::use_awaitable);
  if (request.method == "HEAD") co_return true;

  ByteRange rest{selection.part.first + start, selection.part.end + start};
  for (const auto& [file, length] : files) {
    const ByteRange part{std::min(rest.first, length), std::min(rest.end, length)};
    if (!co_await sendPart(socket, fileno(file.get()), part)) co_return false;
    rest = {rest.first - part.first, rest.end - part.end};
  }
  co_return true;
}

}  // namespace service
