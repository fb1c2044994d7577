#include "service/films/sample_clips.h"

#include <future>
#include <iomanip>
#include <sstream>
#include <utility>
#include <vector>

#include "service/films/ffmpeg.h"
#include "service/films/scenery.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using Words = std::vector<std::string>;
using std::to_string;

constexpr int kFrameRate = 25;
// The journey ends where it began, so one round is encoded and the others are copies.
constexpr int kRounds = 2;
constexpr int kFrames = kSampleSeconds * kFrameRate / kRounds;
// Pixels a frame. The farthest ridge stands still with the sky; even steps keep colours in place.
constexpr int kPace[kRidges] = {0, 0, 2, 4};
// Semitones of a pentatonic scale, as the digits of a number.
constexpr const char* kTunes[] = {"0479742047942", "9742024797420"};
constexpr const char* kSound = "sound.m4a";

void append(Words& words, const Words& more) {
  words.insert(words.end(), more.begin(), more.end());
}

// A music box: a plucked note each half second, which echoes.
bool makeSound(const std::string& tune, int keyHertz, const fs::path& folder) {
  const std::string semitone =
      "mod(floor(" + tune + "/pow(10,mod(floor(2*t)," + to_string(tune.size()) + "))),10)";
  const std::string note = "st(0,mod(t,0.5));0.22*sin(2*PI*" + to_string(keyHertz) + "*pow(2," +
                           semitone + "/12)*ld(0))*min(ld(0)*150,1)*pow(1-2*ld(0),3)";
  const std::string graph =
      "aevalsrc='" + note + "':s=8000:d=" + to_string(kSampleSeconds) +
      ",aecho=0.9:0.9:375|750:0.35|0.15,atrim=end=" + to_string(kSampleSeconds) +
      ",afade=out:d=2:st=" + to_string(kSampleSeconds - 2);
  return runFfmpeg(folder, {"-filter_complex", graph, "-ar", "22050", "-ac", "2", "-c:a", "aac",
                            "-aac_coder", "fast", "-b:a", "48k", kSound});
}

// Input 0 is the sky and the ridges follow; each quality leaves under the name of its file.
std::string journeyGraph(const Scene& scene) {
  const std::string repeat = "loop=" + to_string(kFrames - 1) + ":1";
  std::string graph;
  std::string behind = "[0]";
  bool isMoving = false;
  for (int ridge = 0; ridge < kRidges; ++ridge) {
    const std::string name = "[ridge" + to_string(ridge) + "]";
    std::string layer = "[" + to_string(ridge + 1) + "]format=yuva420p";
    if (kPace[ridge] > 0) {
      layer +=
          "," + repeat + ",crop=" + to_string(scene.width) + ":ih:n*" + to_string(kPace[ridge]);
      // All that stands still is put together once, before it is repeated.
      if (!std::exchange(isMoving, true)) {
        graph += behind + repeat + "[still];";
        behind = "[still]";
      }
    }
    const std::string joined = "[upto" + to_string(ridge) + "]";
    graph += layer + name + ";" + behind + name + "overlay=0:H/2" + joined + ";";
    behind = joined;
  }

  graph += behind + "split=" + to_string(std::size(kSampleQualities));
  std::string scaling;
  for (const SampleQuality& quality : kSampleQualities) {
    const std::string whole = "[whole" + to_string(quality.height) + "]";
    graph += whole;
    scaling += ";" + whole + "scale=" + to_string(quality.width) + ":" + to_string(quality.height) +
               ":flags=fast_bilinear[" + quality.file + "]";
  }
  return graph + scaling;
}

// Without sound.
bool makeRound(int mood, const fs::path& folder) {
  const Scene scene{mood, 100u + mood, kSampleQualities[0].width, kSampleQualities[0].height};
  if (!paintSky(scene, folder / "sky.pam")) return false;
  Words arguments = {"-i", "sky.pam"};
  for (int ridge = 0; ridge < kRidges; ++ridge) {
    const std::string file = "ridge" + to_string(ridge) + ".pam";
    if (!paintRidge(scene, ridge, kPace[ridge] * kFrames, folder / file)) return false;
    append(arguments, {"-i", file});
  }
  append(arguments, {"-filter_complex_threads", "1", "-filter_complex", journeyGraph(scene)});
  for (const SampleQuality& quality : kSampleQualities) {
    append(arguments, {"-map", std::string("[") + quality.file + "]", "-c:v", "libx264", "-preset",
                       "ultrafast", "-threads", "2", "-crf", "19", "-g", to_string(kFrameRate),
                       "-f", "mp4", quality.file});
  }
  return runFfmpeg(folder, arguments);
}

// Puts so many rounds of the clips in `pictures` and the sound together, in all qualities.
bool join(const fs::path& pictures, int rounds, const fs::path& folder) {
  Words inputs = {"-i", kSound};
  Words outputs;
  int input = 0;
  for (const SampleQuality& quality : kSampleQualities) {
    append(inputs, {"-stream_loop", to_string(rounds - 1), "-i", pictures / quality.file});
    append(outputs, {"-map", to_string(++input) + ":v", "-map", "0", "-c", "copy", quality.file});
  }
  append(inputs, outputs);
  return runFfmpeg(folder, inputs);
}

}  // namespace

bool makeSampleClips(int mood, const fs::path& folder) {
  const fs::path round = folder / "round";
  fs::create_directory(round);
  auto sound = std::async(std::launch::async, makeSound, kTunes[0], 262 + 18 * mood, folder);
  const bool made = makeRound(mood, round) && sound.get() && join(round, kRounds, folder);
  fs::remove_all(round);
  return made;
}

bool dubSampleClips(const fs::path& originals, const fs::path& folder) {
  return makeSound(kTunes[1], 440, folder) && join(originals, 1, folder);
}

std::string sampleSubtitle() {
  constexpr const char* kLines[] = {"天还没亮，我们就出发了。", "山的那边，还是山。",
                                    "风从很远的地方吹来。",     "你说，慢一点也没关系。",
                                    "于是我们看了很久的云。",   "路一直在，光也一直在。",
                                    "翻过这道岭，就快到家了。", "明天，再去更远的地方。"};
  std::ostringstream text;
  text << std::setfill('0');
  for (int line = 0; line < std::ssize(kLines); ++line) {
    text << line + 1 << "\n00:00:" << std::setw(2) << 5 * line << ",500 --> 00:00:" << std::setw(2)
         << 5 * line + 4 << ",800\n"
         << kLines[line] << "\n\n";
  }
  return text.str();
}

}  // namespace service
