/*
 * Hands the registry two entries for sourcers, each with the functions that create a module and
 * parse a source. The adaptive one is registered first.
 */
#include "media/modules/sourcer/sourcers.h"

#include "media/modules/sourcer/corvix_sourcer.h"
#include "media/modules/sourcer/ffmpeg_queue_sourcer.h"
#include "media/rezav/module/registry.h"

void RegisterSourcers() {
  // Static, because the registry gets the addresses of both entries and this function returns.
  static constexpr SModuleRegEntry kAdaptive{"Module Corvix Sourcer", CModuleCorvixSourcer::Create,
                                             CModuleCorvixSourcer::ParseSource,
                                             CModuleCorvixSourcer::ClearParser};
  static constexpr SModuleRegEntry kGeneral{"Module FFMpeg Queue Sourcer",
                                            CreateModule<CModuleFFMpegQueueSourcer>,
                                            CModuleFFMpegQueueSourcer::ParseFile};
  RegisterModule(KIND_SOURCER, &kAdaptive);
  RegisterModule(KIND_SOURCER, &kGeneral);
}
