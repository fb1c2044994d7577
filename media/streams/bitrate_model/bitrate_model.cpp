/*
 * Lets the program link without a model: the linker prefers a strong definition to these
 * fallbacks.
 */
#include "media/streams/bitrate_model/bitrate_model.h"

[[gnu::weak]] bool ABRM_isReady() { return false; }

[[gnu::weak]] int32_t ABRM_predict(int32_t, const int32_t*, const float*, const float*,
                                   const float*, const float*, const float*, const float*) {
  return -1;
}
