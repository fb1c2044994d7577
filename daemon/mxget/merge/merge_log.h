#pragma once

#include "daemon/xo/runtime/log_manager.h"

namespace mxget {

inline xo::common::Log_Manager& merge_log() {
  return *xo::common::Singleton<xo::common::Log_Manager>::instance();
}

}  // namespace mxget
