/*
 * Plays a film through an engine and translates between film time in milliseconds and the engine's
 * ticks, which count from the stream's first time stamp. Open sets up the engine and begins an
 * asynchronous preparation; once that is reported, Start reads the first stamp and lets the film
 * run. Reports and render events come back on the pipeline's threads through static callbacks, so
 * the state they share with the caller is atomic. While a seek is under way, its target stands in
 * for the position. Read errors are remembered until the end is reported and then put into words.
 */
#include "media/modules/playback/film_player.h"

extern "C" {
#include <libavutil/error.h>
}

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "media/modules/playback/media_modules.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/message_items.h"
#include "media/rezav/utils/ffmpeg_glue.h"

namespace {
constexpr int32_t kInfoSoundKeepsFailing = 13000;
constexpr int32_t kInfoPicturesKeepFailing = 13100;
constexpr int32_t kInfoStreamEnded = 40001;

constexpr const char* kSubtitleItems[Film::kMaxSubtitleFiles] = {"source subtitle path1",
                                                                 "source subtitle path2"};

AMessage Items(std::initializer_list<std::pair<const char*, int32_t>> items) {
  AMessage message;
  for (const auto& [name, value] : items) message.setInt32(name, value);
  return message;
}

bool IsLocal(const Film& film) { return film.address.find("://") == std::string::npos; }

// A relative name with a colon would be taken for a URL.
void MakeAbsoluteIfFile(std::string& address) {
  // The error code keeps both calls from throwing for a file system error. A URL normally names no
  // file and so stays as it is.
  std::error_code error;
  if (std::filesystem::exists(address, error)) address = std::filesystem::absolute(address, error);
}

// A disk has no outages to bridge, so a local film gets the least that the queue allows.
AMessage LocalReadAhead() {
  return Items({{"hal start buffer duration sec", -1},
                {"hal max buffer duration in sec", 30},
                {"hal max buffer size in bytes", 16},  // MiB
                {"hal buffer use ration", 100}});
}

int32_t NextPlayerId() {
  static std::atomic<int32_t> last{0};
  return ++last;
}

int64_t Ticks(FilmTime time) { return time.count() * kTicksPerMs; }
}  // namespace

// Addresses are made absolute before the constructor runs, as mFilm is const. A player that can't
// be prepared is destroyed here, which stops its engine.
std::unique_ptr<FilmPlayer> FilmPlayer::Open(Film film, FilmListener& listener) {
  RegisterMediaModules();
  ZudFFMpegGlobalInit(nullptr, nullptr);
  MakeAbsoluteIfFile(film.address);
  std::ranges::for_each(film.subtitleFiles, MakeAbsoluteIfFile);
  std::unique_ptr<FilmPlayer> player(new FilmPlayer(std::move(film), listener));
  return player->mpEngine && player->Prepare() ? std::move(player) : nullptr;
}

FilmPlayer::FilmPlayer(Film film, FilmListener& listener)
    : mFilm(std::move(film)),
      mListener(listener),
      mpEngine(CActivePlaybackEngine::CreateInterface()) {}

FilmPlayer::~FilmPlayer() {
  if (mpEngine) mpEngine->StopPlay();
}

bool FilmPlayer::Prepare() {
  // The callback is set first, so that no report of the preparation is missed.
  mpEngine->SetAppMsgCallback(
      [](void* self, SMsg& report) { static_cast<FilmPlayer*>(self)->OnReport(report); }, this);
  const HalSettings outputs{
      .renderSurface = this, .renderCallback = OnRenderEvent, .renderReadsPlanes = true};
  if (mpEngine->SetConfig(EngineSettings()) != ME_OK ||
      mpEngine->SetPlaybackConsumer(outputs, true) != ME_OK)
    return false;
  if (IsLocal(mFilm)) Set(LocalReadAhead());
  SetVolume(1);
  // Success means only that the preparation has begun; how it ends arrives later in OnReport.
  return mpEngine->AddSource(mFilm.address.c_str(), SourceOptions()) == ME_OK &&
         mpEngine->PrepareSourceAsync() == ME_OK;
}

sp<AMessage> FilmPlayer::EngineSettings() const {
  const sp<AMessage> settings = Items({{"data source id", NextPlayerId()},
                                       {"hls_max_reload_times", 50},
                                       {"hls_enable_start_index_control", 1},
                                       {"source enable accurate seek", 1},
                                       {"source unlimited video decode", 1},
                                       {"source subtitle native render", mFilm.drawSubtitles}})
                                    .duplicate();
  settings->setString("video hal type", "osal");
  settings->setString("audio hal type", "osal");
  return settings;
}

AMessage FilmPlayer::SourceOptions() const {
  AMessage options = Items({{"datasource_local_type", IsLocal(mFilm)},
                            {"source enable accurate seek", 1},
                            {"source force hardware decode", mFilm.hardware}});
  for (size_t i = 0; i < std::min(mFilm.subtitleFiles.size(), Film::kMaxSubtitleFiles); ++i)
    options.setString(kSubtitleItems[i], mFilm.subtitleFiles[i].c_str());
  return options;
}

// mStartTicks must be known before the seek, which adds it to the target. The engine starts after
// the seek, so that playback begins there.
bool FilmPlayer::Start(FilmTime from) {
  mStartTicks = std::max<int64_t>(AskTicks("start position"), 0);
  if (from > FilmTime::zero() && !Seek(from)) return false;
  if (mpEngine->StartPlay(0) != ME_OK) return false;
  // Subtitle files count from 0, a transport stream from anywhere.
  if (!mFilm.subtitleFiles.empty() && mStartTicks <= INT32_MAX)
    Set(Items({{"subtitle offset time", static_cast<int32_t>(mStartTicks)}}));
  return true;
}

// SeekPlay is given the stream's own time, StartPlay the time from the film's beginning. If the
// first stamp lies at 1400 ms, a seek to 5000 ms passes 6400 ms in ticks to the one and 5000 ms to
// the other.
bool FilmPlayer::Seek(FilmTime target) {
  target = std::max(target, FilmTime::zero());
  EngineStateInfo info;
  mpEngine->GetState(&info);
  const bool again = info.state == EPB_STATE_COMPLETED;  // this is not reported as a seek
  // Both members are set before the engine is called, because its reports come on other threads
  // and may arrive before the call returns. mbTargetSought goes first, or a begin report could end
  // the new seek by a leftover true.
  mbTargetSought = again;
  mTargetMs = target.count();
  const int32_t result =
      again ? mpEngine->StartPlay(Ticks(target)) : mpEngine->SeekPlay(mStartTicks + Ticks(target));
  // Without this, a refused seek would leave Position stuck at the target.
  if (result != ME_OK) mTargetMs = kNoTarget;
  return result == ME_OK;
}

void FilmPlayer::SetSpeed(double speed) {
  AMessage params;
  params.setDouble("audio speed", speed);
  Set(params);
}

void FilmPlayer::SetVolume(float volume) {
  AMessage params;
  params.setFloat("set audio volume", volume);
  Set(params);
}

bool FilmPlayer::SelectAudioTrack(int32_t track) {
  return mpEngine->SelectTrack(MEDIA_AUDIO, track, false) == ME_OK;
}

// The film's sourcer delivers no subtitles, so the film is opened once more as a subtitle file.
void FilmPlayer::SelectSubtitleTrack(int32_t track) {
  AMessage params = Items({{"source subtitle track", track}});
  params.setString("source subtitle load path", mFilm.address.c_str());
  Set(params);
}

void FilmPlayer::ShowSubtitles(bool shown) { Set(Items({{"subtitle switch onoff", shown}})); }

FilmTime FilmPlayer::Position() {
  // The target is read once, so a report that clears it meanwhile can't turn the answer into -1.
  if (const int64_t target = mTargetMs; target != kNoTarget) return FilmTime(target);
  // With a first stamp of 1400 ms, an engine position of 1900 ms gives 500 ms; anything before the
  // start gives 0.
  return FilmTime(std::max<int64_t>(AskTicks("current position") - mStartTicks, 0) / kTicksPerMs);
}

FilmTime FilmPlayer::Duration() { return FilmTime(AskTicks("duration") / kTicksPerMs); }

// Question and answer share one message: it goes in with 0, and that 0 is the result if the engine
// fills in nothing.
int64_t FilmPlayer::AskTicks(const char* question) {
  const auto query = std::make_shared<AMessage>();
  query->setInt64(question, 0);
  mpEngine->GetPlaybackParam(query);
  return FindInt64(*query, question).value_or(0);
}

void FilmPlayer::OnRenderEvent(void* self, int event, void* record) {
  const FilmPlayer& player = *static_cast<FilmPlayer*>(self);
  if (event == RENDER_EVENT_OVERLAY)
    player.mListener.OnOverlay(*static_cast<OverlayPicture*>(record));
  if (event != RENDER_EVENT_FRAME) return;
  const auto& picture = *static_cast<const FrameDescriptor*>(record);
  player.mListener.OnPicture(picture, FilmTime(picture.timeMs - player.mStartTicks / kTicksPerMs));
}

void FilmPlayer::OnReport(const SMsg& report) {
  // The position must match the latest target. After seeks to 5000 ms and then 9000 ms, the report
  // for 5000 ms leaves the flag false and the target in force.
  if (report.code == MSG_SEEK_COMPLETE)
    mbTargetSought = FindInt64(report.param, "position") == mStartTicks + mTargetMs * kTicksPerMs;
  if ((report.code == MSG_BEGIN_PLAYBACK || report.code == MSG_PLAYBACK_EOS) && mbTargetSought)
    mTargetMs = kNoTarget;
  mListener.OnReport(report);

  switch (report.code) {
    case MSG_PLAYBACK_PREPARED:
      return mListener.OnPrepared();
    case MSG_PLAYBACK_EOS:
      return mListener.OnEnd(EndFailure());
    case MSG_FIRST_FRAME:
    case MSG_SEEK_COMPLETE:
      // Without one of these reports or a read error, EndFailure takes the end of the film for
      // damage.
      mbEndIsPlausible = true;
      return;
    case MSG_STATISTICS_ERROR:
      return mListener.OnEnd(PrepareFailure(report.param));
    case MSG_ACODEC_ERROR:
      return mListener.OnEnd("the hardware decoder has failed");
    case MSG_DATASOURCE_INFO:
      return OnInfo(report.param);
  }
}

void FilmPlayer::OnInfo(const AMessage& items) {
  switch (FindInt32(items, "info_code").value_or(0)) {
    case kInfoSoundKeepsFailing:
      return mListener.OnEnd("its sound is damaged");
    case kInfoPicturesKeepFailing:
      return mListener.OnEnd("its pictures are damaged");
    // A reason other than the end of the file is kept until MSG_PLAYBACK_EOS, when EndFailure
    // names it. A missing code counts as 0, which means no error.
    case kInfoStreamEnded:
      if (const int32_t code = FindInt32(items, "info_extend_code").value_or(0);
          code != AVERROR_EOF)
        mReadError = code;
  }
}

std::string FilmPlayer::EndFailure() const {
  if (const int32_t code = mReadError)
    return "it breaks off before its end (error " + std::to_string(code) + ")";
  return mbEndIsPlausible ? "" : "it is damaged: it ends before it begins";
}

std::string FilmPlayer::PrepareFailure(const AMessage& items) const {
  // These tests ask whether an item is there, not for its value, and the first that fits decides
  // the text.
  if (FindInt32(items, "statis error io")) return "it can't be read";
  if (!FindInt32(items, "statis error prepared malformed"))
    return "it has neither pictures nor sound that can be decoded";
  if (!IsLocal(mFilm)) return "it can't be fetched, or is no film";
  // A path is needed here, so remote films have been answered before. errno is read at once,
  // before another call can change it.
  if (access(mFilm.address.c_str(), R_OK) != 0) return std::generic_category().message(errno);
  return "it is damaged, or no film";
}
