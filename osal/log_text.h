#pragma once

#include <string>
#include <string_view>

// What addresses and bodies pass before they are logged: secrets are blanked, and line ends and
// control characters escaped, so that a server cannot forge a line.
std::string LogText(std::string_view text);

// Puts "***" for the value of each secret query item (token=...) and JSON member ("token":...),
// also where they stand quoted or percent-encoded inside another value. The secret names are pwd,
// password, mvtk, stoken, ptoken, token, ckey, sign, signature and cookies, in any case, alone or
// as the last word of a name (access_token, x-sign).
std::string BlankSecrets(std::string_view text);
