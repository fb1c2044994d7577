#pragma once

#include <string>
#include <string_view>

// What addresses and bodies pass before they are logged: secrets are blanked, and line ends and
// control characters escaped, so that a server cannot forge a line.
std::string LogText(std::string_view text);

// Puts "***" for the value of each secret query item (token=...), JSON member ("token":...), header
// line (Cookie: ...) and XML element, also where it stands quoted or percent-encoded inside another
// value, and for the password in an address. The secret names are pwd, password, mvtk, stoken,
// ptoken, token, ckey, sign, signature, cookie and cookies, in any case, alone or as the last word
// of a name (access_token, accessToken, x-sign).
std::string BlankSecrets(std::string_view text);
