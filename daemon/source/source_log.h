#pragma once

#include <cinttypes>

#include "common/osal/log_text.h"
#include "common/xo/runtime/log_manager.h"

// What both services' sources log with. Addresses and answers pass BlankSecrets first.
namespace mxget {

using xo::common::LM_DEBUG;
using xo::common::LM_INFO;
using xo::common::LM_RAW;
using xo::common::logger;

// What is logged of an answer that can't be read: it may be megabytes of anything.
inline std::string_view beginning_of(std::string_view answer) { return answer.substr(0, 1000); }

}  // namespace mxget
