/*
 * Fills the table of functions through which the cache makes its sources and its preload manager,
 * each source maker passing on just those fields of the request that its class takes. Sources are
 * made as shared pointers, the manager as a unique one.
 */
#include "media/libnetcache/api/source_makers.h"

#include "media/libnetcache/chunk/mv_timed_source.h"
#include "media/libnetcache/preload/mv_preload_source.h"
#include "media/libnetcache/preload/preload_manager.h"
#include "media/libnetcache/source/mv_cache_source.h"
#include "media/libnetcache/source/mv_general_source.h"

MVMakers mv_source_makers() {
  MVMakers makers;

  // Whole files
  makers.cacheSource = [](const MVSourceRequest& request) {
    return std::make_shared<CMVCacheSource>(request.context, request.sourceId, request.url);
  };

  // Slices
  makers.generalSource = [](const MVSourceRequest& request) {
    // Gets the player's id but no URL, unlike the other sources here.
    return std::make_shared<CMVGeneralSource>(request.context, request.playerId, request.sourceId);
  };

  // Timed streams and preloading
  makers.timedSource = [](const MVSourceRequest& request) {
    return std::make_shared<CMVTimedSource>(request.context, request.sourceId, request.url,
                                            request.fileId);
  };
  makers.preloadSource = [](const MVSourceRequest& request) {
    return std::make_shared<CMVPreloadSource>(request.context, request.url, request.fileId,
                                              request.callback, request.callbackContext);
  };
  // Built from the cache itself, not from a request.
  makers.preloadManager = [](IMVCacheManager& cache) {
    return std::make_unique<PreloadManager>(cache);
  };

  return makers;
}
