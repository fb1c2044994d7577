/*
 * Loads FFmpeg's filter functions at run time and offers them as typed pointers through one shared
 * table. The first call of avfilter() opens the library and looks up the names; later calls return
 * the same table. Callers have to check for null before they use a pointer.
 */
#pragma once

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#include "common/osal/late_library.h"

// FFmpeg's filters, all null when they are not installed. With what they need they are long to
// load, and most films play without them.
struct FilterLibrary {
  // Has the major version of the headers, because the pointer types below come from their
  // declarations. It must stay the first member: members are initialised in the order of
  // declaration, and the others are looked up in it.
  const LateLibrary library{"libavfilter.so." AV_STRINGIFY(LIBAVFILTER_VERSION_MAJOR)};

  decltype(&avfilter_graph_alloc) allocGraph = library["avfilter_graph_alloc"];
  decltype(&avfilter_graph_free) freeGraph = library["avfilter_graph_free"];
  decltype(&avfilter_get_by_name) findFilter = library["avfilter_get_by_name"];
  decltype(&avfilter_graph_create_filter) createFilter = library["avfilter_graph_create_filter"];
  decltype(&avfilter_graph_alloc_filter) allocFilter = library["avfilter_graph_alloc_filter"];
  decltype(&avfilter_init_dict) initFilter = library["avfilter_init_dict"];
  decltype(&avfilter_link) link = library["avfilter_link"];
  decltype(&avfilter_inout_alloc) allocEnd = library["avfilter_inout_alloc"];
  decltype(&avfilter_inout_free) freeEnd = library["avfilter_inout_free"];
  decltype(&avfilter_graph_parse_ptr) parse = library["avfilter_graph_parse_ptr"];
  decltype(&avfilter_graph_config) configure = library["avfilter_graph_config"];

  decltype(&av_buffersrc_add_frame) putFrame = library["av_buffersrc_add_frame"];
  decltype(&av_buffersrc_write_frame) putCopy = library["av_buffersrc_write_frame"];
  decltype(&av_buffersink_get_frame_flags) takeFrame = library["av_buffersink_get_frame_flags"];
};

inline const FilterLibrary& avfilter() {
  static const FilterLibrary library;
  return library;
}
