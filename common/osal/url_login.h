#pragma once

#include <string>
#include <string_view>

// An address to which another one has led, with the other's login if it is on the same server. As
// in a browser, no other scheme, host or port gets it.
std::string WithLoginOf(std::string_view base, std::string target);
