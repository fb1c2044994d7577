#include "service/films/posters.h"

#include <fstream>

#include "service/films/ffmpeg.h"
#include "service/films/scenery.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using std::to_string;

#define LETTERING(font) \
  "drawtext=fontfile='" font "\\:bold':fontcolor=white:x=(w-tw)/2:expansion=none"
constexpr const char* kLettering = LETTERING("Noto Serif CJK SC");
// How opaque a pixel is whose distance from the inner corners tells whether it lies in the badge.
// The client shows it at half this size.
constexpr const char* kRoundCorners =
    "format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':"
    "a='255*clip(5-hypot(max(max(4-X,X-W+5),0),max(max(4-Y,Y-H+5),0)),0,1)'";
constexpr int kLargestTurnOfHue = 14;  // degrees: so that two posters of one mood differ in colour

}  // namespace

bool makeFramePoster(const fs::path& film, int64_t atMilliseconds, const Shape& shape,
                     const fs::path& folder, const std::function<bool()>& isHopeless) {
  const std::string size = to_string(shape.width) + ":" + to_string(shape.height);
  const std::string fill =
      "scale=iw*sar:ih,scale=" + size + ":force_original_aspect_ratio=increase,crop=" + size;
  // The key frame before that time will do, and needs no others decoded.
  return runFfmpeg(folder,
                   {"-noaccurate_seek", "-ss", to_string(atMilliseconds) + "ms", "-i",
                    fs::absolute(film), "-map", "0:V:0", "-vf", fill, "-frames:v", "1", "-fps_mode",
                    "passthrough", "-q:v", "3", kPosterFile},
                   isHopeless) &&
         fs::exists(folder / kPosterFile);
}

bool makeSamplePoster(int mood, unsigned seed, const std::string& name, const Shape& shape,
                      const fs::path& folder) {
  if (!paintScene({mood, seed, shape.width, shape.height}, folder / "scene.pam")) return false;
  const int turn = static_cast<int>(seed % (2 * kLargestTurnOfHue)) - kLargestTurnOfHue;
  std::string filters = "format=yuvj444p,hue=h=" + to_string(turn);
  if (shape.showsName) {
    if (!(std::ofstream(folder / "name.txt") << name << std::flush)) return false;
    filters += std::string(",") + kLettering +
               ":textfile=name.txt:fontsize=50:y=h-100-th/2:shadowcolor=black@0.35:shadowy=2";
  }
  // Many are made at once, and threads cost more than one small picture gains from them.
  const bool made = runFfmpeg(folder, {"-filter_threads", "1", "-i", "scene.pam", "-vf", filters,
                                       "-threads", "1", "-q:v", "2", kPosterFile});
  fs::remove(folder / "scene.pam");
  return made;
}

bool makeMark(const fs::path& folder) {
  return runFfmpeg(folder, {"-filter_complex",
                            std::string("color=0xC8963E:s=72x40,") + LETTERING("Noto Sans CJK SC") +
                                ":text=VIP:fontsize=26:y=(h-th)/2," + kRoundCorners,
                            "-frames:v", "1", kMarkFile});
}

}  // namespace service
