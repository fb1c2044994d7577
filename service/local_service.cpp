#include "service/local_service.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <condition_variable>
#include <cstdlib>
#include <map>
#include <mutex>
#include <semaphore>
#include <system_error>
#include <thread>
#include <utility>

#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

#include "common/http_server/http_answer.h"
#include "common/osal/ascii_text.h"
#include "service/peer_user.h"
#include "service/routes.h"
#include "service/texts.h"

namespace service {
namespace {

namespace asio = boost::asio;
namespace fs = std::filesystem;
using Socket = HttpListener::Socket;

constexpr const char* kAddress = "127.0.0.1";
constexpr const char* kLocalName = "localhost";
constexpr int kThreads = 16;  // a request that waits for ffmpeg holds one
constexpr int kPainters = 6;  // of them, as many as a client asks for at once
constexpr std::chrono::milliseconds kTurnAskedEach(20);
constexpr const char* kPictures = "/picture/";
constexpr const char* kPlayInfo = "/ups/get.json";
constexpr std::chrono::seconds kToldOfWorkEach(5);  // the client gives up after 15 s of silence

using Painters = std::counting_semaphore<kPainters>;
struct Release {
  void operator()(Painters* painters) const { painters->release(); }
};
using PainterTurn = std::unique_ptr<Painters, Release>;

// The wished folder, or where nothing can be written there a temporary one that goes with this.
class Folder {
 public:
  explicit Folder(const fs::path& wish) : mPath(wish) {
    std::error_code ignored;
    fs::create_directories(wish, ignored);
    if (access(wish.c_str(), W_OK | X_OK) == 0) return;
    if (!wish.empty()) complain("can't write in " + wish.string());
    std::string path = fs::temp_directory_path() / "mirvo_service.XXXXXX";
    if (!mkdtemp(path.data())) throw std::system_error(errno, std::generic_category(), path);
    mIsTemporary = true;
    mPath = path;
  }
  ~Folder() {
    std::error_code ignored;
    if (mIsTemporary) fs::remove_all(mPath, ignored);
  }
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;

  const fs::path& path() const { return mPath; }

 private:
  bool mIsTemporary = false;
  fs::path mPath;
};

// Without the port, and in small letters.
std::string hostOf(const HttpRequest& request) {
  const std::string host = request.header("host");
  return host.empty() ? kAddress : LowerCase(host.substr(0, host.rfind(':')));
}

// Any page open in a browser can make it ask this port. One that has its own name point at this
// machine still sends that name.
bool isForeignPages(const HttpRequest& request) {
  const std::string host = hostOf(request);
  if (host != kAddress && host != kLocalName) return true;
  const std::string origin = request.header("origin"), site = request.header("sec-fetch-site");
  return (!origin.empty() && origin != "http://" + request.header("host")) ||
         (!site.empty() && site != "none" && site != "same-origin");
}

// Also when the listener has closed the connection.
bool hasLeft(Socket& socket) {
  char next;
  const ssize_t bytes = recv(socket.native_handle(), &next, 1, MSG_PEEK | MSG_DONTWAIT);
  return bytes == 0 || (bytes < 0 && errno != EAGAIN);
}

// Until it goes, the client hears that its answer is on the way. It may take a busy machine a
// minute to make a film.
std::jthread tellOfWork(Socket& socket) {
  return std::jthread([&socket](const std::stop_token& end) {
    constexpr std::string_view kProcessing = "HTTP/1.1 102 Processing\r\n\r\n";
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any ended;
    for (;;) {
      ended.wait_for(lock, end, kToldOfWorkEach, [] { return false; });
      if (end.stop_requested()) return;
      send(socket.native_handle(), kProcessing.data(), kProcessing.size(),
           MSG_NOSIGNAL | MSG_DONTWAIT);
    }
  });
}

Answer scriptedAnswer(const Script& script) {
  return {.status = script.status.value_or(200),
          .headers = {"Content-Type: " + script.contentType},
          .body = script.body.value_or("")};
}

}  // namespace

class LocalService::Server {
 public:
  explicit Server(ServiceOptions options)
      : mOptions(std::move(options)),
        mFilms({mOptions.films, mCache.path(),
                mOptions.cache.empty() ? SHARED_SAMPLES : mCache.path() / "samples",
                mOptions.cacheLimitBytes, mOptions.segmentSeconds}),
        mListener(kAddress, mOptions.port, kThreads, std::bind_front(&Server::respond, this),
                  isOfThisUser) {}

 private:
  friend LocalService;

  asio::awaitable<bool> respond(Socket& socket, HttpRequest request);
  Script noteArrival(const HttpRequest& request);
  asio::awaitable<PainterTurn> awaitPainter(Socket& socket);
  Answer trueAnswer(const HttpRequest& request, uint16_t port);

  const ServiceOptions mOptions;
  const Folder mData{mOptions.data};
  const Folder mCache{mOptions.cache};
  FilmLibrary mFilms;
  ViewerStore mViewers{mData.path() / "viewers.json"};

  Painters mPainters{kPainters};

  std::mutex mLock;  // guards these two
  std::vector<HttpRequest> mRequests;
  std::map<std::string, Script> mScripts;

  HttpListener mListener;  // last: its threads use the others
};

asio::awaitable<bool> LocalService::Server::respond(Socket& socket, HttpRequest request) {
  const Script script = noteArrival(request);
  if (script.delay.count() > 0) {
    asio::steady_timer timer(socket.get_executor(), script.delay);
    co_await timer.async_wait(asio::use_awaitable);
  }
  if (script.hangsUp) co_return false;

  const std::string interface = interfaceOf(request);
  PainterTurn turn;
  if (interface == kPictures) {
    turn = co_await awaitPainter(socket);
    if (!turn) co_return false;
  }
  std::jthread news;
  if (interface == kPlayInfo) news = tellOfWork(socket);
  Answer answer = script.status || script.body
                      ? scriptedAnswer(script)
                      : trueAnswer(request, socket.local_endpoint().port());
  news = {};
  turn.reset();  // A slow client may take long to read.
  if (!answer.files.empty())
    co_return co_await sendFile(socket, request, answer.files, answer.headers);
  co_return co_await sendText(socket, request, answer.status, answer.headers, answer.body);
}

// Posters take long to make, and a viewer who scrolls on leaves many behind. They must neither hold
// all threads nor keep those waiting that are in sight. Null when nobody waits any more.
asio::awaitable<PainterTurn> LocalService::Server::awaitPainter(Socket& socket) {
  asio::steady_timer timer(socket.get_executor());
  while (!mPainters.try_acquire()) {
    timer.expires_after(kTurnAskedEach);
    co_await timer.async_wait(asio::use_awaitable);
    if (hasLeft(socket)) co_return nullptr;
  }
  co_return PainterTurn(&mPainters);
}

Script LocalService::Server::noteArrival(const HttpRequest& request) {
  if (mOptions.onRequest) mOptions.onRequest(request);
  const std::string interface = interfaceOf(request);
  const std::scoped_lock lock(mLock);
  if (mOptions.keepsRequests) mRequests.push_back(request);
  const auto found = mScripts.find(interface);
  if (found == mScripts.end()) return {};
  const Script script = found->second;
  if (script.times > 0 && --found->second.times == 0) mScripts.erase(found);
  return script;
}

Answer LocalService::Server::trueAnswer(const HttpRequest& request, uint16_t port) {
  if (isForeignPages(request)) {
    complain("refused a request of another site's page, for the host " + request.header("host"));
    return {.status = 403};
  }
  // For a browser, the two names of this machine are two sites.
  const std::string base = "http://" + hostOf(request) + ":" + std::to_string(port);
  try {
    return answerTo({mFilms, mViewers, request, base, mOptions.offersCampaign});
  } catch (const std::exception& error) {
    complain(request.path() + " failed: " + error.what());
    return {.status = 500};
  }
}

LocalService::LocalService(ServiceOptions options)
    : mServer(std::make_unique<Server>(std::move(options))) {}

LocalService::~LocalService() = default;

std::string LocalService::baseAddress() const { return mServer->mListener.baseAddress(); }

FilmLibrary& LocalService::films() { return mServer->mFilms; }

ViewerStore& LocalService::viewers() { return mServer->mViewers; }

std::vector<HttpRequest> LocalService::requests() const {
  const std::scoped_lock lock(mServer->mLock);
  return mServer->mRequests;
}

std::vector<HttpRequest> LocalService::requests(const std::string& interface) const {
  std::vector<HttpRequest> meant = requests();
  std::erase_if(meant, [&](const HttpRequest& each) { return interfaceOf(each) != interface; });
  return meant;
}

void LocalService::script(const std::string& interface, Script script) {
  const std::scoped_lock lock(mServer->mLock);
  mServer->mScripts[interface] = std::move(script);
}

void LocalService::restore(const std::string& interface) {
  const std::scoped_lock lock(mServer->mLock);
  mServer->mScripts.erase(interface);
}

}  // namespace service
