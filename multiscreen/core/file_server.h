#pragma once

#include <functional>
#include <memory>
#include <string>

namespace service {
class HttpListener;
}

namespace multiscreen {

// Offers files to the whole local network, with byte ranges. One thread at a time may start it.
class MXWirelessHttpServerRunnable {
 public:
  // The file for exactly this path of a request; empty when there is none. On the server's threads.
  using PathMapping = std::function<std::string(const std::string& urlPath)>;

  explicit MXWirelessHttpServerRunnable(PathMapping mapping);
  ~MXWirelessHttpServerRunnable();

  // 0 once it listens, also when it did before, on its first port. -1 when the port can't be had.
  int start(int port);

 private:
  const PathMapping mMapping;
  std::unique_ptr<service::HttpListener> mListener;
};

}  // namespace multiscreen
