/*
 * Runs sound through a libavfilter chain: a source described like the model frame, padding, the
 * tempo filter, and a sink that accepts only 16-bit stereo at 44100 Hz. Create builds the whole
 * chain or returns null. Put and Take then move frames through it and count the samples on either
 * side, and HeldTicks turns both counts into a time. Finish closes the source, so it comes after
 * the last Put.
 */
#include "media/component/speed/tempo_graph.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <cmath>
#include <string>

#include "common/osal/zud_log.h"
#include "media/platform/filter_library.h"
#include "media/rezav/base/records.h"

namespace {

// What comes out of atempo is ahead of what went in by half its window.
constexpr int kSkippedSamples = 1024;
// It gives back nothing of a sound that is shorter than its window, and may keep the last moment of
// any.
constexpr char kPadded[] = "apad=pad_dur=0.1,";

bool Check(bool ok, const char* step) {
  if (!ok) ZudLogPrint(LOG_ERROR, kSpeedTag, "CAudioSpeedComponent::%s error \n", step);
  return ok;
}

// An open end of a filter description.
struct GraphEnd {
  GraphEnd(const char* name, AVFilterContext* filter) {
    if (!end) return;
    // The name has to be a heap copy, because freeing the end frees its name as well.
    end->name = av_strdup(name);
    end->filter_ctx = filter;
  }
  ~GraphEnd() { avfilter().freeEnd(&end); }

  AVFilterInOut* end = avfilter().allocEnd();
};

// The option is a binary list, given here with a single value, and its length is counted in bytes.
// The search flag is needed because the options belong to the filter's private part.
template <class T>
bool SetOnly(AVFilterContext* sink, const char* list, T value) {
  return av_opt_set_bin(sink, list, reinterpret_cast<const uint8_t*>(&value), sizeof(value),
                        AV_OPT_SEARCH_CHILDREN) >= 0;
}

bool Append(AVFrame* frame, const AVFrame& more) {
  const sp<AVFrame> both = NewFrame();
  both->format = frame->format;
  both->sample_rate = frame->sample_rate;
  both->nb_samples = frame->nb_samples + more.nb_samples;
  av_channel_layout_default(&both->ch_layout, TempoGraph::kChannels);
  if (av_frame_get_buffer(both.get(), 0) < 0) return false;
  av_samples_copy(both->data, frame->data, 0, 0, frame->nb_samples, TempoGraph::kChannels,
                  TempoGraph::kFormat);
  av_samples_copy(both->data, more.data, frame->nb_samples, 0, more.nb_samples,
                  TempoGraph::kChannels, TempoGraph::kFormat);
  // av_frame_move_ref overwrites its target without releasing it, so the old buffers must go
  // first. Until here a failure leaves the frame as it was.
  av_frame_unref(frame);
  av_frame_move_ref(frame, both.get());
  return true;
}

}  // namespace

TempoGraph::Format TempoGraph::FormatOf(const AVFrame& frame) {
  const AVChannelLayout& layout = frame.ch_layout;
  // Only a native layout is sure to keep a mask in this union. A custom one keeps a pointer there,
  // which could differ between frames of the same format.
  return {frame.sample_rate, frame.format, layout.nb_channels,
          layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0};
}

std::unique_ptr<TempoGraph> TempoGraph::Create(const char* description, const AVFrame& model) {
  std::unique_ptr<TempoGraph> graph(new TempoGraph(FormatOf(model)));
  return graph->configure_audio_filters(description) ? std::move(graph) : nullptr;
}

TempoGraph::~TempoGraph() {
  if (mpGraph) avfilter().freeGraph(&mpGraph);
}

bool TempoGraph::configure_audio_filters(const char* description) {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::configure_audio_filters enter \n");
  mpGraph = avfilter().allocGraph ? avfilter().allocGraph() : nullptr;
  if (!Check(mpGraph != nullptr, "configure_audio_filters avfilter_graph_alloc")) return false;
  // These two settings keep the filters on the caller's thread. They come before the first filter
  // is created, because that is when the graph would set up its threads.
  mpGraph->nb_threads = 1;
  mpGraph->thread_type = 0;
  av_opt_set(mpGraph, "aresample_swr_opts", "", 0);
  return CreateSource() && CreateSink() &&
         Check(configure_filtergraph(description), " config configure_audio_filters");
}

bool TempoGraph::CreateSource() {
  const char* format = av_get_sample_fmt_name(static_cast<AVSampleFormat>(mInput.sampleFormat));
  // For 16-bit stereo at 48000 Hz this gives
  // sample_rate=48000:sample_fmt=s16:channels=2:time_base=1/48000, and a known layout adds
  // channel_layout=0x3.
  AString arguments =
      AString::format("sample_rate=%d:sample_fmt=%s:channels=%d:time_base=%d/%d", mInput.rate,
                      format ? format : "none", mInput.channels, 1, mInput.rate);
  if (mInput.layout != 0) arguments.append(AString::format(":channel_layout=0x%lx", mInput.layout));
  if (avfilter().createFilter(&mpSource, avfilter().findFilter("abuffer"), "zplay_abuffer",
                              arguments.c_str(), nullptr, mpGraph) >= 0)
    return true;
  ZudLogPrint(LOG_ERROR, kSpeedTag,
              "CAudioSpeedComponent::configure_audio_filters avfilter_graph_create_filter abuffer "
              "error:%s \n",
              arguments.c_str());
  return false;
}

// The limits must be in place before the graph is configured, because libavfilter then settles the
// formats and inserts the conversions needed to meet them.
bool TempoGraph::CreateSink() {
  return Check(avfilter().createFilter(&mpSink, avfilter().findFilter("abuffersink"),
                                       "zplay_abuffersink", nullptr, nullptr, mpGraph) >= 0,
               "configure_audio_filters avfilter_graph_create_filter abuffersink") &&
         Check(SetOnly(mpSink, "sample_fmts", kFormat),
               "configure_audio_filters av_opt_set sample_fmts") &&
         Check(av_opt_set_int(mpSink, "all_channel_counts", 0, AV_OPT_SEARCH_CHILDREN) >= 0,
               "configure_audio_filters av_opt_set all_channel_counts") &&
         Check(SetOnly(mpSink, "sample_rates", kRate),
               "configure_audio_filters av_opt_set sample_rates") &&
         Check(av_opt_set(mpSink, "ch_layouts", "stereo", AV_OPT_SEARCH_CHILDREN) >= 0,
               "configure_audio_filters channel_layouts");
}

bool TempoGraph::configure_filtergraph(const char* description) {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::filtergraph=%s", description);
  // The labels are seen from the description: the output of the source feeds its open input "in",
  // and its open output "out" feeds the sink.
  GraphEnd output("in", mpSource);
  GraphEnd input("out", mpSink);
  // For speed 1.5 the text is apad=pad_dur=0.1,atempo=1.50. The padding stands first, so that its
  // silence pushes the last real sound through the tempo filter once the source is closed.
  return Check(output.end && input.end, "configure_filtergraph avfilter_inout_alloc") &&
         Check(avfilter().parse(mpGraph, (std::string(kPadded) + description).c_str(), &input.end,
                                &output.end, nullptr) >= 0,
               "configure_filtergraph avfilter_graph_parse_ptr") &&
         avfilter().configure(mpGraph, nullptr) >= 0;
}

bool TempoGraph::Put(AVFrame* frame) {
  // Read beforehand, because the frame is empty after it has been put.
  const int samples = frame->nb_samples;
  if (avfilter().putFrame(mpSource, frame) < 0) return false;
  mPutSamples += samples;
  return true;
}

bool TempoGraph::Finish() { return avfilter().putFrame(mpSource, nullptr) >= 0; }

// Frames of changing length yield now none, now several. Left in the graph, those would pile up and
// the sound would fall behind the clock.
bool TempoGraph::Take(AVFrame* frame) {
  if (avfilter().takeFrame(mpSink, frame, 0) < 0) return false;
  for (const sp<AVFrame> more = NewFrame(); avfilter().takeFrame(mpSink, more.get(), 0) >= 0;
       av_frame_unref(more.get())) {
    if (!Append(frame, *more)) break;
  }
  mTakenSamples += frame->nb_samples;
  return true;
}

int64_t TempoGraph::HeldTicks(double speed) const {
  // Samples taken, times the speed, give the input they cover. At speed 2, with 96000 samples put
  // at 48000 Hz and 40000 taken, 80000 + 1024 samples cover 1.837 s of 2 s, so 0.163 s is held. In
  // a new graph the result is negative, -1024 / 44100 or about -0.023 s, which moves the first
  // stamp later.
  const double passed = mTakenSamples * speed + kSkippedSamples;
  const double seconds = static_cast<double>(mPutSamples) / mInput.rate - passed / kRate;
  return std::llround(seconds * kTicksPerSecond);
}
