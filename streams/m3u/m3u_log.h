#pragma once

#include "osal/zud_log.h"

#define M3ULog(level, ...) ZudLogPrint(level, "hlx_hls_m3uplaylistparser", __VA_ARGS__)
