/*
 * Builds HTML answers from page files that are compiled into the program. plainPage fills
 * plain.html and hands the result to page, which sets it into frame.html.
 */
#include "service/pages.h"

#include <algorithm>

namespace service {
namespace {

constexpr struct PageFile {
  std::string_view name;
  std::string_view text;
} kFiles[] = {
#include "page_files.inc"
};

}  // namespace

std::string escaped(std::string_view text) {
  constexpr std::string_view kSpecial = "&<>\"'";
  std::string html;
  for (const char c : text) {
    // "<" becomes "&#60;". The bytes of Chinese text match none of the five and pass unchanged.
    html += kSpecial.find(c) == kSpecial.npos ? std::string(1, c) : "&#" + std::to_string(c) + ";";
  }
  return html;
}

std::string filled(std::string_view file, const Parameters& values) {
  std::string_view rest = std::ranges::find(kFiles, file, &PageFile::name)->text;
  std::string html;
  // Values go straight to `html` and are not searched again, so a "{{" inside one stays text. In
  // "a{{x}}b", `open` is 1 and `close` is 4, which gives the name "x" and leaves "b". A name
  // without a value throws.
  for (size_t open; (open = rest.find("{{")) != rest.npos;) {
    const size_t close = rest.find("}}", open);
    html += rest.substr(0, open);
    html += values.at(std::string(rest.substr(open + 2, close - open - 2)));
    rest.remove_prefix(close + 2);
  }
  return html.append(rest);
}

Answer page(const std::string& title, const std::string& content) {
  return {.headers = {"Content-Type: text/html; charset=utf-8"},
          .body = filled("frame.html", {{"title", escaped(title)}, {"content", content}})};
}

Answer plainPage(const std::string& title, const std::string& text) {
  // The title is passed on raw because page escapes it; doing so twice would turn "&" into
  // "&#38;#38;".
  return page(title, filled("plain.html", {{"heading", escaped(title)}, {"text", escaped(text)}}));
}

}  // namespace service
