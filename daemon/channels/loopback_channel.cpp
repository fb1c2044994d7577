#include "daemon/channels/loopback_channel.h"

#include <boost/asio/post.hpp>
#include <cctype>
#include <utility>

#include "common/xo/runtime/singleton.h"
#include "common/xo/util/json.h"
#include "daemon/config/config.h"

namespace mxget {
namespace {

bool has_key(const std::string& text, const std::string& key) {
  for (size_t at = 0; (at = text.find(key + '=', at)) != text.npos; ++at) {
    if (at == 0 || !std::isalnum(static_cast<unsigned char>(text[at - 1]))) return true;
  }
  return false;
}

bool chooses_server_or_folder(const std::string& text) {
  return has_key(text, "new_domain") || has_key(text, "tf");
}

// JSON can spell a key with escapes, so its texts are looked at as they are parsed.
bool chooses_server_or_folder(const cJSON* item) {
  for (; item; item = item->next) {
    if (item->valuestring && chooses_server_or_folder(std::string(item->valuestring))) return true;
    if (chooses_server_or_folder(item->child)) return true;
  }
  return false;
}

}  // namespace

void loopback_channel::run_command(const std::string& line, std::ostringstream& out) const {
  if (chooses_server_or_folder(line) || chooses_server_or_folder(npcommon::parseJson(line).get())) {
    out << "refused: \"new_domain\" and \"tf\" are taken on standard input only.\n";
    return;
  }
  mRegistry->handle(line, out);
}

int loopback_channel::init(std::vector<std::string>&) {
  if (state() != FINISHED) return -1;
  state(INITIALIZING);
  name(mName);
  state(INITIALIZED);
  return 0;
}

int loopback_channel::start() {
  if (state() != INITIALIZED) return 0;
  state(STARTING);
  const config& settings = *xo::common::Singleton<config>::instance();
  mOpen = settings.debug && open_free_port(settings.commandPort);
  if (settings.debug && !mOpen) return -1;
  state(STARTED);
  return 0;
}

bool loopback_channel::open_free_port(uint16_t first) {
  boost::asio::io_service* const service = mPool ? mPool->get_io_service() : nullptr;
  if (!service || !mRegistry) return false;
  for (uint16_t port = first; port != 0; ++port) {
    if (open(*service, port)) return true;
  }
  return false;
}

int loopback_channel::stop(int) {
  if (std::exchange(mOpen, false)) boost::asio::post(*mPool->get_io_service(), [this] { close(); });
  state(STOPPED);
  return 0;
}

int loopback_channel::fini() {
  state(FINISHING);
  close();  // the pool may have stopped before it came to that
  state(FINISHED);
  return 0;
}

}  // namespace mxget
