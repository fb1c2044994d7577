#pragma once

#include <cstdint>

#include "common/foundation/a_message.h"

// How those who steer a download learn how full the sourcer's queue is. Any thread may call, with
// locks of its own held.
class IBufferQuery {
 public:
  // Answers the int32 item that the message holds: "buffer duration", "buffer low duration",
  // "buffer high duration" or "buffer full duration", in milliseconds.
  virtual int32_t GetBufferInfo(AMessage* query) = 0;

 protected:
  virtual ~IBufferQuery() = default;
};
