#pragma once

#include <array>
#include <boost/asio/ip/udp.hpp>
#include <chrono>
#include <mutex>
#include <optional>
#include <string_view>

#include "daemon/channels/loopback_channel.h"

namespace mxget {

/// Answers each line of a datagram with a datagram. Tells its subscribers which port it has got.
class udp_command_sink : public loopback_channel {
 public:
  using udp = boost::asio::ip::udp;

  udp_command_sink() : loopback_channel("udp_cmd_sink") {}

  /// 1 when added, 0 when it is listed already. Any thread may call this and the next.
  int subscribe(const udp::endpoint& endpoint);
  /// -1 when it isn't listed.
  int unsubscribe(const udp::endpoint& endpoint);

  /// The words "subscribe" and "unsubscribe", which are accepted without effect.
  virtual int handle_command(std::vector<std::string>& words, std::ostringstream& out);

 private:
  struct subscriber {
    bool ep_compare(const udp::endpoint& other) const { return endpoint == other; }

    udp::endpoint endpoint;
    std::chrono::system_clock::time_point time;  // of subscribing, then of the last announcement
  };

  bool open(boost::asio::io_service& service, uint16_t port) override;
  void close() override { mSocket.reset(); }

  void receive();
  void handle_read(const boost::system::error_code& error, size_t bytes);
  void answer(std::string_view line);
  void send(std::string text, const udp::endpoint& to);
  void inform_my_port();
  void inform_my_port_i(subscriber& to);

  std::optional<udp::socket> mSocket;
  udp::endpoint mLocal;
  udp::endpoint mSender;
  std::array<char, 1500> mInput{};  // a longer datagram is cut

  std::mutex mSubscribersLock;
  std::vector<subscriber> mSubscribers;
};

}  // namespace mxget
