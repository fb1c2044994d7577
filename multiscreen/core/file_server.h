#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace service {
class HttpListener;
}

namespace multiscreen {

constexpr std::string_view kFilesFolder = "/localvideo/";
constexpr std::string_view kHttpScheme = "http://";
inline bool isHttpAddress(std::string_view name) { return name.starts_with(kHttpScheme); }

// Gives files to a client on the local network, with byte ranges. One thread at a time may start
// it.
class MXWirelessHttpServerRunnable {
 public:
  // The file for exactly this path of a request; empty when there is none. In place of a file, the
  // HTTP address of what a server on this machine has. On the server's threads.
  using PathMapping = std::function<std::string(const std::string& urlPath)>;
  // Gives a path to what a playlist of such a server names, by its address there. On the same.
  using PartOffer = std::function<std::string(const std::string& address)>;

  MXWirelessHttpServerRunnable(PathMapping mapping, PartOffer offer);
  ~MXWirelessHttpServerRunnable();

  // 0 once it listens, also when it did before, on its first port. -1 when the port can't be had.
  int start(int port);

 private:
  const PathMapping mMapping;
  const PartOffer mOfferPart;
  std::unique_ptr<service::HttpListener> mListener;
};

}  // namespace multiscreen
