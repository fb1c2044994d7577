#include "tests/desktop/clock_film.h"

#include "tests/support/media_file.h"

namespace desktop {
namespace {

constexpr int kColumns = 16;
constexpr int kRows = 9;
constexpr int kClockRow = 6;  // below comments and panels, above subtitles and bars
constexpr int kFrameRate = 5;
constexpr int kNumbersPerFilm = 4096;

bool isLit(Colour colour) { return colour.red < 50 && colour.green > 150; }

}  // namespace

bool isClockGround(Colour colour) {
  return colour.red < 20 && colour.green < 20 && colour.blue > 70 && colour.blue < 110;
}

std::filesystem::path clockFilm(int film) {
  const std::string cells = "geq=r=0:b=90:i=n:g='200*eq(Y," + std::to_string(kClockRow) +
                            ")*mod(floor((N+" + std::to_string(film * kNumbersPerFilm) +
                            ")/pow(2,X)),2)'";
  return support::mediaFile(
      {.seconds = kClockFilmSeconds,
       .width = 2 * kColumns,
       .height = 2 * kRows,
       .frameRate = kFrameRate,
       .more = "-filter_threads 1 -threads 1 -preset ultrafast -af volume=0 -ar 8000 -vf \"scale=" +
               std::to_string(kColumns) + ":" + std::to_string(kRows) + ",format=gbrp," + cells +
               ",scale=320:180:flags=neighbor\""});
}

std::optional<ClockReading> readClock(const Screen& screen, WindowId window) {
  const Area frame = screen.frame(window);
  const int middle = frame.height * (2 * kClockRow + 1) / (2 * kRows);
  const Picture row = screen.look(window, {0, middle, frame.width, 1});
  if (row.pixels.empty()) return std::nullopt;
  int number = 0;
  for (int column = 0; column < kColumns; ++column) {
    const Colour cell = row.pixels[row.width * (2 * column + 1) / (2 * kColumns)];
    if (!isLit(cell) && !isClockGround(cell)) return std::nullopt;
    number |= isLit(cell) << column;
  }
  return ClockReading{number / kNumbersPerFilm, number % kNumbersPerFilm / double{kFrameRate}};
}

}  // namespace desktop
