#pragma once

#include <cerrno>
#include <cstdint>
#include <string_view>

// An error of the network cache is a tag: four characters, the first in the lowest byte, negated.
constexpr int32_t mv_error_tag(std::string_view letters) {
  uint32_t packed = 0;
  for (size_t i = 0; i < 4; ++i) packed |= uint32_t{static_cast<uint8_t>(letters[i])} << 8 * i;
  return static_cast<int32_t>(0 - packed);
}
// A tag of a letter and three digits: ('H', 404) is "H404".
constexpr int32_t mv_error_tag(char letter, int32_t number) {
  const auto digit = [number](int32_t place) {
    return static_cast<char>('0' + number / place % 10);
  };
  const char letters[] = {letter, digit(100), digit(10), digit(1)};
  return mv_error_tag({letters, sizeof(letters)});
}

constexpr int32_t MVERR_EOF = mv_error_tag("GEOF");        // end of the data
constexpr int32_t MVERR_STALL = mv_error_tag("GSTO");      // nothing came within the read time
constexpr int32_t MVERR_NOMEM = mv_error_tag("GOOM");      // no memory, block, handle or thread
constexpr int32_t MVERR_IO = mv_error_tag("GEIO");         // a bad id or parameter, a failed start
constexpr int32_t MVERR_OPERATION = mv_error_tag("GOPS");  // a transfer didn't start or go on
constexpr int32_t MVERR_URL = mv_error_tag("GURE");        // a slice URL without a real URL
constexpr int32_t MVERR_URLPARAM = mv_error_tag("GURP");   // a slice URL with a bad attribute
constexpr int32_t MVERR_SIZE = mv_error_tag("HSIZ");       // the file's size couldn't be learned
constexpr int32_t MVERR_FILE_IO = mv_error_tag("FEIO");

constexpr int32_t MVERR_CONNECT = mv_error_tag("TCNF");
constexpr int32_t MVERR_TRANSFER_TIMEOUT = mv_error_tag("TTOT");
constexpr int32_t MVERR_ABORTED = mv_error_tag("HABT");
constexpr int32_t MVERR_ILLEGAL_URL = mv_error_tag("HIRL");
constexpr int32_t MVERR_TOO_MANY_REDIRECTS = mv_error_tag("HORD");
constexpr int32_t MVERR_HTTP_TIMEOUT = mv_error_tag("HTOT");  // no answer or no data in time
constexpr int32_t MVERR_SCHEDULER_TIMEOUT = mv_error_tag("KTOT");
constexpr int32_t MVERR_COMPLETE_TIMEOUT = mv_error_tag("HDTO");  // not whole in time
constexpr int32_t MVERR_HTTP_OTHER_4XX = mv_error_tag("H4XX");
constexpr int32_t MVERR_HTTP_OTHER_5XX = mv_error_tag("H5XX");

// libcurl's code. The server's certificate has expired, is for another name, or was signed by
// nobody whom this machine trusts.
constexpr int32_t MVERR_CERTIFICATE = -60;

// For the cache and all that read from it: the demuxing library's AVERROR of that name.
constexpr int32_t MVERR_AGAIN = -EAGAIN;  // nothing yet: call again

// Whether `error` is one of the tags from (letter, first) to (letter, last).
bool mv_error_in_range(int32_t error, char letter, int32_t first, int32_t last);

// The player's error code for a tag that was reported with `infoCode`; 0 when there is none.
int32_t mv_error_to_player_code(int32_t tag, int32_t infoCode);
// The player's error code, from 18000 on, for the low 16 bits of a sub-error.
int32_t mv_sub_error_to_player_code(int32_t subError);
