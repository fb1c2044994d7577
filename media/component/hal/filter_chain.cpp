/*
 * Builds and runs an FFmpeg filter graph through a table of library functions. The first failure
 * sets mbFailed, which the later steps check before they call the library, so a caller can add its
 * filters unchecked and look only at what Start returns. After that, frames go in at the source
 * and come out at the sink.
 */
#include "media/component/hal/filter_chain.h"

extern "C" {
#include <libavutil/opt.h>
}

FilterChain::FilterChain() {
  // When the table lacks this function the chain counts as failed at once, and the other functions
  // are not called.
  mpGraph = mFilters.allocGraph ? mFilters.allocGraph() : nullptr;
  mbFailed = mpGraph == nullptr;
  if (mpGraph) mpGraph->nb_threads = 1;
}

FilterChain::~FilterChain() {
  if (mpGraph) mFilters.freeGraph(&mpGraph);
}

// Links the first output of the filter before it to the first input of the new one. With no filter
// before it, the new one stays unlinked, as a source must.
AVFilterContext* FilterChain::Add(const char* filter, const char* arguments,
                                  AVFilterContext* after) {
  AVFilterContext* added = nullptr;
  if (mbFailed) return nullptr;
  const AVFilter* const kind = mFilters.findFilter(filter);
  if (!kind || mFilters.createFilter(&added, kind, nullptr, arguments, nullptr, mpGraph) < 0 ||
      (after && mFilters.link(after, 0, added, 0) < 0)) {
    mbFailed = true;
  }
  return added;
}

// The path is no argument text: there, its signs would have a meaning.
AVFilterContext* FilterChain::AddFile(const std::string& path) {
  if (mbFailed) return nullptr;
  AVFilterContext* const file =
      mFilters.allocFilter(mpGraph, mFilters.findFilter("movie"), nullptr);
  if (!file || av_opt_set(file, "filename", ("file:" + path).c_str(), AV_OPT_SEARCH_CHILDREN) < 0 ||
      mFilters.initFilter(file, nullptr) < 0) {
    mbFailed = true;
  }
  return file;
}

// For filters with several inputs: Add links only input 0, and the others are joined here.
void FilterChain::Join(AVFilterContext* from, AVFilterContext* to, int input) {
  if (!mbFailed && mFilters.link(from, 0, to, input) < 0) mbFailed = true;
}

bool FilterChain::Start(AVFilterContext* source, AVFilterContext* sink) {
  mpSource = source;
  mpSink = sink;
  // Checks the links and settles the formats between the filters, so it must follow the last Add
  // or Join.
  mbFailed = mbFailed || mFilters.configure(mpGraph, nullptr) < 0;
  return !mbFailed;
}

bool FilterChain::Put(const AVFrame* frame) {
  return !mbFailed && mFilters.putCopy(mpSource, frame) >= 0;
}

sp<AVFrame> FilterChain::Take() {
  const sp<AVFrame> frame = NewFrame();
  // Null stands for a failure and for the end of the stream as well as for a lack of input.
  return !mbFailed && mFilters.takeFrame(mpSink, frame.get(), 0) >= 0 ? frame : nullptr;
}
