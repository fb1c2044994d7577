/*
 * Plays the source of a FakeFilm without reading any media: it makes up grey pictures and sine
 * tones and posts them as packets. The run loop in FakeModule calls Work, which hands over a
 * waiting command first and otherwise makes one packet for mNextStep. The step moves on only when
 * Deliver reports success, so a full pipe leaves it in place until CMD_PIPE_SPACE ends the wait. A
 * seek just sets the step anew, and after the last unit the module posts its ends of stream and
 * goes pending. FilmOf also serves modules further down the chain, which reach their film by
 * asking upstream.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <thread>

#include "media/rezav/config/config.h"
#include "tests/fake_modules/fake_modules.h"

namespace {
constexpr int32_t kWidth = 64;
constexpr int32_t kHeight = 48;
constexpr int32_t kUnitsPerSecond = kTicksPerSecond / kFakeUnitTicks;
constexpr int32_t kSampleRate = 8000;
constexpr int32_t kPipeDepth = 8;

// Each track has a pitch of its own.
std::vector<int16_t> Tone(int32_t track, int32_t unit) {
  // The position counts on from the film's start, so the wave runs through from one unit to the
  // next without a jump. With ten units a second, for example, a unit would be 800 samples and
  // unit 3 would begin at sample 2400.
  std::vector<int16_t> samples(kSampleRate / kUnitsPerSecond);
  int64_t position = unit * std::ssize(samples);
  for (int16_t& sample : samples) {
    const double seconds = static_cast<double>(position++) / kSampleRate;
    // Track 1 sounds at 440 Hz and track 2 at 880 Hz. Track 9, at 3960 Hz, is the last one below
    // half of the sample rate; higher tracks would alias.
    sample = static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * 440 * track * seconds));
  }
  return samples;
}

class FakeSourcer : public FakeModule<CActiveSourcer>, public ILoadingControl, public INetAdaptor {
 public:
  explicit FakeSourcer(const ModuleRequest& request) : FakeModule("FakeSourcer", request) {}

  int32_t Construct() {
    const FakeSettings& film = mFilm.settings;
    if (film.blockInOpen) Block();
    MediaCounts streams;
    if (film.video) {
      streams[MEDIA_VIDEO] = 1;
      AddTrack(kFakeVideoTrack, MEDIA_VIDEO);
      GetMediaInfo()->video.push_back(
          {.stream = kFakeVideoTrack,
           .codec = {.width = kWidth, .height = kHeight, .frameRate = {kUnitsPerSecond, 1}}});
    }
    for (int32_t track = kFakeAudioTrack; track < kFakeAudioTrack + film.audioTracks; ++track) {
      // Set rather than counted up: however many audio tracks there are, they share one audio
      // stream, and AddTrack enables just the first.
      streams[MEDIA_AUDIO] = 1;
      AddTrack(track, MEDIA_AUDIO);
      GetMediaInfo()->audio.push_back(
          {.stream = track, .codec = {.channels = 1, .sampleRate = kSampleRate}});
    }
    DescribeModule("Fake Sourcer", KIND_SOURCER, streams,
                   {{MEDIA_VIDEO, kPipeDepth}, {MEDIA_AUDIO, kPipeDepth}});
    return CActiveObject::Construct();
  }

  void* QueryInterface(const InterfaceId& id) override {
    void* answer = Answer<ILoadingControl, INetAdaptor>(this, id);
    return answer ? answer : FakeModule::QueryInterface(id);
  }
  bool HasNothingNear(MediaType type, int64_t) override {
    return mFilm.settings.knowsStarved && type == mFilm.settings.starved;
  }
  int32_t OnUnderflow() override {
    ++mFilm.underflowsHeard;
    return ME_OK;
  }
  int32_t OnBufferDone() override { return ME_OK; }

  int32_t QueryAdaptorParam(AMessage* query) override {
    query->setInt32("current target", mFilm.rendition);
    return ME_OK;
  }
  int32_t SetAdaptorTarget(int32_t target) override {
    // A target out of range leaves the rendition as it was.
    if (target < 0 || target >= kFakeRenditions) return ME_BAD_PARAM;
    mFilm.rendition = target;
    return ME_OK;
  }

  int32_t QueryModuleInfo(AMessage* query) override {
    int32_t value32 = 0;
    int64_t value64 = 0;
    // A key that is present in the query is the question, and its old value is overwritten by the
    // answer. "variant bit rate" differs: its value is an index and the answer goes under another
    // key, so index 2 yields a "current bit rate" of 3000.
    if (query->findInt64("duration", &value64))
      query->setInt64("duration", mFilm.settings.units * kFakeUnitTicks);
    if (query->findInt64("start position", &value64)) query->setInt64("start position", 0);
    if (query->findInt32("variant bit rate", &value32))
      query->setInt64("current bit rate", 1000 * (value32 + 1));
    if (query->findInt32("seekable", &value32)) query->setInt32("seekable", 1);
    if (query->findInt32("resolution", &value32) && mFilm.settings.video) {
      query->setInt32("width", kWidth);
      query->setInt32("height", kHeight);
    }
    return FakeModule::QueryModuleInfo(query);
  }

  int32_t CheckSelectTrack(MediaType type, int32_t track) override {
    const int32_t identity = FindIdentity(track, type);
    if (identity == kNoTrack) return ME_NOT_EXIST;
    // An audio track that is enabled already answers ME_PENDING, while a known video track answers
    // ME_OK either way.
    return type != MEDIA_VIDEO && CheckIdentityEnabled(identity) == ME_OK ? ME_PENDING : ME_OK;
  }

  int32_t SeekSource(int64_t position, int32_t) override {
    // The position is rounded down to a whole unit, so two and a half units lead to unit 2 and
    // step 4, its picture. The upper bound is one past the last unit on purpose: a seek to the end
    // or beyond makes the next Work post the ends of stream.
    const int64_t unit = std::clamp<int64_t>(position / kFakeUnitTicks, 0, mFilm.settings.units);
    mNextStep = static_cast<int32_t>(unit * 2);
    return ME_OK;
  }

 private:
  void AddTrack(int32_t track, MediaType type) {
    AddTrackRecord(track, track, type);
    SetTrackTimeBase(1, kUnitsPerSecond, type, track);
    if (GetEnabledTracks(type).empty()) EnableTrack(track, type);
  }

  void Block() {
    // Raised before the wait, so that whoever watches the film can tell that the module hangs
    // here. The loop ends only when the thread is told to end.
    mFilm.blocked = true;
    while (!CThread::IsEnding()) std::this_thread::sleep_for(std::chrono::milliseconds(2));
    CThread::SafePoint();
  }

  bool Work(SCmd& cmd) override {
    // Commands go before packets. The true sends this one to Obey in the run loop, and mNextStep
    // stays put.
    if (PeekCmd(cmd)) return true;
    CThread::SafePoint();
    const int32_t unit = mNextStep / 2;
    if (unit == mFilm.settings.blockAtUnit) Block();
    if (unit >= mFilm.settings.units) {
      FillEos();
    } else if (Deliver(mNextStep % 2 == 0 ? MEDIA_VIDEO : MEDIA_AUDIO, unit)) {
      ++mNextStep;
    }
    return false;
  }

  bool Deliver(MediaType type, int32_t unit) {
    const auto track = GetFirstEnabledTrack(type);
    const sp<IPipe> pipe = track ? GetSpecificOutputPipe(type, *track) : nullptr;
    // True counts the step as done. Otherwise a track that is absent or starved would hold
    // mNextStep and stop the other type as well.
    if (!pipe || type == mFilm.settings.starved) return true;

    CGBuffer packet;
    packet.SetBufferType(ETYPE_BUFFER_DATA);
    packet.SetMediaType(type);
    packet.identify = *track;
    packet.count = unit;
    packet.pts = ConvertTimestamp(unit, *track);
    if (type == MEDIA_VIDEO) {
      // The shade tells the unit, and repeats after 256 of them.
      const std::vector<uint8_t> grey(kWidth * kHeight, static_cast<uint8_t>(unit));
      packet.SetMemoryContent(grey.data(), grey.size());
    } else {
      const std::vector<int16_t> tone = Tone(*track, unit);
      packet.SetMemoryContent(reinterpret_cast<const uint8_t*>(tone.data()), tone.size() * 2);
    }
    return Post(*pipe, packet);
  }

  void FillEos() {
    for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) {
      CGBuffer end;
      end.SetBufferType(ETYPE_BUFFER_EOS);
      end.SetMediaType(pipe->GetPipeSpec()->media_type);
      // A starved type gets no end either: its pipe receives nothing at all.
      if (end.GetMediaType() != mFilm.settings.starved) Post(*pipe, end);
    }
    // Pending makes the run loop wait for commands; without it Work would post the ends again and
    // again.
    SetPending(ETYPE_PENDING_EOS);
  }

  int32_t Obey(const SCmd& cmd) override {
    // SeekSource leaves pipes and pending states alone. Flush is what clears them, so a module
    // that has reached its end needs a flush besides the seek to deliver again.
    if (int64_t position = 0; cmd.code == CMD_SEEK)
      return cmd.param.findInt64("position", &position) ? SeekSource(position, 0) : ME_NO_TARGET;
    if (int32_t track = kNoTrack; cmd.code == CMD_SELECT_MODULE_TRACK) {
      cmd.param.findInt32("select track", &track);
      return EnableOnlyTrack(track, cmd.mediaType);
    }
    return FakeModule::Obey(cmd);
  }

  std::atomic<int32_t> mNextStep{0};  // two for each unit: its picture, then its sound
};

int32_t Score(const ModuleRequest& request) {
  const FakeFilm* film = FilmOf(request);
  return film ? film->settings.sourcerScore : -100;
}
}  // namespace

FakeFilm* FilmOf(const ModuleRequest& request) {
  if (request.source) return FakeFilm::Find(request.source->url);
  FakeFilm* film = nullptr;
  AMessage query;
  // The null pointer only puts the key into the query. A FakeModule upstream sees the key and
  // replaces the pointer with its film; if nobody does, the result stays null. A request without a
  // source must therefore have an upstream.
  query.setPointer("fake film", film);
  request.upstream->QueryModuleInfo(&query);
  query.findPointer("fake film", &film);
  return film;
}

const SModuleRegEntry kFakeSourcer{"Fake Sourcer", CreateModule<FakeSourcer>, Score};
