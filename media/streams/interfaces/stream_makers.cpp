/*
 * Keeps one process-wide set of makers and answers the folder's factories from it. SetStreamMakers
 * replaces the whole set without a lock, so it has to come before the factory calls that need it.
 * A factory whose maker is empty answers null; only the data source manager falls back to an empty
 * instance, so its callers get a pointer either way.
 */
#include "media/streams/interfaces/stream_makers.h"

#include "common/osal/zud_log.h"

namespace {
constexpr int32_t kModelBased = 2;

// Built on first use, so it works even when a static initializer elsewhere calls it.
StreamMakers& Makers() {
  static StreamMakers makers;
  return makers;
}
}  // namespace

void SetStreamMakers(StreamMakers makers) { Makers() = std::move(makers); }

CDataSourceManager* CDataSourceManager::GetInstance() {
  static CDataSourceManager empty;
  return Makers().dataSources ? Makers().dataSources : &empty;
}

CExtractorFactory* CExtractorFactory::GetInstance() {
  static CExtractorFactory factory;
  return &factory;
}

Owned<CExtractor> CExtractorFactory::Create(const sp<CDataSource>& source) const {
  return source && Makers().extractor ? Makers().extractor(source) : nullptr;
}

std::unique_ptr<CAdaptiveSpeed> CAdaptiveSpeed::create(IDataSourceListener* port,
                                                       ZudGeneralConfig* config,
                                                       IBufferQuery* buffer) {
  return Makers().adaptiveSpeed ? Makers().adaptiveSpeed(port, config, buffer) : nullptr;
}

std::unique_ptr<IBitrateController> CreateBitrateController(int32_t adaptiveType,
                                                            IBufferQuery* sourcer,
                                                            ZudGeneralConfig* config) {
  // Type 2 takes the model, any other positive type the heuristic; 0 and below give no controller.
  const StreamMakers::Controller& make =
      adaptiveType == kModelBased ? Makers().modelController : Makers().heuristicController;
  return adaptiveType > 0 && make ? make(sourcer, config) : nullptr;
}

int32_t ABRM_getModelVersion() {
  ZudLogPrint(LOG_WARNING, kNoTag,
              "[AIABR] weak symbol impl 'ABRM_getModelVersion' to resolve link problem, program "
              "should not come here");
  return 0;
}
