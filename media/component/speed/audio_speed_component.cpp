/*
 * Changes the tempo of audio frames in place through a filter graph that is built only when it is
 * needed. Trigger just stores the wanted speed. On the next frame Process compares it with the
 * speed in use, rebuilds the graph if speed or format differ, corrects the time stamp, puts the
 * frame in and takes the result out. Configure drops the graph and notes whether the format alone
 * calls for a new one.
 */
#include "media/component/speed/audio_speed_component.h"

extern "C" {
#include <libavutil/avutil.h>
#include <libavutil/frame.h>
}

#include <cmath>
#include <cstring>

#include "common/osal/zud_log.h"
#include "media/component/speed/tempo_graph.h"

namespace {
constexpr const char* kName = "Audio Speed Component";
constexpr double kMinSpeed = 0.5;
constexpr double kMaxSpeed = 2.0;
constexpr int32_t kScoreNamed = 90;
constexpr int32_t kScoreOther = -10;

constexpr SComponentRegEntry kEntry{kName,
                                    [](ZudGeneralConfig* owner) -> Owned<IComponent> {
                                      return CreateObject<CAudioSpeedComponent>(owner);
                                    },
                                    CAudioSpeedComponent::Parser};

// The filter is told the speed no more exactly than this.
long Hundredths(double speed) { return std::lround(speed * 100); }

int32_t Refuse(const char* reason) {
  ZudLogPrint(LOG_ERROR, kSpeedTag, "CAudioSpeedComponent::%s", reason);
  return ME_FAILED;
}
}  // namespace

void RegisterAudioSpeedComponent() { RegisterComponent(&kEntry); }

// The given name is looked for inside kName without regard to case, so a part such as "speed"
// scores 90, while null or a foreign name scores -10.
int32_t CAudioSpeedComponent::Parser(const char* name, ZudGeneralConfig*) {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Parser\n");
  const int32_t score = name && strcasestr(kName, name) ? kScoreNamed : kScoreOther;
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent Parser, Score:%d\n", score);
  return score;
}

CAudioSpeedComponent::CAudioSpeedComponent(ZudGeneralConfig* config) : CComponent(config) {}

CAudioSpeedComponent::~CAudioSpeedComponent() {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "~CAudioSpeedComponent done.\n");
}

int32_t CAudioSpeedComponent::Construct() {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent Construct!\n");
  const int32_t result = CComponent::Construct();
  if (result != ME_OK)
    ZudLogPrint(LOG_ERROR, kSpeedTag, "CAudioSpeedComponent inherited Construct failed!");
  return result;
}

void CAudioSpeedComponent::Delete() {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Delete().\n");
  CComponent::Delete();
}

int32_t CAudioSpeedComponent::Init() {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Init");
  return ME_OK;
}

int32_t CAudioSpeedComponent::Release() {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Release");
  return ME_OK;
}

int32_t CAudioSpeedComponent::Enable(int32_t value) {
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Enable flag:%d", value);
  return CComponent::Enable(value);
}

int32_t CAudioSpeedComponent::Configure(const ComponentConfigInfo* info) {
  if (!info) return Refuse("Configure params invalid !");
  const AudioCodecInfo& audio = info->audio;
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Configure flag:%d, speed:%f",
              info->flag, info->speed);
  ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::Configure channel:%d, samplerate:%d",
              audio.channels, audio.sampleRate);

  const std::scoped_lock lock(mLock);
  mpGraph.reset();
  mCurrentSpeed = 1.0;  // what is played without a graph
  // Sound already in the graph's output format needs no graph at speed 1.0, and Process then
  // returns ME_FAILED with the frame as it came. Stereo at 48000 Hz gets a graph on its first
  // frame even at 1.0.
  mbReconfigure = audio.channels != TempoGraph::kChannels ||
                  audio.sampleFormat != TempoGraph::kFormat ||
                  audio.sampleRate != TempoGraph::kRate;
  if (mbReconfigure) {
    ZudLogPrint(LOG_INFO, kSpeedTag,
                "CAudioSpeedComponent::need resample channels(%d), format(%d), sample_rate(%d)!",
                audio.channels, audio.sampleFormat, audio.sampleRate);
  }
  return ME_OK;
}

int32_t CAudioSpeedComponent::Trigger(int32_t, const double* speed) {
  if (speed) ZudLogPrint(LOG_INFO, kSpeedTag, "CAudioSpeedComponent::Trigger cookie:%f", *speed);
  // The range is tested for being true and then negated, so that NaN, which fails both
  // comparisons, is refused too.
  if (!speed || !(*speed >= kMinSpeed && *speed <= kMaxSpeed))
    return Refuse("Trigger invalid speed");
  mRequestedSpeed = *speed;
  return ME_OK;
}

int32_t CAudioSpeedComponent::Process(CGBuffer& buffer) {
  AVFrame* frame = buffer.GetContent<AVFrame>();
  if (!frame) return Refuse("Process params invalid!");

  const std::scoped_lock lock(mLock);
  if (frame->nb_samples == 0) {
    Drain(frame);
    return ME_OK;
  }
  if ((buffer.flags & EFLAG_NEW_PARAMETERS) || (mpGraph && !mpGraph->Takes(*frame)))
    mbReconfigure = true;
  // Read once, because Trigger may store another speed at any moment without taking the lock, and
  // the graph and the time below must agree.
  const double speed = mRequestedSpeed;
  if ((mbReconfigure || speed != mCurrentSpeed) && !SetPlaySpeed(speed, *frame))
    return Refuse("SetPlaySpeed failed!");
  if (!mpGraph) {
    ZudLogPrint(LOG_VERBOSE, kSpeedTag, "CAudioSpeedComponent::process invalid filter \n");
    return ME_FAILED;
  }
  // Asked before Put, so that the stamp becomes the media time of the first sample still to come
  // out. The speed is rounded as the filter was told it: 1.234 counts as 1.23.
  const int64_t held = mpGraph->HeldTicks(Hundredths(speed) / 100.0);
  if (buffer.pts != AV_NOPTS_VALUE) buffer.pts = av_sat_sub64(buffer.pts, held);
  if (!mpGraph->Put(frame)) return Refuse("av_buffersrc_add_frame failed \n");
  return mpGraph->Take(frame) ? ME_OK : Refuse("av_buffersink_get_frame_flags failed \n");
}

void CAudioSpeedComponent::Drain(AVFrame* frame) {
  if (!mpGraph) return;
  if (mpGraph->Finish()) mpGraph->Take(frame);
  // A source that was told of the end takes no more frames. The graph therefore goes, and the flag
  // makes the next frame with samples build a new one.
  mpGraph.reset();
  mbReconfigure = true;
}

bool CAudioSpeedComponent::SetPlaySpeed(double speed, const AVFrame& frame) {
  // Not "%.2f", which writes a comma in some locales.
  const long hundredths = Hundredths(speed);
  // The padding to two digits matters: 1.05 becomes 105 and then "atempo=1.05", where a plain %ld
  // would write 1.5.
  const AString description =
      AString::format("atempo=%ld.%02ld", hundredths / 100, hundredths % 100);
  ZudLogPrint(LOG_INFO, kSpeedTag, "%s", description.c_str());
  mpGraph = TempoGraph::Create(description.c_str(), frame);
  mbReconfigure = !mpGraph;
  if (!mpGraph) return false;
  ZudLogPrint(LOG_INFO, kSpeedTag, "CAudioSpeedComponent::SetPlaySpeed success!");
  // The exact request is kept, not the rounded one. With 1.23 kept for 1.234, Process would see a
  // difference and rebuild the graph on every frame.
  mCurrentSpeed = speed;
  return true;
}
