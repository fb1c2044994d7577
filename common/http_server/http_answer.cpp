#include "common/http_server/http_answer.h"

#include <algorithm>
#include <fstream>

#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "common/http_server/http_text.h"
#include "common/osal/ascii_text.h"

namespace service {
namespace {

namespace asio = boost::asio;

constexpr size_t kPieceSize = 256 * 1024;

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
    {".jpg", "image/jpeg"},       {".png", "image/png"},
    {".srt", "text/plain"},       {".ass", "text/plain"},
    {".ssa", "text/plain"},       {".vtt", "text/vtt"},
};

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
                               std::filesystem::path path, std::vector<std::string> headers) {
  std::error_code error;
  const size_t size = std::filesystem::file_size(path, error);
  std::ifstream file;
  if (!error) file.open(path, std::ios::binary);
  if (!file.is_open()) co_return co_await sendText(socket, request, 404, std::move(headers), "");

  const Selection selection = selectPart(request, size);
  size_t left = selection.part.end - selection.part.first;
  headers.push_back("Content-Type: " + contentTypeOf(path));
  headers.push_back("Accept-Ranges: bytes");
  headers.push_back("Content-Length: " + std::to_string(left));
  if (!selection.contentRange.empty())
    headers.push_back("Content-Range: " + selection.contentRange);
  const std::string head = answerHead(selection.status, headers);
  co_await asio::async_write(socket, asio::buffer(head), asio::use_awaitable);
  if (request.method == "HEAD") co_return true;

  file.seekg(static_cast<std::streamoff>(selection.part.first));
  for (std::vector<char> piece; left > 0; left -= piece.size()) {
    piece.resize(std::min(left, kPieceSize));
    if (!file.read(piece.data(), std::ssize(piece))) co_return false;
    co_await asio::async_write(socket, asio::buffer(piece), asio::use_awaitable);
  }
  co_return true;
}

}  // namespace service
