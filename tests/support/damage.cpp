/*
 * Spoils a string in one to four random steps. damaged() draws the number of steps, and
 * damageOnce() draws a place, an extreme value and a kind of damage for each. The draws share one
 * generator with its default seed, so the result also depends on the calls before.
 */
#include "tests/support/damage.h"

#include <random>
#include <string_view>

namespace support {
namespace {

using namespace std::string_view_literals;

// Sizes and counts at their limits, as binary and as text.
constexpr std::string_view kExtremes[] = {
    "\0\0\0\0"sv, "\0\0\0\1"sv, "\x7F\xFF\xFF\xFF"sv,    "\x80\0\0\0"sv, "\xFF\xFF\xFF\xFF"sv,
    "\r\n"sv,     "-"sv,        "9223372036854775807"sv,
};

// The limit must not be zero; damaged() therefore stops as soon as a cut has left the string
// empty.
size_t below(size_t limit) {
  static std::mt19937 random;
  return random() % limit;
}

void damageOnce(std::string& bytes) {
  const size_t at = below(bytes.size());
  const std::string_view extreme = kExtremes[below(std::size(kExtremes))];
  // Of the ten values, 0 cuts the end off, 1 erases, 2 doubles a piece, 3 to 5 write an extreme,
  // and 6 to 9 set a single byte.
  const size_t kind = below(10);
  if (kind == 0) {
    bytes.resize(at);
  } else if (kind == 1) {
    bytes.erase(at, 1 + below(8));
  } else if (kind == 2) {
    bytes.insert(at, bytes.substr(at, 1 + below(8)));
  } else if (kind < 6) {
    // Near the end fewer bytes are replaced than written, so the string can grow here.
    bytes.replace(at, extreme.size(), extreme);
  } else {
    bytes[at] = static_cast<char>(below(256));
  }
}

}  // namespace

std::string damaged(std::string bytes) {
  for (size_t left = 1 + below(4); left > 0 && !bytes.empty(); --left) damageOnce(bytes);
  return bytes;
}

}  // namespace support
