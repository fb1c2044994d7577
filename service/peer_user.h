#pragma once

#include <boost/asio/ip/tcp.hpp>

namespace service {

// Whether the other end of this connection, from 127.0.0.1, is a socket of the user who runs this
// program. What can't be told counts as a stranger's, as does an end that is closed already.
bool isOfThisUser(const boost::asio::ip::tcp::socket& connection);

}  // namespace service
