#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace service {
class HttpListener;
}

namespace multiscreen {

// Gives files to a client on the local network, with byte ranges. One thread at a time may start
// it.
class MXWirelessHttpServerRunnable {
 public:
  // The file for exactly this path of a request; empty when there is none. Nothing for a client
  // that may not ask. On the server's threads.
  using PathMapping = std::function<std::optional<std::string>(const std::string& urlPath,
                                                               const std::string& clientAddress)>;

  explicit MXWirelessHttpServerRunnable(PathMapping mapping);
  ~MXWirelessHttpServerRunnable();

  // 0 once it listens, also when it did before, on its first port. -1 when the port can't be had.
  int start(int port);

 private:
  const PathMapping mMapping;
  std::unique_ptr<service::HttpListener> mListener;
};

}  // namespace multiscreen
