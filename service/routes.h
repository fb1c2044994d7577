#pragma once

#include <string>

#include "service/interface.h"

namespace service {

// What a request asks for: the open API's action, the gateway's API in lower case, else its path,
// or the part of it under which one interface takes all, such as "/media/".
std::string interfaceOf(const HttpRequest& request);

// Fills in the question's parameters, checks its signature and asks its interface. Blocks.
Answer answerTo(Question question);

}  // namespace service
