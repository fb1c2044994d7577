#include "service/local_service.h"

#include <algorithm>
#include <fstream>
#include <utility>

#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "common/http_server/http_listener.h"
#include "common/http_server/http_text.h"
#include "common/osal/hex_text.h"
#include "service/interface.h"

namespace service {
namespace {

namespace asio = boost::asio;
using Socket = HttpListener::Socket;

constexpr const char* kAddress = "127.0.0.1";
constexpr int kThreads = 8;  // a request that waits for its film to be cut holds one
constexpr size_t kPieceSize = 256 * 1024;

// A path that ends in "/" takes all below it.
constexpr struct {
  std::string_view path;
  Answer (*answer)(const Question&);
} kInterfaces[] = {
    {"/ups/get.json", playInfo},  {"/segment/", segmentAddress},
    {"/v3/gw", sisterItemInfo},   {"/item/segments.json", sisterSegmentList},
    {"/f", sisterSegmentAddress}, {"/media/", media},
};

Answer answerTo(const HttpRequest& request, FilmLibrary& films, uint16_t port) {
  const std::string path = request.path();
  const std::string query = request.target.substr(std::min(path.size() + 1, request.target.size()));
  for (const auto& interface : kInterfaces) {
    if (interface.path.ends_with('/') ? !path.starts_with(interface.path)
                                      : path != interface.path) {
      continue;
    }
    return interface.answer({films, std::string("http://") + kAddress + ":" + std::to_string(port),
                             PercentDecoded(path.substr(interface.path.size())),
                             parseQuery(query)});
  }
  return notFound();
}

asio::awaitable<bool> sendBody(Socket& socket, const HttpRequest& request, Answer& answer) {
  answer.headers.push_back("Content-Length: " + std::to_string(answer.body.size()));
  std::string text = answerHead(answer.status, answer.headers);
  if (request.method != "HEAD") text += answer.body;
  co_await asio::async_write(socket, asio::buffer(text), asio::use_awaitable);
  co_return true;
}

asio::awaitable<bool> sendFile(Socket& socket, const HttpRequest& request, Answer& answer) {
  const Selection selection = selectPart(request, std::filesystem::file_size(answer.file));
  size_t left = selection.part.end - selection.part.first;
  answer.headers.push_back("Accept-Ranges: bytes");
  answer.headers.push_back("Content-Length: " + std::to_string(left));
  if (!selection.contentRange.empty()) {
    answer.headers.push_back("Content-Range: " + selection.contentRange);
  }
  const std::string head = answerHead(selection.status, answer.headers);
  co_await asio::async_write(socket, asio::buffer(head), asio::use_awaitable);
  if (request.method == "HEAD") co_return true;

  std::ifstream file(answer.file, std::ios::binary);
  file.seekg(static_cast<std::streamoff>(selection.part.first));
  for (std::vector<char> piece; left > 0; left -= piece.size()) {
    piece.resize(std::min(left, kPieceSize));
    if (!file.read(piece.data(), std::ssize(piece))) co_return false;
    co_await asio::async_write(socket, asio::buffer(piece), asio::use_awaitable);
  }
  co_return true;
}

asio::awaitable<bool> respond(Socket& socket, HttpRequest request, FilmLibrary& films) {
  Answer answer = answerTo(request, films, socket.local_endpoint().port());
  if (answer.file.empty()) co_return co_await sendBody(socket, request, answer);
  co_return co_await sendFile(socket, request, answer);
}

}  // namespace

LocalService::LocalService(ServiceOptions options)
    : mOptions(std::move(options)),
      mFilms(mOptions.films, mOptions.segmentSeconds),
      mListener(std::make_unique<HttpListener>(kAddress, mOptions.port, kThreads,
                                               [this](Socket& socket, HttpRequest request) {
                                                 if (mOptions.onRequest)
                                                   mOptions.onRequest(request);
                                                 return respond(socket, std::move(request), mFilms);
                                               })) {}

LocalService::~LocalService() = default;

std::string LocalService::baseAddress() const { return mListener->baseAddress(); }

}  // namespace service
