#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "common/http_server/http_listener.h"

// What a responder writes. Both leave the body out for HEAD, and give false when the connection
// must be closed. Socket and request must outlive the call.
namespace service {

boost::asio::awaitable<bool> sendText(HttpListener::Socket& socket, const HttpRequest& request,
                                      int status, std::vector<std::string> headers,
                                      std::string body);

// Sends the part that the "Range" header asks for, with the content type of the file's ending. A
// file in several pieces is sent as one, and what lies before `start` is left out. 404 when a piece
// has gone.
boost::asio::awaitable<bool> sendFile(HttpListener::Socket& socket, const HttpRequest& request,
                                      std::vector<std::filesystem::path> pieces,
                                      std::vector<std::string> headers, size_t start = 0);

// By the ending, in either case; "application/octet-stream" for an unknown one.
std::string contentTypeOf(const std::filesystem::path& path);

}  // namespace service
