#include "libnetcache/api/source_makers.h"

#include "libnetcache/source/mv_cache_source.h"
#include "libnetcache/source/mv_general_source.h"

MVMakers mv_source_makers() {
  MVMakers makers;

  // Whole files
  makers.cacheSource = [](const MVSourceRequest& request) {
    return std::make_shared<CMVCacheSource>(request.context, request.sourceId, request.url);
  };

  // Slices
  makers.generalSource = [](const MVSourceRequest& request) {
    return std::make_shared<CMVGeneralSource>(request.context, request.playerId, request.sourceId);
  };

  // Timed streams and preloading

  return makers;
}
