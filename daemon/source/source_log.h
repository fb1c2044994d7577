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

}  // namespace mxget
