/*
 * Runs parse_url over a table of URLs and compares all five parts and the error value.
 */
#include "daemon/net/parse_url.h"

#include <gtest/gtest.h>

// The table fixes the edges: "HTTPS" in capitals gets port 80, as the scheme is compared by case,
// and a failure keeps the parts found before it.
TEST(ParseUrl, FindsThePartsOrLeavesTheRest) {
  const struct {
    std::string url;
    bool good;
    mxget::url_parts parts;
  } cases[] = {
      {" \thttp://h/p?q=a:b@c ", true, {"http", "", "h", 80, "/p?q=a:b@c "}},
      {"https://h", true, {"https", "", "h", 443, ""}},
      {"HTTPS://h/", true, {"HTTPS", "", "h", 80, "/"}},
      {"http://u:p@h:81", true, {"http", "u:p", "h", 81, ""}},
      {"http://u@h/", true, {"http", "", "u@h", 80, "/"}},
      {"http://[::1]:8080/x", true, {"http", "", "[::1]", 8080, "/x"}},
      {"http://h:/x", true, {"http", "", "h", 0, "/x"}},
      {"http://h:65537", true, {"http", "", "h", 1, ""}},
      {"http://", true, {"http", "", "", 80, ""}},
      {"http://[::1/x", false, {"http", "", "", 80, "[::1/x"}},
      {"http://h:8a/x", false, {"http", "", "h", 80, "h:8a/x"}},
      {" mvseg:id", false, {"mvseg", "", "", 80, "mvseg:id"}},
      {"", false, {"", "", "", 80, ""}},
  };
  for (const auto& c : cases) {
    // New for each case, as a success leaves an earlier error in place.
    boost::system::error_code error;
    EXPECT_EQ(mxget::parse_url(c.url, error), c.parts) << c.url;
    // 22 is EINVAL.
    EXPECT_EQ(error.value(), c.good ? 0 : 22) << c.url;
  }
}
