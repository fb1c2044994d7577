/*
 * Loads libmpv at run time and offers its functions as typed pointers, so the program starts
 * without the library. The first call of mpv() does the loading, and later calls share the result.
 * Code has to see that create is not null, or hold a handle or render context made through it,
 * before it calls the other pointers.
 */
#pragma once

#include <mpv/client.h>
#include <mpv/render.h>

#include "common/osal/late_library.h"

// libmpv's functions, all null when it is not installed. With what it needs it takes 8 MB, and
// most films play without it.
struct MpvLibrary {
  // The upper 16 bits are the major version. It must match the 2 in the library's name, as the
  // pointer types come from the headers and a library of another major version may have other
  // signatures.
  static_assert(MPV_CLIENT_API_VERSION >> 16 == 2);
  // Has to stay the first member: members are initialised in the order of their declaration, and
  // the pointers below are looked up in it.
  const LateLibrary library{"libmpv.so.2"};

  // decltype takes the type from the header without using the function, so no link to the library
  // arises.
  decltype(&mpv_create) create = library["mpv_create"];
  decltype(&mpv_initialize) initialize = library["mpv_initialize"];
  decltype(&mpv_terminate_destroy) terminateDestroy = library["mpv_terminate_destroy"];
  decltype(&mpv_set_option_string) setOptionString = library["mpv_set_option_string"];
  decltype(&mpv_set_property_async) setPropertyAsync = library["mpv_set_property_async"];
  decltype(&mpv_get_property_async) getPropertyAsync = library["mpv_get_property_async"];
  decltype(&mpv_observe_property) observeProperty = library["mpv_observe_property"];
  decltype(&mpv_command_async) commandAsync = library["mpv_command_async"];
  decltype(&mpv_wait_event) waitEvent = library["mpv_wait_event"];
  decltype(&mpv_set_wakeup_callback) setWakeupCallback = library["mpv_set_wakeup_callback"];

  decltype(&mpv_render_context_create) renderContextCreate = library["mpv_render_context_create"];
  decltype(&mpv_render_context_free) renderContextFree = library["mpv_render_context_free"];
  decltype(&mpv_render_context_update) renderContextUpdate = library["mpv_render_context_update"];
  decltype(&mpv_render_context_render) renderContextRender = library["mpv_render_context_render"];
  decltype(&mpv_render_context_set_update_callback) renderContextSetUpdateCallback =
      library["mpv_render_context_set_update_callback"];
};

inline const MpvLibrary& mpv() {
  // Initialised once even when several threads come first together.
  static const MpvLibrary library;
  return library;
}
