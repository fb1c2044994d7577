/*
 * Runs a real nginx on ports that are known before it starts. The constructor of Nginx makes the
 * certificate, opens two listening sockets, writes their ports into the settings and passes the
 * sockets on to the server process. Clients that connect before nginx accepts wait in the backlog
 * of those sockets. stop() ends the server in an orderly way and can be called again without
 * effect.
 */
#include "tests/support/nginx.h"

#include <netinet/in.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>
#include <system_error>

#include "common/osal/whole_file.h"
#include "tests/support/shell.h"

namespace support {
namespace {

// Relative paths lie below the folder given with -p. With "daemon off" nginx stays the process
// that was started, so that its pid can be signalled and waited for. The included "server" file
// brings the ports and the caller's locations.
constexpr const char* kSettings = R"(
  daemon off; user root; pid pid; events {}
  http {
    log_format short '$server_addr $server_protocol $http_range'; access_log log short;
    client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t;
    scgi_temp_path t; ssl_certificate cert; ssl_certificate_key key;
    server { root .; include server; }
  })";

}  // namespace

void makeCertificate(const std::filesystem::path& folder, const std::string& host) {
  const std::string command =
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 "
      "-keyout key -out cert";
  // What openssl reports on its way goes into the returned string, which is dropped here, and not
  // into the test's output.
  runShell(command + " -subj /CN=" + host + " 2>&1", folder);
}

SilentServer::SilentServer() : mSocket(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0)) {
  // Without a bind() before it, listen() makes the kernel choose a free port on all addresses;
  // port() asks for it later.
  if (listen(mSocket, SOMAXCONN) != 0) {
    throw std::system_error(errno, std::generic_category(), "listen");
  }
}

SilentServer::~SilentServer() { close(mSocket); }

std::string SilentServer::port() const {
  sockaddr_in own{};
  socklen_t size = sizeof(own);
  getsockname(mSocket, reinterpret_cast<sockaddr*>(&own), &size);
  return std::to_string(ntohs(own.sin_port));
}

Nginx::Nginx(const std::filesystem::path& folder, const std::string& host,
             const std::string& locations) {
  makeCertificate(folder, host);
  // Both close at the end of the constructor, when the child already has its own copies of the
  // descriptors.
  const SilentServer plain, tls;
  mPlainPort = plain.port();
  mTlsPort = tls.port();
  const std::string server = "listen " + mPlainPort + "; listen " + mTlsPort + " ssl http2;";
  if (!WriteWholeFile(folder / "conf", kSettings) ||
      !WriteWholeFile(folder / "server", server + locations)) {
    throw std::runtime_error("cannot write the settings of nginx");
  }
  // It takes over the sockets that listen already, so that nobody else can take the ports, and it
  // ends with the test, even with one that crashes.
  const std::string sockets =
      "NGINX=" + std::to_string(plain.descriptor()) + ';' + std::to_string(tls.descriptor()) + ';';
  // Descriptors 5 and 6 would give "NGINX=5;6;", the form in which nginx takes over sockets. env
  // and setpriv each replace themselves with the next program, so the child's pid becomes that of
  // nginx.
  const std::vector<std::string> command = {
      "env", sockets, "setpriv", "--pdeathsig=TERM", "/usr/sbin/nginx",
      "-p",  folder,  "-cconf",  "-estderr"};
  mProcess.emplace(command, folder);
}

void Nginx::stop() {
  if (!mProcess) return;
  kill(mProcess->pid(), SIGTERM);  // SIGKILL would leave its worker behind
  // The destructor behind reset() would otherwise send SIGKILL before nginx has stopped its
  // worker.
  mProcess->wait();
  mProcess.reset();
}

}  // namespace support
