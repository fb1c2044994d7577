#pragma once

#include <cstdint>

// What the controller of slices finds in its queue, besides MV_LOAD_SLICE_RESET,
// MV_LOAD_SLICE_APPEND, MV_NOTICE_SLICE_SIZE and MV_NOTICE_JITTER.
enum MVSliceMessage : int32_t {
  // From a session, with "handle" and "session".
  MV_SLICE_CONNECTION = 4097,  // "connect_ip" or "new_connection"
  MV_SLICE_DOWNLOAD_END = 4098,
  MV_SLICE_COMPLETE = 4099,
  MV_SLICE_DOWNLOAD_ERROR = 4100,   // "error_code"
  MV_SLICE_OUT_OF_TIME = 4101,      // the slice's budget is used up
  MV_SLICE_REQUEST_TIMEOUT = 4102,  // no first byte; "error_code"
  MV_SLICE_DATA_TIMEOUT = 4103,     // not acted on: it is the reader who resets a stalled transfer

  MV_SLICE_ADDED = 4353,
  MV_SLICE_SPARE = 4354,
  MV_SLICE_RELEASE = 4355,
  MV_SLICE_RESUME = 4356,
  MV_SLICE_CONFIG_SPEED = 4357,
  MV_SLICE_ABORT = 4360,
  MV_SLICE_CANCEL = 4361,        // "action for slice id"
  MV_SLICE_SCAN = 4362,          // "needDoScan", "streamtypecode", "sliceid"
  MV_SLICE_MAX_TASK_NUM = 4363,  // "max_task_num"
};
