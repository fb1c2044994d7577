/*
 * Reads the header lines of a transfer one at a time and works out what the server has sent. A
 * status line starts a new answer, while the URL lives on and follows the redirects, so the lines
 * have to come in the order of the wire: a length counts only after the status it belongs to.
 * Flaws and file size are worked out from the stored fields when somebody asks. FileVersions
 * compares the tag and date of such an answer with those known for the same address and URL.
 */
#include "media/libnetcache/download/response_headers.h"

#include <curl/curl.h>

#include <algorithm>
#include <array>
#include <memory>

#include "common/osal/ascii_text.h"
#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/url_login.h"

namespace {
constexpr const char* kAnswerTimeMark = "~";  // before a date in the text of FileVersions

bool IsHttpUrl(std::string_view url) {
  return StartsWithIgnoringCase(url, "http://") || StartsWithIgnoringCase(url, "https://");
}

// As libcurl follows it. Empty when either is malformed.
std::string ResolveUrl(const std::string& base, const std::string& reference) {
  // To the same server libcurl takes the login along. So must later requests.
  if (IsHttpUrl(reference)) return WithLoginOf(base, reference);
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  char* text = nullptr;
  if (!url || curl_url_set(url.get(), CURLUPART_URL, base.c_str(), 0) ||
      curl_url_set(url.get(), CURLUPART_URL, reference.c_str(),
                   CURLU_URLENCODE | CURLU_ALLOW_SPACE) ||
      curl_url_get(url.get(), CURLUPART_URL, &text, 0)) {
    return {};
  }
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

std::optional<int64_t> ParseCount(std::string_view text) {
  const std::optional<int64_t> number = ParseInteger(Trimmed(text));
  // An empty optional compares as less than 0, so text without a number and a negative number both
  // end as nullopt.
  return number >= 0 ? number : std::nullopt;
}

// Servers also put such words as "identity" or "utf-8" there, and mean no harm.
bool IsCompression(std::string_view coding) {
  return coding == "br" ||
         std::ranges::any_of(std::array{"gzip", "deflate", "compress", "zstd"},
                             [&](const char* name) { return coding.find(name) != coding.npos; });
}

bool BeginsLikeMarkup(std::string_view bytes) {
  constexpr size_t kTelling = 8;  // random bytes are hardly ever a '<' and so much text
  // Blanks and a byte order mark don't count, so "\r\n<!DOCTYPE html>" is judged by "<!DOCTYP".
  // Bytes that are nothing but blanks pass for markup too.
  const std::string_view start = Trimmed(WithoutByteOrderMark(bytes)).substr(0, kTelling);
  const auto isText = [](char c) { return (c >= ' ' && c <= '~') || c == '\r' || c == '\n'; };
  return start.empty() || (start.front() == '<' && std::ranges::all_of(start, isText));
}
}  // namespace

HeaderLine ResponseHeaders::read(std::string_view line) {
  if (line == "\r\n" || line == "\n") {
    // After a 1xx such as 100 the real answer is still to come, so its empty line completes
    // nothing.
    mAnswer.complete = status() / 100 != 1;
    return {HeaderLine::kEnd};
  }
  if (line.starts_with("HTTP/") || line.starts_with("ICY ")) return readStatus(line);

  const size_t colon = line.find(':');
  if (colon == line.npos) return {};
  const std::string name = LowerCase(line.substr(0, colon));
  const std::string value(Trimmed(line.substr(colon + 1)));
  if (name == "content-length") return readContentLength(value);
  if (name == "content-range") return readContentRange(value);
  if (name == "location") return readLocation(value);
  if (name == "via") return {HeaderLine::kVia, value};
  if (name == "x-cache") return {HeaderLine::kXCache, value};
  if (name == "forbidden-reason") return {HeaderLine::kForbiddenReason, value, LeadingInt32(value)};
  if (name == "etag") mAnswer.entityTag = value.substr(value.starts_with("W/") ? 2 : 0);
  if (name == "last-modified") mAnswer.modified = value;
  if (name == "date") mAnswer.date = value;
  if (name == "content-type") mAnswer.html = StartsWithIgnoringCase(value, "text/html");
  if (name == "content-encoding") mAnswer.encoded |= IsCompression(LowerCase(value));
  return {};
}

ResponseHeaders::Flaw ResponseHeaders::flaw(std::string_view firstBytes) const {
  if (!carriesContent()) return kNone;
  // A 200 that names a range is held to it as well, since bodyStart() takes its value from there.
  if ((status() == 206 || mAnswer.rangeStart) && !hasSoundRange()) return kBadRange;
  if (mAnswer.encoded) return kEncoded;
  return mayBeWebPage() && !firstBytes.empty() && BeginsLikeMarkup(firstBytes) ? kWebPage : kNone;
}

bool ResponseHeaders::hasSoundRange() const {
  if (!mAnswer.rangeStart || mAnswer.rangeLast < mAnswer.rangeStart) return false;
  // Positions count from 0: of 9 bytes the last is 8, so "5-9/9" is refused.
  if (*mAnswer.rangeLast >= mAnswer.totalSize.value_or(INT64_MAX)) return false;
  // Both ends belong to the part: "5-8/9" needs a length of 8 - 5 + 1 = 4, if one was given.
  return !mAnswer.contentLength ||
         mAnswer.contentLength == *mAnswer.rangeLast - *mAnswer.rangeStart + 1;
}

std::optional<int64_t> ResponseHeaders::fileSize() const {
  if ((!carriesContent() && status() != 416) || flaw() != kNone) return std::nullopt;
  // The length of a 206 is that of its part only, so with a Content-Range the total counts, even
  // when it is unknown.
  return hasContentRange() ? mAnswer.totalSize : mAnswer.contentLength;
}

HeaderLine ResponseHeaders::readStatus(std::string_view line) {
  const size_t blank = line.find(' ');
  // Replaces the whole answer, so that no length, range or tag of a redirect is taken for the next
  // answer's.
  mAnswer = {blank == line.npos ? 0 : LeadingInt32(line.substr(blank))};
  return {HeaderLine::kStatus, {}, mAnswer.status};
}

HeaderLine ResponseHeaders::readContentLength(std::string_view value) {
  const std::optional<int64_t> length = ParseCount(value);
  if (!length || !carriesContent()) return {};
  mAnswer.contentLength = length;
  return {HeaderLine::kContentLength, std::string(value), *length};
}

// "bytes 0-99/500", "bytes */500" or "bytes 0-99/*". Some servers leave the unit out.
HeaderLine ResponseHeaders::readContentRange(std::string_view value) {
  constexpr std::string_view kUnit = "bytes ";
  const std::string_view range =
      StartsWithIgnoringCase(value, kUnit) ? Trimmed(value.substr(kUnit.size())) : value;
  const size_t slash = range.find('/');
  const size_t dash = range.find('-');
  const std::optional<int64_t> start = ParseCount(range.substr(0, dash));
  if (slash == range.npos || (!start && !range.starts_with('*'))) return {};

  mAnswer.rangeStart = start;
  if (dash < slash) mAnswer.rangeLast = ParseCount(range.substr(dash + 1, slash - dash - 1));
  mAnswer.totalSize = ParseCount(range.substr(slash + 1));
  return {HeaderLine::kContentRange, std::string(value), mAnswer.totalSize.value_or(0)};
}

HeaderLine ResponseHeaders::readLocation(std::string_view value) {
  if (value.empty()) return {};
  std::string target = ResolveUrl(mUrl, std::string(value));
  // Loaders ask for this URL again later: a server must not steer them to a local file.
  if (!IsHttpUrl(target)) return {};
  mUrl = target;
  return {HeaderLine::kLocation, std::move(target)};
}

std::string ResponseHeaders::lastModified() const {
  return curl_getdate(mAnswer.modified.c_str(), nullptr) < 0 ? "" : mAnswer.modified;
}

bool ResponseHeaders::isJustModified() const {
  const time_t modified = curl_getdate(mAnswer.modified.c_str(), nullptr);
  const time_t now = curl_getdate(mAnswer.date.c_str(), nullptr);
  // Both times are the server's, so our clock doesn't matter. With a Date of 12:00:05 a change at
  // 12:00:04 counts as just now, one at 12:00:03 doesn't.
  return modified >= 0 && now >= 0 && modified + 1 >= now;
}

bool FileVersions::Name::differsFrom(const Name& other, bool byDate) const {
  if (!tag.empty() && !other.tag.empty()) return tag != other.tag;
  if (!byDate || date.empty() || other.date.empty()) return false;
  // Two answer times differ from one request to the next without any change to the file.
  return date != other.date && !(isAnswerTime && other.isAnswerTime);
}

bool FileVersions::isSameFile(const std::string& address, const ResponseHeaders& answer) {
  const Name found{answer.entityTag(), answer.lastModified(), answer.isJustModified()};
  if ((found.tag.empty() && found.date.empty()) || !answer.carriesContent()) return true;
  // It is kept on disk, where a password has no place.
  const std::string place =
      address + ' ' + BlankSecrets(answer.url().substr(0, answer.url().find('?')));
  Version& known = mVersions.try_emplace(place, Version{found}).first->second;
  // Machines behind one address often differ in the date, so that counts only for a load's first
  // answer, against what was stored.
  const bool differs = known.name.differsFrom(found, known.isStored);
  // With A known, B is refused, and again if it is repeated. If A or a third name C comes after
  // that, the place mixes its names: known is emptied below, and as an empty name differs from
  // nothing, the place passes from then on.
  if (differs && (!known.refused || !known.refused->differsFrom(found, true))) {
    known.refused = found;
    return false;
  }
  if (known.refused) known = {};
  known.isStored = false;
  return true;
}

std::string FileVersions::toText() const {
  std::string text;
  for (const auto& [place, version] : mVersions) {
    const Name& name = version.name;
    // Three lines for each version, which add() takes in the same order. A place that was given up
    // has an empty tag and date, so it passes in a later load too.
    text += place + '\n' + name.tag + '\n' + (name.isAnswerTime ? kAnswerTimeMark : "") +
            name.date + '\n';
  }
  return text;
}

void FileVersions::add(std::string_view text) {
  const auto takeLine = [&text] {
    const std::string line(text.substr(0, text.find('\n')));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
  };
  while (!text.empty()) {
    const std::string place = takeLine();
    // Braces evaluate from left to right, so the tag's line is taken before the date's.
    Name name{.tag = takeLine(), .date = takeLine()};
    name.isAnswerTime = name.date.starts_with(kAnswerTimeMark);
    if (name.isAnswerTime) name.date.erase(0, 1);
    // What this object already knows about a place wins over the stored text.
    mVersions.try_emplace(place, Version{std::move(name), true});
  }
}

std::string HeaderLineForLog(std::string_view line) {
  if (StartsWithIgnoringCase(line, "Set-Cookie")) {
    return LogText(line.substr(0, line.find(':'))) + ": ***";
  }
  return LogText(Trimmed(line));
}

std::optional<int32_t> ForbiddenCodeOfVia(std::string_view via) {
  constexpr size_t kDigits = 6;
  constexpr int32_t kFirstCode = 403000, kLastCode = 504001;
  const size_t bracket = via.rfind(']');
  if (bracket == via.npos || bracket < kDigits) return std::nullopt;
  // In "cache1[403004]" the bracket is at 13, so reading starts at 7 and the number ends at the
  // bracket.
  const int32_t code = LeadingInt32(via.substr(bracket - kDigits));
  if (code < kFirstCode || code > kLastCode) return std::nullopt;
  return code;
}
