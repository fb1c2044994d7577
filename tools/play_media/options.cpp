/*
 * Turns the command line into Options, word by word from the front. An option that needs a value
 * takes the next word, and small parsers check it for form and range. Errors are thrown as
 * std::runtime_error, with either the usage or the refused text. The checks that need the whole
 * line, for the input and the number of subtitle files, come after the loop.
 */
#include "tools/play_media/options.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "common/osal/number_text.h"

namespace {
constexpr const char* kUsage =
    "usage: play_media [--frames FILE] [--sound FILE] [--texts FILE] [--from S] [--at S ACTION]... "
    "[--speed X] [--subtitle FILE] [--hardware] [--adaptive] [--live] [--pictures N] [--seconds S] "
    "INPUT";
// Keeps the product with 1000 in Time() at 1e12 or less, well within 64 bits.
constexpr double kMaxSeconds = 1e9;

// Never returns, so callers may use the value after their check, and ParseAction() may end with
// this call.
[[noreturn]] void Refuse(std::string_view text, const char* wanted) {
  throw std::runtime_error("\"" + std::string(text) + "\" is not " + wanted);
}

double Real(std::string_view text, double least, double most, const char* wanted) {
  const std::optional<double> value = ParseReal(text);
  // Written as a negated "within" so that NaN, for which both comparisons are false, is refused
  // too.
  if (!value || !(*value >= least && *value <= most)) Refuse(text, wanted);
  return *value;
}

FilmTime Time(std::string_view text) {
  // Rounds to the nearest millisecond: "2.0006" becomes 2001.
  return FilmTime(std::llround(Real(text, 0, kMaxSeconds, "a number of seconds") * 1000));
}

int32_t Number(std::string_view text, int32_t least, const char* wanted) {
  const std::optional<int64_t> value = ParseInteger(text);
  // The range is checked in 64 bits, before the cast could cut anything off.
  if (!value || *value < least || *value > INT32_MAX) Refuse(text, wanted);
  return static_cast<int32_t>(*value);
}

Action ParseAction(FilmTime at, std::string_view text) {
  // The name includes its colon: "seek:12.5" is split into "seek:" and "12.5". Without a colon,
  // npos + 1 is 0, the name is empty and the text is refused.
  const std::string_view name = text.substr(0, text.find(':') + 1);
  const std::string_view value = text.substr(name.size());
  if (name == "seek:") return {at, Action::kSeek, Time(value)};
  if (name == "pause:") return {at, Action::kPause, Time(value)};
  Refuse(text, "seek:T or pause:SECONDS");
}
}  // namespace

Options ParseOptions(std::span<const char* const> arguments) {
  const auto take = [&arguments]() -> std::string {
    if (arguments.empty()) throw std::runtime_error(kUsage);
    // Moves the span on by one word and returns the first word of the old span.
    return std::exchange(arguments, arguments.subspan(1)).front();
  };
  Options options;
  while (!arguments.empty()) {
    const std::string word = take();
    if (word == "--frames") {
      options.framesFile = take();
    } else if (word == "--sound") {
      options.soundFile = take();
    } else if (word == "--texts") {
      options.textsFile = take();
    } else if (word == "--from") {
      options.from = Time(take());
    } else if (word == "--at") {
      // Taken in a statement of its own, because the order in which a call's arguments are
      // evaluated is not fixed, and the time must be taken before the action.
      const FilmTime at = Time(take());
      options.actions.push_back(ParseAction(at, take()));
    } else if (word == "--speed") {
      options.speed = Real(take(), 0.5, 2, "a speed from 0.5 to 2");
    } else if (word == "--subtitle") {
      options.film.subtitleFiles.push_back(take());
    } else if (word == "--hardware") {
      options.film.hardware = true;
    } else if (word == "--adaptive") {
      options.film.adaptive = true;
    } else if (word == "--live") {
      options.film.live = true;
    } else if (word == "--pictures") {
      options.pictures = Number(take(), 1, "a number of pictures");
    } else if (word == "--seconds") {
      options.length = Time(take());
    } else if (word.starts_with("--") || !options.film.address.empty()) {
      // Reached by an unknown option and by a second input.
      throw std::runtime_error(kUsage);
    } else {
      options.film.address = word;
    }
  }
  if (options.film.address.empty()) throw std::runtime_error(kUsage);
  if (options.film.subtitleFiles.size() > Film::kMaxSubtitleFiles)
    throw std::runtime_error("no more than two subtitle files can be shown");
  // Actions for the same time keep the order in which they were given.
  std::ranges::stable_sort(options.actions, {}, &Action::at);
  return options;
}
