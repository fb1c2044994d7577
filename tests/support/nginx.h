#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "tests/support/child_process.h"

namespace support {

// Writes "key" and "cert" into the folder: a certificate for the host that signs itself.
void makeCertificate(const std::filesystem::path& folder, const std::string& host);

// Lets clients connect to a free port on all addresses, and says nothing in any protocol.
// Child processes inherit its socket.
class SilentServer {
 public:
  SilentServer();
  ~SilentServer();
  SilentServer(const SilentServer&) = delete;
  SilentServer& operator=(const SilentServer&) = delete;

  int descriptor() const { return mSocket; }
  std::string port() const;

 private:
  const int mSocket;
};

// Serves the folder on all addresses: plain, and over TLS with HTTP/2 on offer. Its own files go
// there too: "cert", made for `host`, and "log", with "address protocol range" for each request.
class Nginx {
 public:
  // `locations` is added to the server's settings. Clients may connect at once.
  Nginx(const std::filesystem::path& folder, const std::string& host,
        const std::string& locations = "");
  ~Nginx() { stop(); }

  const std::string& plainPort() const { return mPlainPort; }
  const std::string& tlsPort() const { return mTlsPort; }
  // Cuts the answers that are on their way.
  void stop();

 private:
  std::string mPlainPort;
  std::string mTlsPort;
  std::optional<ChildProcess> mProcess;
};

}  // namespace support
