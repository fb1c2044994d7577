#pragma once

#include "media/rezav/config/config.h"

// The direct way up for those who don't report through the engine's thread.
struct AppReporter {
  static constexpr const char* kProcItem = "app msg report proc";
  static constexpr const char* kContextItem = "app msg report context";

  static AppReporter Of(const ZudGeneralConfig& config) {
    return {config.GetPointer<AppMsgProc>(kProcItem), config.GetPointer<void>(kContextItem)};
  }
  void StoreIn(ZudGeneralConfig& config) const {
    config.SetPointer(kProcItem, proc);
    config.SetPointer(kContextItem, context);
  }
  // False when nobody listens.
  bool Post(SMsg& msg) const {
    if (!proc || !context) return false;
    proc(context, msg);
    return true;
  }

  AppMsgProc* proc = nullptr;
  void* context = nullptr;
};
