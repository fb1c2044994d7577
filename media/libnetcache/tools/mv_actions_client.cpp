/*
 * Keeps one maker for the whole process; it is loaded once per call, so test and call see the same
 * pointer.
 */
#include "media/libnetcache/tools/mv_actions_client.h"

#include <atomic>

namespace {
std::atomic<MVActionsClientMaker> gMaker{nullptr};
}

void mv_set_actions_client_maker(MVActionsClientMaker maker) { gMaker = maker; }

std::unique_ptr<IMVActionsClient> mv_make_actions_client() {
  if (const MVActionsClientMaker maker = gMaker) return maker();
  return std::make_unique<MVEmptyActionsClient>();
}
