#pragma once

#include <dlfcn.h>

#include "common/osal/zud_log.h"

// A C library that few runs need: it is loaded when this is made, not at each start. It stays.
class LateLibrary {
 public:
  explicit LateLibrary(const char* name) : mHandle(dlopen(name, RTLD_LAZY)) {
    if (!mHandle) ZudLogPrint(LOG_ERROR, "LateLibrary", "%s", dlerror());
  }

  // Becomes a pointer to any function: null when the library or the function is missing.
  class Symbol {
   public:
    explicit Symbol(void* address) : mAddress(address) {}
    template <class Function>
    operator Function*() const {
      return reinterpret_cast<Function*>(mAddress);
    }

   private:
    void* mAddress;
  };
  Symbol operator[](const char* name) const {
    return Symbol(mHandle ? dlsym(mHandle, name) : nullptr);
  }

 private:
  void* mHandle;
};
