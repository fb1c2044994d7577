#include "daemon/channels/udp_command_sink.h"

#include <algorithm>
#include <functional>
#include <memory>

namespace mxget {
namespace {

constexpr int kSocketBufferSize = 512 * 1024;

}  // namespace

int udp_command_sink::subscribe(const udp::endpoint& endpoint) {
  const std::scoped_lock lock(mSubscribersLock);
  const auto same = [&](const subscriber& each) { return each.ep_compare(endpoint); };
  if (std::ranges::any_of(mSubscribers, same)) return 0;
  mSubscribers.push_back({endpoint, std::chrono::system_clock::now()});
  return 1;
}

int udp_command_sink::unsubscribe(const udp::endpoint& endpoint) {
  const std::scoped_lock lock(mSubscribersLock);
  const auto same = [&](const subscriber& each) { return each.ep_compare(endpoint); };
  return std::erase_if(mSubscribers, same) > 0 ? 0 : -1;
}

int udp_command_sink::handle_command(std::vector<std::string>& words, std::ostringstream&) {
  return words.empty() ? -1 : 0;
}

// Without SO_REUSEADDR, under which two daemons would share one port.
bool udp_command_sink::open(boost::asio::io_service& service, uint16_t port) {
  mLocal = {boost::asio::ip::address_v4::loopback(), port};
  udp::socket socket(service);
  boost::system::error_code error;
  if (socket.open(udp::v4(), error) || socket.bind(mLocal, error)) return false;
  socket.set_option(udp::socket::receive_buffer_size(kSocketBufferSize));
  socket.set_option(udp::socket::send_buffer_size(kSocketBufferSize));
  socket.non_blocking(true);
  mSocket = std::move(socket);

  for (const char* word : {"subscribe", "unsubscribe"}) {
    registry().register_command(word, std::bind_front(&udp_command_sink::handle_command, this));
  }
  inform_my_port();
  receive();
  return true;
}

void udp_command_sink::receive() {
  mSocket->async_receive_from(boost::asio::buffer(mInput), mSender,
                              std::bind_front(&udp_command_sink::handle_read, this));
}

void udp_command_sink::handle_read(const boost::system::error_code& error, size_t bytes) {
  if (!mSocket) return;
  if (error) return receive();
  std::string_view input(mInput.data(), bytes);
  do {
    const std::string_view line = input.substr(0, input.find('\n'));
    input.remove_prefix(std::min(line.size() + 1, input.size()));
    answer(line.substr(0, line.find_last_not_of('\r') + 1));
  } while (!input.empty());
  receive();
}

void udp_command_sink::answer(std::string_view line) {
  std::ostringstream out;
  run_command(std::string(line), out);
  send(std::move(out).str(), mSender);
}

void udp_command_sink::send(std::string text, const udp::endpoint& to) {
  const auto kept = std::make_shared<const std::string>(std::move(text));
  mSocket->async_send_to(boost::asio::buffer(*kept), to,
                         [kept](const boost::system::error_code&, size_t) {});
}

void udp_command_sink::inform_my_port() {
  const std::scoped_lock lock(mSubscribersLock);
  for (subscriber& each : mSubscribers) inform_my_port_i(each);
}

void udp_command_sink::inform_my_port_i(subscriber& to) {
  send("127.0.0.1:" + std::to_string(mLocal.port()), to.endpoint);
  to.time = std::chrono::system_clock::now();
}

}  // namespace mxget
