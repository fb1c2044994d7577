/*
 * Lets programs link without a speed model: a library's strong definitions replace these weak
 * ones.
 */
#include "media/streams/speed/speed_model.h"

[[gnu::weak]] bool SMARTSPEED_isReady() { return false; }

[[gnu::weak]] int32_t SMARTSPEED_predict(int32_t, const float*, const float*, const float*,
                                         const float*, const float*, const float*, const float*) {
  return -1;
}
