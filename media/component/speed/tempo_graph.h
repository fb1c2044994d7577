#pragma once

extern "C" {
#include <libavutil/samplefmt.h>
}

#include <cstdint>
#include <memory>

struct AVFilterContext;
struct AVFilterGraph;
struct AVFrame;

constexpr const char* kSpeedTag = "audo_speed_component";

// Audio filters between a source of one fixed format and a sink of ours. One thread at a time.
class TempoGraph {
 public:
  static constexpr int kChannels = 2;
  static constexpr int kRate = 44100;
  static constexpr AVSampleFormat kFormat = AV_SAMPLE_FMT_S16;

  // For frames like `model`. Null on failure.
  static std::unique_ptr<TempoGraph> Create(const char* description, const AVFrame& model);
  ~TempoGraph();
  TempoGraph(const TempoGraph&) = delete;
  TempoGraph& operator=(const TempoGraph&) = delete;

  bool Takes(const AVFrame& frame) const { return FormatOf(frame) == mInput; }
  // Leaves the frame empty.
  bool Put(AVFrame* frame);
  // No more sound will be put: all that is held becomes ready.
  bool Finish();
  // Fills an empty frame with all the sound that is ready; false when there is none.
  bool Take(AVFrame* frame);
  // How much of the sound that was put has not been taken, if the filters play at that speed.
  int64_t HeldTicks(double speed) const;

 private:
  struct Format {
    int rate;
    int sampleFormat;
    int channels;
    uint64_t layout;  // 0 when it is not known
    bool operator==(const Format&) const = default;
  };

  static Format FormatOf(const AVFrame& frame);
  explicit TempoGraph(Format input) : mInput(input) {}
  bool configure_audio_filters(const char* description);
  bool CreateSource();
  bool CreateSink();
  bool configure_filtergraph(const char* description);

  const Format mInput;
  AVFilterGraph* mpGraph = nullptr;  // owns the next two
  AVFilterContext* mpSource = nullptr;
  AVFilterContext* mpSink = nullptr;
  int64_t mPutSamples = 0;
  int64_t mTakenSamples = 0;
};
