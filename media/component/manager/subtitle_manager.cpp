/*
 * Keeps the process-wide maker, null until one is registered, in an atomic for use across threads.
 */
#include "media/component/manager/subtitle_manager.h"

#include <atomic>

namespace {
std::atomic<SubtitleManagerMaker> gMaker{nullptr};
}  // namespace

void RegisterSubtitleManager(SubtitleManagerMaker maker) { gMaker = maker; }

SubtitleManagerMaker RegisteredSubtitleManager() { return gMaker; }
