/*
 * Stands in for a decoder by passing each buffer from its input pipe to its output pipe, and
 * counts those that went through. It also reports when the sound has drained from both pipes. A
 * second entry bids as a hardware decoder but yields no module, which lets a film play out a
 * failed creation.
 */
#include "tests/fake_modules/fake_modules.h"

namespace {
constexpr int32_t kPipeDepth = 4;

// Hands on what it gets.
class FakeDecoder : public FakeModule<CActiveDecoder> {
 public:
  explicit FakeDecoder(const ModuleRequest& request) : FakeModule("FakeDecoder", request) {}

  int32_t Construct() {
    if (mType == mFilm.settings.brokenDecoder) return ME_FAILED;
    DescribeModule("Fake Decoder", KIND_DECODER, {{mType, 1}}, {{mType, kPipeDepth}});
    return CActiveObject::Construct();
  }

  int32_t GetModuleParam(int32_t, int32_t* first, int32_t* second) override {
    // Both places get the same count, and either pointer may be null.
    if (first) *first = mDecodedFrames;
    if (second) *second = mDecodedFrames;
    return ME_OK;
  }

  int32_t OnReleaseFromPipe(PipeRecord& record) override {
    // A missing pipe does not count as empty, so a decoder without audio pipes never reports
    // drained sound.
    const auto empty = [](const sp<IPipe>& pipe) { return pipe && pipe->GetPipeDataCount() == 0; };
    if (empty(GetInputPipe(MEDIA_AUDIO)) && empty(GetOutputPipe(MEDIA_AUDIO)))
      NotifyEngine(SMsg(MSG_AUDIO_DRAINED));
    return FakeModule::OnReleaseFromPipe(record);
  }

 private:
  bool Work(SCmd& cmd) override {
    if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_NONE && WaitInputBuffer(cmd) != QUEUE_DATA)
      return true;
    // If the post fails, mCurBuffer keeps the buffer and the next round tries it again, so it is
    // neither lost nor counted twice.
    if (Post(*GetOutputPipe(mType), mCurBuffer)) {
      ++mDecodedFrames;
      ReturnCurrentBuffer(mpCurInPipe);
    }
    return false;
  }
};

int32_t Score(const ModuleRequest& request) { return FilmOf(request) ? 90 : -100; }

int32_t ScoreHardware(const ModuleRequest& request) {
  const FakeFilm* film = FilmOf(request);
  // With brokenHardware set, 100 beats the 90 of the fake decoder above for pictures; sound
  // requests still get -100.
  return film && film->settings.brokenHardware && request.mediaType == MEDIA_VIDEO ? 100 : -100;
}
}  // namespace

const SModuleRegEntry kFakeDecoder{"Fake Decoder", CreateModule<FakeDecoder>, Score};
const SModuleRegEntry kFakeHardwareDecoder{
    "Fake VTB Decoder", [](const ModuleRequest&) { return Owned<IModule>(); }, ScoreHardware};
