#include "app/ComponentCenter/web/web_engine.h"

#include <dlfcn.h>

// Never unloaded: the engine's threads run to the end.
WebEngine* webEngine() {
  static WebEngine* const engine = []() -> WebEngine* {
    void* const module = dlopen("mirvo_web.so", RTLD_LAZY);
    void* const entry = module ? dlsym(module, "mirvoWebEngine") : nullptr;
    if (entry) return reinterpret_cast<WebEngine* (*)()>(entry)();
    qWarning("No web pages: %s", dlerror());
    return nullptr;
  }();
  return engine;
}
