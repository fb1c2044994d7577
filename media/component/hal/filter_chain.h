#pragma once

#include <string>

#include "media/platform/filter_library.h"
#include "media/rezav/base/records.h"

// FFmpeg's filters, one behind the other; a second line of them may join. After a step that has
// failed the others do nothing, and no frame comes out.
class FilterChain {
 public:
  FilterChain();
  ~FilterChain();
  FilterChain(const FilterChain&) = delete;
  FilterChain& operator=(const FilterChain&) = delete;

  AVFilterContext* Add(const char* filter, const char* arguments, AVFilterContext* after);
  // The pictures of a file.
  AVFilterContext* AddFile(const std::string& path);
  void Join(AVFilterContext* from, AVFilterContext* to, int input);
  // After the last filter. False when the chain can't be used.
  bool Start(AVFilterContext* source, AVFilterContext* sink);

  // Null ends the stream.
  bool Put(const AVFrame* frame);
  // Null when no frame is ready.
  sp<AVFrame> Take();

 private:
  const FilterLibrary& mFilters = avfilter();
  AVFilterGraph* mpGraph = nullptr;
  AVFilterContext* mpSource = nullptr;
  AVFilterContext* mpSink = nullptr;
  bool mbFailed = false;
};
