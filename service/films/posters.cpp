#include "service/films/posters.h"

#include <cairo.h>
#include <turbojpeg.h>

#include <chrono>
#include <memory>
#include <mutex>

#include "common/osal/whole_file.h"
#include "service/films/ffmpeg.h"
#include "service/films/scenery.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using std::to_string;

constexpr const char* kNameFont = "Noto Serif CJK SC";
constexpr const char* kMarkFont = "Noto Sans CJK SC";
constexpr int kLargestTurnOfHue = 14;  // degrees: so that two posters of one mood differ in colour
constexpr int kJpegQuality = 90;
constexpr int kNameSize = 50;
constexpr std::chrono::seconds kPatienceWhenIdle{8};

using Pen = std::unique_ptr<cairo_t, decltype(&cairo_destroy)>;

// It owns the canvas.
Pen penOn(cairo_surface_t* canvas) {
  Pen pen(cairo_create(canvas), cairo_destroy);
  cairo_surface_destroy(canvas);
  return pen;
}

// Around that point, and in another font where this one is missing. As a shape, because letters may
// be smoothed in colours for the user's screen.
void outline(const Pen& pen, const char* font, int size, const std::string& text, double x,
             double y) {
  cairo_select_font_face(pen.get(), font, CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_BOLD);
  cairo_set_font_size(pen.get(), size);
  cairo_text_extents_t box;
  cairo_text_extents(pen.get(), text.c_str(), &box);
  cairo_move_to(pen.get(), x - box.x_bearing - box.width / 2, y - box.y_bearing - box.height / 2);
  cairo_text_path(pen.get(), text.c_str());
}

// Just above the foot that the client darkens, which is about a sixth of the width high.
void writeName(const std::string& name, const Shape& shape, std::string& pixels) {
  const double middle = shape.height - shape.width / 6. - 0.6 * kNameSize;
  // Cairo takes red for blue, which neither black nor white shows.
  const Pen pen = penOn(cairo_image_surface_create_for_data(
      reinterpret_cast<unsigned char*>(pixels.data()), CAIRO_FORMAT_RGB24, shape.width,
      shape.height, 4 * shape.width));
  outline(pen, kNameFont, kNameSize, name, shape.width / 2., middle);
  // A soft shade around white letters, for bright skies. It is too faint for its edges to be seen,
  // and smooth ones would take longer than all the rest of the poster.
  cairo_save(pen.get());
  cairo_set_antialias(pen.get(), CAIRO_ANTIALIAS_NONE);
  cairo_set_tolerance(pen.get(), 0.5);
  cairo_set_source_rgba(pen.get(), 0, 0, 0, 0.06);
  cairo_set_line_join(pen.get(), CAIRO_LINE_JOIN_ROUND);
  for (int width = 20; width > 0; width -= 4) {
    cairo_set_line_width(pen.get(), width);
    cairo_stroke_preserve(pen.get());
  }
  cairo_restore(pen.get());
  cairo_set_source_rgb(pen.get(), 1, 1, 1);
  cairo_fill(pen.get());
}

// A film that plays goes first. But other programs may keep all processors busy for long: then the
// posters are made one after the other, as fast as anything else.
bool makeWithoutHaste(const fs::path& folder, const std::vector<std::string>& arguments,
                      const std::function<bool()>& isHopeless) {
  const auto start = std::chrono::steady_clock::now();
  const auto waitsForLong = [&] {
    return std::chrono::steady_clock::now() - start > kPatienceWhenIdle;
  };
  const auto isInVain = [&] { return isHopeless() || waitsForLong(); };
  if (runFfmpeg(folder, arguments, isInVain, Priority::kIdle)) return true;
  if (!waitsForLong()) return false;
  static std::mutex turn;
  const std::scoped_lock lock(turn);
  return !isHopeless() && runFfmpeg(folder, arguments, isHopeless);
}

bool saveJpeg(const std::string& pixels, const Shape& shape, const fs::path& file) {
  const std::unique_ptr<void, decltype(&tjDestroy)> encoder(tjInitCompress(), tjDestroy);
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  const int error = tjCompress2(
      encoder.get(), reinterpret_cast<const unsigned char*>(pixels.data()), shape.width, 0,
      shape.height, TJPF_RGBX, &bytes, &size, TJSAMP_444, kJpegQuality, TJFLAG_ACCURATEDCT);
  const std::unique_ptr<unsigned char, decltype(&tjFree)> owner(bytes, tjFree);
  return error == 0 && WriteWholeFile(file, {reinterpret_cast<const char*>(bytes), size});
}

}  // namespace

bool makeFramePoster(const fs::path& film, int64_t atMilliseconds, const Shape& shape,
                     const fs::path& folder, const std::function<bool()>& isHopeless) {
  const std::string size = to_string(shape.width) + ":" + to_string(shape.height);
  const std::string fill =
      "scale=iw*sar:ih,scale=" + size + ":force_original_aspect_ratio=increase,crop=" + size;
  // The key frame before that time will do, and needs no others decoded.
  return makeWithoutHaste(folder,
                          {"-noaccurate_seek", "-ss", to_string(atMilliseconds) + "ms", "-i",
                           fs::absolute(film), "-map", "0:V:0", "-vf", fill, "-frames:v", "1",
                           "-fps_mode", "passthrough", "-q:v", "3", kPosterFile},
                          isHopeless) &&
         fs::exists(folder / kPosterFile);
}

bool makeSamplePoster(int mood, unsigned seed, const std::string& name, const Shape& shape,
                      const fs::path& folder) {
  const int turn = static_cast<int>(seed % (2 * kLargestTurnOfHue)) - kLargestTurnOfHue;
  std::string pixels = paintScene({mood, seed, shape.width, shape.height, turn});
  if (shape.showsName) writeName(name, shape, pixels);
  return saveJpeg(pixels, shape, folder / kPosterFile);
}

bool makeMark(const fs::path& folder) {
  // The client shows it at half this size.
  const Pen pen = penOn(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, 72, 40));
  cairo_set_source_rgb(pen.get(), 0xC8 / 255., 0x96 / 255., 0x3E / 255.);
  // A wide round pen leaves round corners.
  cairo_set_line_join(pen.get(), CAIRO_LINE_JOIN_ROUND);
  cairo_set_line_width(pen.get(), 10);
  cairo_rectangle(pen.get(), 5, 5, 62, 30);
  cairo_stroke_preserve(pen.get());
  cairo_fill(pen.get());
  cairo_set_source_rgb(pen.get(), 1, 1, 1);
  outline(pen, kMarkFont, 26, "VIP", 36, 20);
  cairo_fill(pen.get());
  return cairo_surface_write_to_png(cairo_get_target(pen.get()), (folder / kMarkFile).c_str()) ==
         CAIRO_STATUS_SUCCESS;
}

}  // namespace service
