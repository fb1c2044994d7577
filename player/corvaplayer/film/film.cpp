/*
 * Takes a single film from its address to a worded end. PrepareFilm() tells files, slice playlists
 * and network addresses apart, starts the network cache where it is needed, and gives the source,
 * its options and its parameters to the player before the prepare begins. The small setters then
 * act on the active source. ReadFilmFacts() opens the film separately, without the player. FilmEnd
 * must be given the events in their order, since it remembers a read error until playback
 * completes.
 */
#include "player/corvaplayer/film/film.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <span>
#include <system_error>

#include "common/osal/product_folders.h"
#include "common/osal/saturated.h"
#include "common/osal/whole_file.h"
#include "media/streams/input/media_input.h"
#include "player/corvaplayer/instance/report_codes.h"

using namespace corvaplayer;

namespace {
constexpr int64_t kCacheDiskMb = 256;
constexpr int64_t kCacheMemoryMb = 32;
constexpr const char* kSubtitleOptions[Film::kMaxSubtitleFiles] = {"source subtitle path1",
                                                                   "source subtitle path2"};

// A relative name with a colon would be taken for a URL.
std::string AbsoluteIfFile(const std::string& address) {
  // The error_code forms do not throw. What does not exist as a file, a URL for instance, comes
  // back unchanged.
  std::error_code error;
  return std::filesystem::exists(address, error)
             ? std::filesystem::absolute(address, error).string()
             : address;
}

// A colon alone makes no URL: "a:b.mkv" is a path.
bool IsPath(const std::string& address) { return address.find("://") == std::string::npos; }

// A slice playlist is given to the player as its text.
std::optional<std::string> SlicePlaylistIn(const std::string& path) {
  constexpr std::string_view kMark = "#PLSEXTM3U";
  // Turns away URLs and folders, and also pipes, on which the read below could block.
  if (std::error_code error; !std::filesystem::is_regular_file(path, error)) return std::nullopt;
  // Filled with zeros, so a file shorter than the mark can't match: one of 4 bytes leaves 6 zeros.
  std::string head(kMark.size(), '\0');
  std::ifstream(path).read(head.data(), std::ssize(head));
  return head == kMark ? ReadWholeFile(path) : std::nullopt;
}

SourceOptions OptionsOf(const Film& film, bool local) {
  SourceOptions options{{"source enable accurate seek", "1"}};
  const auto set = [&](const char* key, bool on) { options.add(key, on ? "1" : "0"); };
  set("datasource_local_type", local);
  set("source enable netcache hls", !local);
  set("source force hardware decode", film.hardware);
  set("source subtitle native render", film.drawSubtitles);
  // Left out rather than set to "0", since an absent live type is told apart from a present one.
  if (film.live) set("datasource_live_type", true);
  if (film.adaptive) {
    set("source select type", true);
    set("source adaptive type", true);
  }
  for (size_t i = 0; i < std::min(film.subtitleFiles.size(), Film::kMaxSubtitleFiles); ++i)
    options.add(kSubtitleOptions[i], AbsoluteIfFile(film.subtitleFiles[i]));
  return options;
}

// A disk has no outages to bridge, so a local film gets the least that the queue allows.
Param LocalReadAhead() {
  constexpr int32_t kUnset = -1, kMaxMiB = 16, kMaxSeconds = 30, kUsedPercent = 100;
  // The list is read by position. Six values are given, the loop adds nine times -1 to make 15,
  // and only then comes the double, which would otherwise be counted among them.
  constexpr int32_t kIntegers = 15;
  Param buffers;
  for (const int32_t value : {kUnset, kUnset, kUnset, kMaxMiB, kMaxSeconds, kUsedPercent})
    buffers.addInt32(value);
  while (buffers.getCount() < kIntegers) buffers.addInt32(kUnset);
  buffers.addDouble(0);
  return buffers;
}

// T is deduced from both the adding method and the value, so they must agree exactly; that is why
// a bool is turned into an int32_t first. The id -1 stands for the active source.
template <class T>
void Set(CorvaPlayer& player, ParameterKey key, bool (Param::*add)(T), T value) {
  Param param;
  (param.*add)(value);
  player.setParameter(key, param, -1);
}
}  // namespace

// The film is opened a second time, through ReadFilmFacts(), only when there are subtitle files to
// shift, because that makes the caller wait.
int32_t PrepareFilm(CorvaPlayer& player, const Film& film) {
  const std::optional<std::string> slices = SlicePlaylistIn(film.address);
  // A slice playlist is a file, but does not count as local: it gets the network cache and not the
  // small read-ahead.
  const bool local = IsPath(film.address) && !slices;
  if (!local || film.adaptive)
    CorvaPlayer::initNetCache(FolderPath(ProductFolder::kCache) / "films", kCacheDiskMb,
                              kCacheMemoryMb, nullptr, 0);

  const SourceOptions options = OptionsOf(film, local);
  if (const int32_t error =
          player.setDataSource(slices.value_or(AbsoluteIfFile(film.address)).c_str(), &options))
    return error;
  // Asked for only now, since setDataSource has made the film the active source.
  const int32_t id = player.getActiveId();
  if (local) player.setParameter(KEY_PARAMETER_HAL_BUFFER_TIME, LocalReadAhead(), id);
  SetFilmVolume(player, 1);
  // Subtitle files count from 0, a transport stream from anywhere.
  if (!film.subtitleFiles.empty())
    Set(player, KEY_PARAMETER_SUBTITLE_OFFSET, &Param::addInt32,
        Saturated(ReadFilmFacts(film).firstTimeStamp.count()));
  const int32_t result = player.prepareAsync(id);
  return result == PLAYER_OK ? id : result;
}

void SetFilmSpeed(CorvaPlayer& player, double speed) {
  Set(player, KEY_PARAMETER_AUDIO_SPEED, &Param::addDouble, speed);
}

void SetFilmVolume(CorvaPlayer& player, float volume) {
  Set(player, KEY_PARAMETER_AUDIO_VOLUME, &Param::addFloat, volume);
}

void ShowFilmSubtitles(CorvaPlayer& player, bool shown) {
  Set(player, KEY_PARAMETER_SUBTITLE_SWITCH, &Param::addInt32, int32_t{shown});
}

FilmTime FilmPosition(CorvaPlayer& player) {
  // Remains 0 when there is no instance to answer, and a negative position is raised to 0.
  int64_t msec = 0;
  player.getCurrentPosition(&msec, -1);
  return FilmTime(std::max<int64_t>(msec, 0));
}

// A film that can't be opened or read gives empty facts: a first stamp of 0 and a rate of 0.
FilmFacts ReadFilmFacts(const Film& film) {
  AVFormatContext* opened = nullptr;
  int32_t phase = 0;
  if (ZudFormatOpenInput(&opened, AbsoluteIfFile(film.address).c_str(), nullptr, nullptr, &phase) <
      0)
    return {};
  // Takes over the context at once, so that the returns below need no cleanup of their own.
  const FormatContextPtr input(opened);
  if (ZudFormatFindStreamInfo(input.get()) < 0) return {};
  // The adaptive extractor counts from 0, whatever the stream's own stamps are.
  const int64_t start = film.adaptive ? 0 : std::max<int64_t>(input->start_time, 0);
  // start_time is in microseconds, and AV_TIME_BASE / 1000 is 1000: 1400000 becomes 1400 ms.
  FilmFacts facts{FilmTime(start / (AV_TIME_BASE / 1000))};
  for (const AVStream* stream : std::span(input->streams, input->nb_streams)) {
    // Streams without sound have a rate of 0 and are passed over, so the first rate found stays.
    if (facts.sampleRate == 0) facts.sampleRate = stream->codecpar->sample_rate;
  }
  return facts;
}

void FilmWindow::AttachTo(CorvaPlayer& player) {
  // Captures nothing, so the window comes back through `self`. The type of `record` depends on the
  // event, so it is cast only after the event is known; other events are ignored.
  player.setVideoNativeWindow(this, [](void* self, int event, void* record) {
    auto& window = *static_cast<FilmWindow*>(self);
    if (event == RENDER_EVENT_FRAME) window.OnPicture(*static_cast<const FrameDescriptor*>(record));
    if (event == RENDER_EVENT_OVERLAY) window.OnOverlay(*static_cast<OverlayPicture*>(record));
  });
}

std::optional<std::string> FilmEnd::Follow(int32_t event, int32_t what, int32_t extra,
                                           const Param& param) {
  const bool report = event == MEDIA_EVENT_INFO_EXTEND;
  // A finished seek counts too: after a skip to the very end, completion may come without a first
  // frame.
  if (event == MEDIA_EVENT_SEEK_COMPLETE || (report && what == TYPE_MSG_FIRST_FRAME_TIME))
    mbEndIsPlausible = true;
  if (event == MEDIA_EVENT_ERROR) return Failure(what);
  if (event == MEDIA_EVENT_PLAYBACK_COMPLETE) {
    // A read error outranks the rest. With -5 remembered, completion is worded as breaking off
    // with error -5 and not taken for the film's own end.
    if (mReadError != 0)
      return "it breaks off before its end (error " + std::to_string(mReadError) + ")";
    return mbEndIsPlausible ? "" : "it is damaged: it ends before it begins";
  }
  if (!report || what != TYPE_MSG_ZPLAYER_UP) return std::nullopt;
  if (extra == kInfoSoundKeepsFailing) return "its sound is damaged";
  if (extra == kInfoPicturesKeepFailing) return "its pictures are damaged";
  // Only remembered, for the film may go on; a later error replaces an earlier one. It matters
  // once playback completes.
  if (extra == ERRCODE_PLAYING_NET_ERR || extra == kInfoNetCacheError)
    mReadError = param.getInt32(0);
  if (extra == ERRCODE_VIDEO_CODEC_CHANGED_ERR) mReadError = extra;
  return std::nullopt;
}

// The order of the tests matters: any code not named before the fourth test is worded there, so
// what follows deals with kErrorMalformed alone.
std::string FilmEnd::Failure(int32_t what) const {
  if (what == kErrorIo) return "it can't be read";
  if (what == kErrorHardwareDecoder) return "the hardware decoder has failed";
  if (what == kErrorSource) return "its playlist or a segment can't be fetched, or is damaged";
  if (what != kErrorMalformed) return "it has neither pictures nor sound that can be decoded";
  if (!IsPath(mFilm.address)) return "it can't be fetched, or is no film";
  // The file is tried now, to tell an unreadable one from a damaged one. A missing file gives the
  // system's own words for ENOENT.
  if (access(mFilm.address.c_str(), R_OK) != 0) return std::generic_category().message(errno);
  return "it is damaged, or no film";
}
