#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

// What one header line of an answer says.
struct HeaderLine {
  enum Kind {
    kOther,            // also a known header that can't be read
    kStatus,           // number: the status
    kContentLength,    // number; only in an answer with status 200 or 206
    kContentRange,     // number: the size of the whole file, 0 when the server doesn't know it
    kLocation,         // value: an absolute http or https URL
    kVia,              // value
    kXCache,           // value
    kForbiddenReason,  // number, 0 when there is none
    kEnd,              // the empty line; after a redirect another answer follows
  };

  Kind kind = kOther;
  std::string value = {};  // without name, blanks and line end
  int64_t number = 0;
};

// Follows the DL_ET_HEADER lines of one transfer through its redirects. Names count as a whole and
// without regard to case. Make a new one for each transfer; it has no lock.
class ResponseHeaders {
 public:
  // Whether an answer with content can be trusted.
  enum Flaw {
    kNone,
    kBadRange,  // a part that doesn't say which it is, or contradicts itself
    kEncoded,   // compressed, which we never ask for
    kWebPage,   // such as a hotel's login page, in the place of whatever was asked for
  };

  ResponseHeaders() = default;
  // `url` is the one that was asked for.
  explicit ResponseHeaders(std::string url) : mUrl(std::move(url)) {}

  HeaderLine read(std::string_view line);

  // Where the redirects so far have led.
  const std::string& url() const { return mUrl; }

  // The rest is about the latest answer. 0 before the first, and over RTMP.
  int32_t status() const { return mAnswer.status; }
  // Status 200 or 206: the body is the file and not an error page.
  bool carriesContent() const { return status() == 200 || status() == 206; }
  // Its empty line has come.
  bool isComplete() const { return mAnswer.complete; }
  // Only the first bytes of the body can tell the verdict: servers also call playlists and keys
  // HTML.
  bool mayBeWebPage() const { return carriesContent() && mAnswer.html && bodyStart() == 0; }
  // The download library refuses an answer with a flaw before anybody sees its empty line.
  Flaw flaw(std::string_view firstBytes = {}) const;
  // Where the body begins in the file. A server that ignores the range sends all of it.
  int64_t bodyStart() const { return mAnswer.rangeStart.value_or(0); }
  // The size of the whole file, when this answer tells it; a 416 may.
  std::optional<int64_t> fileSize() const;
  bool hasContentRange() const { return mAnswer.rangeStart || mAnswer.totalSize; }
  const std::string& entityTag() const { return mAnswer.entityTag; }
  // When the file was changed last; empty when that isn't known.
  std::string lastModified() const;
  // That is the time of this answer: the file is new, or the server always says so.
  bool isJustModified() const;

 private:
  struct Answer {
    int32_t status = 0;
    std::optional<int64_t> contentLength = {}, rangeStart = {}, rangeLast = {}, totalSize = {};
    std::string entityTag = {}, modified = {}, date = {};
    bool encoded = false, html = false, complete = false;
  };

  bool hasSoundRange() const;
  HeaderLine readStatus(std::string_view line);
  HeaderLine readContentLength(std::string_view value);
  HeaderLine readContentRange(std::string_view value);
  HeaderLine readLocation(std::string_view value);

  std::string mUrl;
  Answer mAnswer;
};

// Notices a file that was replaced. Each server makes its own ETags, so only answers from one
// address are compared.
class FileVersions {
 public:
  // False when that address has had another version of the file before. Should it then name a third
  // one, or the first again, it is several machines that name one file apart, and tells nothing.
  bool isSameFile(const std::string& address, const ResponseHeaders& answer);

  // For a later load.
  std::string toText() const;
  void add(std::string_view text);

 private:
  struct Name {
    // By the tag when both have one.
    bool differsFrom(const Name& other, bool byDate) const;

    std::string tag = {}, date = {};  // either may be missing; both, when they tell nothing
    // Of a server that always says so the dates tell nothing, but any other's do.
    bool isAnswerTime = false;
  };
  struct Version {
    Name name;
    bool isStored = false;
    std::optional<Name> refused = {};
  };
  std::map<std::string, Version, std::less<>> mVersions;  // by address and URL
};

// The line as it may be logged: without its end, and without the value of a cookie.
std::string HeaderLineForLog(std::string_view line);

// The CDN's reason for a refusal, 403000 to 504001, from the last brackets of a Via text.
std::optional<int32_t> ForbiddenCodeOfVia(std::string_view via);
