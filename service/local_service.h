#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/http_server/http_request.h"
#include "service/films/film_library.h"
#include "service/samples.h"
#include "service/viewer_store.h"

namespace service {

// The defaults suit a test.
struct ServiceOptions {
  // NAME.mp4 there is "mvseg://id_NAME.html" and "pnseg://NAME". Without it there are only samples.
  std::filesystem::path films = {};
  uint16_t port = 0;       // 0: a free one
  int segmentSeconds = 0;  // 0: to suit each film, 2 at least
  // Sees each request before it is answered, on any of the server's threads.
  std::function<void(const HttpRequest&)> onRequest = {};
  // Where sign-ins, plays and comments are kept. Without it, in a folder that goes with the
  // service.
  std::filesystem::path data = {};
  // Where what ffmpeg makes is kept. Without it, the samples are in the build folder, shared by all
  // tests, and the rest goes with the service.
  std::filesystem::path cache = {};
  uint64_t cacheLimitBytes = uint64_t{8} << 30;
  bool offersCampaign = false;  // a pop-up, for those who are signed in
  bool keepsRequests = true;
};

// What a test wants of one interface. With only a delay, the true answer follows it.
struct Script {
  std::chrono::milliseconds delay = {};  // holds no thread, and not the service's end
  std::optional<int> status = {};
  std::optional<std::string> body = {};
  std::string contentType = "application/json";  // of that body
  bool hangsUp = false;                          // closes the connection in place of an answer
  int times = 0;                                 // 0: until restore()
};

// Answers all that client and daemon ask, on 127.0.0.1 and on threads of its own, for as long as it
// lives. The programs find it through MIRVO_SERVICE = baseAddress(). Any thread may call.
//
// An interface is named as in the table of routes.cpp: "/ups/get.json", "/media/",
// "mirvo.video.info.nuv", "mopen.mirvo.danmu.list".
class LocalService {
 public:
  // Throws when the port can't be had.
  explicit LocalService(ServiceOptions options = {});
  ~LocalService();

  std::string baseAddress() const;
  FilmLibrary& films();
  ViewerStore& viewers();

  // In the order of their arrival, answered or not.
  std::vector<HttpRequest> requests() const;
  std::vector<HttpRequest> requests(const std::string& interface) const;

  void script(const std::string& interface, Script script);
  void restore(const std::string& interface);

 private:
  class Server;
  const std::unique_ptr<Server> mServer;
};

}  // namespace service
