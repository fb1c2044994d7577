/*
 * Registers the two sourcer modules, the adaptive one ahead of the general one, which has no
 * function for clearing a parser.
 */
#include "rezav/sourcer/sourcers.h"

#include "rezav/module/registry.h"
#include "rezav/sourcer/corvix_sourcer.h"
#include "rezav/sourcer/ffmpeg_queue_sourcer.h"

void RegisterSourcers() {
  // Static storage keeps the entries alive after the return; the registry gets only their
  // addresses.
  static constexpr SModuleRegEntry kAdaptive{
      "Module Corvix Sourcer", CreateModule<CModuleCorvixSourcer>,
      CModuleCorvixSourcer::ParseSource, CModuleCorvixSourcer::ClearParser};
  static constexpr SModuleRegEntry kGeneral{"Module FFMpeg Queue Sourcer",
                                            CreateModule<CModuleFFMpegQueueSourcer>,
                                            CModuleFFMpegQueueSourcer::ParseFile};
  RegisterModule(KIND_SOURCER, &kAdaptive);
  RegisterModule(KIND_SOURCER, &kGeneral);
}
