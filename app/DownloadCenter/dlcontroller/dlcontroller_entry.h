#pragma once

#include <cstdint>
#include <string>

// The whole daemon client behind one function. One thread at a time may call it.
//
//   name                            param                       handle
//   internal.init, .start, .stop, .fini, .pulse
//   internal.logm                   a Log_Manager
//   internal.external-func          where to put this function
//   internal.createDlcontroller     the working path, a C text  where to put the handle
//   internal.releaseDlcontroller                                the handle
//   internal.setCallback, ...2      an IDLControllerCallback    the handle
//   internal.request                a dlcrequest                the handle
//
// It answers -1 for a handle that is no controller's, and with a good one -99 for an unknown name
// or a missing param.
int dlcontroller_entry(const char* name, int, int, void* param, void* handle);
using dlcontroller_entry_function = decltype(&dlcontroller_entry);

struct dlcontroller_descriptor {
  static constexpr uint32_t kWantsEntry = 0x40;

  int64_t format = 0;
  int32_t type_code = 0;
  std::string tag = {};
  std::string short_name = {};
  std::string full_name = {};
  int32_t module_code = 0;
  uint32_t flags = 0;
  dlcontroller_entry_function entry = nullptr;
};

// Fills the descriptor. -1 without one, or when `reserved` is above 0.
int dlcontroller_startup(dlcontroller_descriptor* descriptor, int reserved);
