#include "service/films/ffmpeg.h"

#include <fcntl.h>
#include <poll.h>
#include <sched.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <memory>
#include <span>

extern "C" {
#include <libavformat/avformat.h>
#include <sys/pidfd.h>
}

#include "common/osal/ascii_text.h"

namespace service {
namespace {

// Containers only: a playlist under a film's name would lead to files outside the catalogue.
constexpr const char* kContainers = "mov,matroska,flv,mpegts,mpeg,avi,asf,ogg,rm,dv";
// These tell when a picture is decoded, but not always when it is shown, as a cut needs.
constexpr std::string_view kLooselyStamped[] = {"avi", "asf", "mpeg", "rm"};

constexpr int kAskEachMs = 200;
std::atomic<bool> isStopped = false;

const AVStream* firstTrack(const AVFormatContext& input, AVMediaType type) {
  for (const AVStream* track : std::span(input.streams, input.nb_streams)) {
    const bool isCover = track->disposition & AV_DISPOSITION_ATTACHED_PIC;
    if (track->codecpar->codec_type == type && !isCover) return track;
  }
  return nullptr;
}

// Nothing while the head has not told them all.
std::optional<FilmFacts> factsOf(const AVFormatContext& input) {
  const AVStream* picture = firstTrack(input, AVMEDIA_TYPE_VIDEO);
  if (!picture || picture->codecpar->width <= 0 || picture->codecpar->height <= 0) return {};
  int64_t milliseconds = input.duration / (AV_TIME_BASE / 1000);
  if (milliseconds <= 0 && picture->duration > 0) {
    milliseconds = av_rescale_q(picture->duration, picture->time_base, {1, 1000});
  }
  if (milliseconds <= 0) return {};
  return FilmFacts{picture->codecpar->width, picture->codecpar->height, milliseconds};
}

// Segments have one sound track and no subtitles.
bool hasTracksToChoose(const AVFormatContext& input) {
  int sounds = 0;
  for (const AVStream* track : std::span(input.streams, input.nb_streams)) {
    if (track->codecpar->codec_type == AVMEDIA_TYPE_SUBTITLE) return true;
    if (track->codecpar->codec_type == AVMEDIA_TYPE_AUDIO) ++sounds;
  }
  return sounds > 1;
}

bool fitsIntoMp4(const AVFormatContext& input) {
  const AVOutputFormat* mp4 = av_guess_format("mp4", nullptr, nullptr);
  return std::ranges::all_of(std::array{AVMEDIA_TYPE_VIDEO, AVMEDIA_TYPE_AUDIO}, [&](auto type) {
    const AVStream* track = firstTrack(input, type);
    return !track || avformat_query_codec(mp4, track->codecpar->codec_id, 0) == 1;
  });
}

}  // namespace

bool runFfmpeg(const std::filesystem::path& folder, std::vector<std::string> arguments,
               const std::function<bool()>& isHopeless, Priority priority) {
  if (isStopped) return false;
  arguments.insert(arguments.begin(), {"ffmpeg", "-v", "fatal", "-nostdin", "-y"});
  std::vector<char*> words;
  for (std::string& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addchdir_np(&files, folder.c_str());
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);  // our connections
  pid_t child = 0;
  const int error = posix_spawnp(&child, words[0], &files, nullptr, words.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) return false;
  // posix_spawn refuses this policy, and a thread of ours that took it could not go back.
  constexpr sched_param kNoLevel{};
  if (priority == Priority::kIdle) sched_setscheduler(child, SCHED_IDLE, &kNoLevel);

  // Without its descriptor, as when too many files are open, the wait only takes longer.
  pollfd end{pidfd_open(child, 0), POLLIN, 0};
  int status = -1;
  while (waitpid(child, &status, WNOHANG) == 0) {
    const bool isRunning = poll(&end, 1, kAskEachMs) == 0;
    if (isRunning && (isStopped || (isHopeless && isHopeless()))) kill(child, SIGKILL);
  }
  if (end.fd >= 0) close(end.fd);
  return status == 0;
}

void stopFfmpeg() { isStopped = true; }

std::optional<FilmFacts> probeFilm(const std::filesystem::path& file) {
  std::error_code error;
  if (!is_regular_file(file, error)) return {};  // a named pipe would keep us waiting
  AVFormatContext* input = nullptr;
  AVDictionary* options = nullptr;
  av_dict_set(&options, "format_whitelist", kContainers, 0);
  // An absolute path can't be taken for a protocol.
  const int result = avformat_open_input(&input, absolute(file).c_str(), nullptr, &options);
  av_dict_free(&options);
  if (result < 0) return {};
  const std::unique_ptr<AVFormatContext*, decltype(&avformat_close_input)> closer(
      &input, avformat_close_input);
  if (!factsOf(*input) && avformat_find_stream_info(input, nullptr) < 0) return {};
  auto facts = factsOf(*input);
  if (!facts) return {};
  facts->canBeCut = std::ranges::count(kLooselyStamped, input->iformat->name) == 0 &&
                    !hasTracksToChoose(*input) &&
                    (containerOf(file) == "flv" || fitsIntoMp4(*input));
  return facts;
}

std::string containerOf(const std::filesystem::path& file) {
  return EqualsIgnoringCase(file.extension().native(), ".flv") ? "flv" : "mp4";
}

}  // namespace service
