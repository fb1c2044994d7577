#include "libnetcache/api/source_makers.h"

MVMakers mv_source_makers() {
  MVMakers makers;

  // Whole files

  // Slices

  // Timed streams and preloading

  return makers;
}
