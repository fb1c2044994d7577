#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "common/http_server/http_request.h"
#include "service/film_library.h"

namespace service {

class HttpListener;

struct ServiceOptions {
  std::filesystem::path films;  // NAME.mp4 there is "mvseg://id_NAME.html" and "pnseg://NAME"
  uint16_t port = 0;            // 0: a free one
  int segmentSeconds = 0;       // 0: to suit each film, 2 at least
  // Sees each request before it is answered, on any of the server's threads.
  std::function<void(const HttpRequest&)> onRequest = {};
};

// Answers the interfaces of both services for the films of a folder, on 127.0.0.1 and on threads of
// its own, for as long as it lives. The programs find it through MIRVO_SERVICE = baseAddress().
class LocalService {
 public:
  // Throws when the port can't be had.
  explicit LocalService(ServiceOptions options);
  ~LocalService();

  std::string baseAddress() const;
  FilmLibrary& films() { return mFilms; }

 private:
  const ServiceOptions mOptions;
  FilmLibrary mFilms;
  std::unique_ptr<HttpListener> mListener;  // last: its threads use the others
};

}  // namespace service
