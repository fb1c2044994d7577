/*
 * Takes a snapshot of a stall and names its likely cause. Analyse() asks the packet queue, the
 * extractor, the cache and then the bitrate controller, and Classify() turns the times and gears
 * it found into one category. Questions are messages: a key put in beforehand says what is wanted,
 * and the answer is read from the same message. Answer() asks nobody; it copies the stored
 * snapshot into a query, so it can be called long after the stall.
 */
#include "media/modules/sourcer/abr_impairment.h"

#include "common/osal/saturated.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/modules/sourcer/source_values.h"
#include "media/streams/interfaces/extractor.h"

namespace {
constexpr int32_t kDefaultWindowMinimum = 20;

void AskQueue(IBufferQuery& queue, AbrImpairment& result) {
  AMessage query;
  query.setInt32("buffer full duration", 0);
  queue.GetBufferInfo(&query);
  // 0 or less counts as no answer, and the field keeps its -1; the two plain lookups at the end
  // take whatever is found, 0 included.
  if (int64_t bytes = 0; query.findInt64("buffer full bytes", &bytes) && bytes > 0)
    result.fullBufferBytes = bytes;
  if (const int32_t full = Int32Or(query, "buffer full duration"); full > 0)
    result.fullBufferDuration = full;
  result.route = RouteReport::Read(query);
  query.findInt32("history max buffer size", &result.historyMaxBuffer);
  query.findInt32("buffer bytes", &result.bufferBytes);
}

void AskExtractor(CExtractor& extractor, AbrImpairment& result) {
  AMessage query;
  // Goes in as -1, so an extractor that leaves a key alone still yields unknown.
  query.setInt32("isVariant", -1);
  query.setInt32("frameListCount", -1);
  extractor.GetQoeInfo(&query);
  query.findInt32("isVariant", &result.isAbr);
  query.findInt32("frameListCount", &result.frameListCount);
}

void AskCache(int32_t playerId, AbrImpairment& result) {
  MVMessage request(MV_QUERY_SOURCE_INFO);
  request.setInt32("memq_size", -1);
  request.setInt64("ext_size", -1);
  request.setInt32("incomplete_cnt", -1);
  mvcache_query(playerId, request);
  request.findInt32("memq_size", &result.cacheMemoryQueue);
  request.findInt64("ext_size", &result.cacheExternalSize);
  request.findInt32("incomplete_cnt", &result.cacheIncomplete);
}

// The first match wins, so a stall shortly after the start is put down to the start whatever the
// gear was. With a threshold of 5, 5 s still matches; unknown times are -1 and never match.
ImpairmentCategory Classify(const ABRImpairmentConfig& config, const AbrImpairment& found) {
  const auto within = [](int64_t seconds, int32_t window) {
    return seconds >= 0 && seconds <= window;
  };
  if (within(found.secondsAfterStart, config.thresholdAfterStart)) return IMPAIRMENT_AFTER_START;
  if (within(found.secondsAfterSeek, config.thresholdAfterSeek)) return IMPAIRMENT_AFTER_SEEK;
  const AbrImpairmentInfo& info = found.controller;
  // 0 is a valid threshold; only a negative one gives way to the default.
  const int32_t ample =
      config.bufferThreshold >= 0 ? config.bufferThreshold : kDefaultWindowMinimum;
  if (info.windowMinimum > ample) return IMPAIRMENT_SUDDEN;
  // An unknown gear of -1 loses to the known one. With lowest 0, available lowest 1 and current 2,
  // the bound is 1 and the gear was too high; at current 1 there was no lower gear to go to.
  const int32_t lowest = std::max(info.lowestGear, info.availableLowestGear);
  if (lowest < 0) return IMPAIRMENT_OTHER;
  return info.currentGear > lowest ? IMPAIRMENT_GEAR_TOO_HIGH : IMPAIRMENT_LOWEST_GEAR;
}
}  // namespace

AbrImpairment AbrImpairment::Analyse(const ABRImpairmentConfig& config,
                                     const Witnesses& witnesses) {
  AbrImpairment result;
  if (config.collectionEnable < 1) return result;
  // Whole seconds, rounded down: 5999 ms become 5.
  if (witnesses.sinceStart) result.secondsAfterStart = *witnesses.sinceStart / 1000;
  if (witnesses.sinceSeek) result.secondsAfterSeek = *witnesses.sinceSeek / 1000;
  AskQueue(witnesses.queue, result);
  AskExtractor(witnesses.extractor, result);
  AskCache(witnesses.playerId, result);

  AbrImpairmentInfo info;
  // What the others said is kept, but the category stays unknown without the controller.
  if (!witnesses.controller || witnesses.controller->GetImpairmentInfo(&info) != ME_OK)
    return result;
  if (info.lowestGearSegments <= 0) info.lowestGearSegments = -1;
  if (info.averageSpeed <= 0) info.averageSpeed = -1;
  result.controller = info;
  result.category = Classify(config, result);
  return result;
}

void AbrImpairment::Answer(AMessage* query) const {
  const std::pair<const char*, int32_t> items[] = {
      {"impairment category", category},
      {"lowest gear ts count", controller.lowestGearSegments},
      {"avg download speed", controller.averageSpeed},
      {"lowest gear", controller.lowestGear},
      {"current gear", controller.currentGear},
      {"avaiable lowest gear", controller.availableLowestGear},
      {"full buffer duration", fullBufferDuration},
      {"abr switch method", controller.switchMethod},
      {"is abr", isAbr},
      {"hist max buffer", historyMaxBuffer},
      {"frame list count", frameListCount},
      {"current buff bytes", bufferBytes},
      {"nc mem queue size", cacheMemoryQueue},
      {"nc incomplete", cacheIncomplete},
      {"abr current gear ts number", controller.currentGearSegments},
      {"abr timeout flag", controller.timeoutFlag},
      {"abr pre ts download time", controller.previousDownloadTime},
      {"abr current ts download time", controller.currentDownloadTime},
      {"abr ts number from start", controller.segmentsFromStart},
      {"abr ts number from seek", controller.segmentsFromSeek},
      {"abr pre download gear", controller.previousDownloadGear},
      {"abr start gear method", controller.startGearMethod},
      {"abr start gear index", controller.startGearIndex},
      {"abr pre switch method", controller.previousSwitchMethod},
      {"abr seek gear index", controller.seekGearIndex}};
  for (const auto& [name, value] : items) query->setInt32(name, value);
  query->setInt64("full buffer bytes", fullBufferBytes);
  query->setInt64("duration after start", secondsAfterStart);
  query->setInt64("duration after seek", secondsAfterSeek);
  // Held in 64 bits but answered in 32, so a large size is capped.
  query->setInt32("nc ext size", Saturated(cacheExternalSize));
  route.Write(query);
}
