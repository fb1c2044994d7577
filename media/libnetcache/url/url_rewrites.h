#pragma once

#include <string>
#include <string_view>

// The ways between the URLs of one file. A proxy URL carries the content server's in its path:
//   http://127.0.0.1:6666/HOST/path?iscdn=p2p
//   http://127.0.0.1:6666/pcdn/h/x/HOST/path?iscdn=p2p
//   http://127.0.0.1:6666/pcdn/s/a/b/c/HOST/path?iscdn=p2p
// A URL that a rewrite isn't meant for, or in which it misses its landmark, comes back as it is.

// The URL that a proxy URL carries. The marker stays.
std::string toCdnUrl(std::string_view url);
// Puts `domain` in place of the content server, in a proxy URL too.
std::string replaceUrlDomain(std::string_view url, std::string_view domain);
// Hands the proxy the content server's addresses, which are joined by '_'.
std::string concatP2PUrl(std::string_view url, std::string_view ips);
// Not for the proxy, which speaks plain HTTP.
std::string toHttpsUrl(std::string_view url);

// False for the address of a page, to which a captive portal would redirect.
bool isLegalUrl(std::string_view url);
