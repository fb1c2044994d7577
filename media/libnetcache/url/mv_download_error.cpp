/*
 * Translates results of the download library into error tags, then sorts such errors by what a
 * retry may bring. The translation tries the server's sub-code first, then the table of results,
 * and at last passes the number on as a negative one. The predicates work on the translated
 * errors, not on the library's results, and their classes overlap: an error can be fatal for this
 * request and still be a passing answer.
 */
#include "media/libnetcache/url/mv_download_error.h"

#include <algorithm>
#include <array>

#include "media/libnetcache/download/dl_api.h"

namespace {
// A result that the download library reserves.
constexpr int32_t kOutOfMemory = 1004;

// A row with two values uses its tag for the scheduler as well, through the default of
// `schedulerTag`.
struct ResultTags {
  int32_t result;
  int32_t tag;
  int32_t schedulerTag = tag;
};
constexpr ResultTags kResultTags[] = {
    {DL_ERR_INVALID_PARAM, MVERR_OPERATION},
    {kOutOfMemory, MVERR_NOMEM},
    {DL_ERR_TIMEOUT, MVERR_TRANSFER_TIMEOUT},
    {DL_ERR_ABORTED, MVERR_ABORTED},
    {DL_ERR_CONNECT, MVERR_CONNECT},
    {DL_ERR_BAD_URL, MVERR_ILLEGAL_URL},
    {DL_ERR_TOO_MANY_REDIRECTS, MVERR_TOO_MANY_REDIRECTS},
    {DL_ERR_HTTP_400, mv_error_tag("H400"), mv_error_tag("K400")},
    {DL_ERR_HTTP_401, mv_error_tag("H401"), mv_error_tag("K401")},
    {DL_ERR_HTTP_403, mv_error_tag("H403"), mv_error_tag("K403")},
    {DL_ERR_HTTP_404, mv_error_tag("H404"), mv_error_tag("K404")},
    {DL_ERR_HTTP_408, mv_error_tag("H408"), mv_error_tag("K408")},
    {DL_ERR_HTTP_416, mv_error_tag("H416"), mv_error_tag("K416")},
    {DL_ERR_HTTP_4XX, MVERR_HTTP_OTHER_4XX},
    {DL_ERR_HTTP_502, mv_error_tag("H502")},
    {DL_ERR_HTTP_503, mv_error_tag("H503")},
    {DL_ERR_HTTP_504, mv_error_tag("H504"), mv_error_tag("K504")},
    {DL_ERR_HTTP_5XX, MVERR_HTTP_OTHER_5XX},
};

// A content server's own reasons for a 5xx.
struct ServerReason {
  // Both result and sub-code must match, and `ReasonTag` asks this table only for MV_URL_CDN.
  int32_t result, subCode, tag;
};
constexpr ServerReason kServerReasons[] = {
    {DL_ERR_HTTP_502, 502001, mv_error_tag("2001")},
    {DL_ERR_HTTP_503, 503001, mv_error_tag("3001")},
    {DL_ERR_HTTP_503, 503004, mv_error_tag("3004")},
    {DL_ERR_HTTP_504, 504001, mv_error_tag("4001")},
};

// The reasons for a 403 that have tags of their own: sub-code 403nnn is "Knnn" from the scheduler
// and "Cnnn" from others.
constexpr int32_t kFirstForbiddenCode = 403000;
// Both ends belong to the range: 'C' with 100 to 104 covers the sub-codes 403100 to 403104.
struct ForbiddenReasons {
  char letter;
  int32_t first, last;
};
// Serves both ways: `ForbiddenTag` makes tags from it, and `IsRefusedByServer` recognizes them. A
// range added here thus also becomes fatal. A sub-code in a gap, such as 403006 from a content
// server, gets no tag here and ends as plain H403.
constexpr ForbiddenReasons kForbiddenReasons[] = {
    {'C', 1, 5},  {'C', 100, 104}, {'C', 200, 202}, {'C', 601, 612},
    {'K', 0, 14}, {'K', 100, 103}, {'K', 200, 203},
};

// Answers that refuse the file, without a reason.
constexpr std::array kRefusals = {
    mv_error_tag("H401"), mv_error_tag("H403"), mv_error_tag("H502"), mv_error_tag("H503"),
    mv_error_tag("H504"), mv_error_tag("K401"), mv_error_tag("K403"), mv_error_tag("K504"),
};

// Fatal, but not counted as refusals of the file: for these `mv_is_non_download_error` stays true.
// A new tag in `kResultTags` or `kServerReasons` isn't fatal until it is listed here or in
// `kRefusals`.
constexpr std::array kOtherFatalErrors = {
    MVERR_HTTP_OTHER_4XX, MVERR_HTTP_OTHER_5XX, MVERR_ILLEGAL_URL,    MVERR_TOO_MANY_REDIRECTS,
    mv_error_tag("H400"), mv_error_tag("H404"), mv_error_tag("H408"), mv_error_tag("H416"),
    mv_error_tag("K400"), mv_error_tag("K404"), mv_error_tag("K408"), mv_error_tag("K416"),
    mv_error_tag("2001"), mv_error_tag("3001"), mv_error_tag("3004"), mv_error_tag("4001"),
    MVERR_CERTIFICATE,
};

// The last ones are libcurl's codes, negated: no DNS answer, and connections that broke.
constexpr std::array kPassingFailures = {
    MVERR_TRANSFER_TIMEOUT,
    MVERR_HTTP_TIMEOUT,
    MVERR_COMPLETE_TIMEOUT,
    MVERR_CONNECT,
    MVERR_ABORTED,
    -5,
    -6,
    -18,
    -52,
    -55,
    -56,
};

// Of servers that are overloaded or restart.
constexpr std::array kPassingAnswers = {
    mv_error_tag("H408"), mv_error_tag("H502"), mv_error_tag("H503"),
    mv_error_tag("H504"), MVERR_HTTP_OTHER_5XX,
};

// 0 when the sub-code has no tag.
int32_t ForbiddenTag(int32_t subCode, MVUrlType urlType) {
  // URLs of the peer-assisted proxy fall under 'C' too, as does any type but the scheduler.
  const char letter = urlType == MV_URL_SCHEDULER ? 'K' : 'C';
  for (const ForbiddenReasons& reasons : kForbiddenReasons) {
    if (reasons.letter == letter && subCode >= kFirstForbiddenCode + reasons.first &&
        subCode <= kFirstForbiddenCode + reasons.last)
      return mv_error_tag(letter, subCode - kFirstForbiddenCode);
  }
  return 0;
}

// 0 when the sub-code has no tag.
int32_t ReasonTag(int32_t result, int32_t subCode, MVUrlType urlType) {
  // A 403 is looked up for each type of URL, before the test that limits the other reasons to
  // content servers.
  if (result == DL_ERR_HTTP_403) return ForbiddenTag(subCode, urlType);
  if (urlType != MV_URL_CDN) return 0;
  for (const ServerReason& reason : kServerReasons) {
    if (reason.result == result && reason.subCode == subCode) return reason.tag;
  }
  return 0;
}

// Shared by the test for fatal errors and the one for non-download errors, so a change here moves
// both.
bool IsRefusedByServer(int32_t error) {
  const auto holdsError = [error](const ForbiddenReasons& reasons) {
    return mv_error_in_range(error, reasons.letter, reasons.first, reasons.last);
  };
  return std::ranges::count(kRefusals, error) > 0 ||
         std::ranges::any_of(kForbiddenReasons, holdsError);
}
}  // namespace

int32_t mv_download_result_to_error(int32_t result, int32_t subCode, MVUrlType urlType) {
  // Goes first because a reason says more than the result: 503 with sub-code 503001 from a content
  // server becomes "3001" and not H503.
  if (const int32_t tag = ReasonTag(result, subCode, urlType)) return tag;
  const auto* row = std::ranges::find(kResultTags, result, &ResultTags::result);
  // A result without a row comes out as zero or negative: 7 and -7 both give -7, and 0 stays 0.
  // That is how libcurl's codes get the negative form that `kPassingFailures` lists.
  if (row == std::end(kResultTags)) return result <= 0 ? result : -result;
  // The proxy's 504 counts as the scheduler's.
  const bool scheduler =
      urlType == MV_URL_SCHEDULER || (urlType == MV_URL_P2P && result == DL_ERR_HTTP_504);
  // So a 504 from the proxy becomes K504, but its 404 stays H404.
  return scheduler ? row->schedulerTag : row->tag;
}

bool mv_is_fatal_download_error(int32_t error) {
  return IsRefusedByServer(error) || std::ranges::count(kOtherFatalErrors, error) > 0;
}

bool mv_is_passing_failure(int32_t error) {
  return std::ranges::count(kPassingFailures, error) > 0;
}

bool mv_is_passing_answer(int32_t error, bool toSegment) {
  // H404 passes only for a segment; K404, the scheduler's, doesn't even then.
  return std::ranges::count(kPassingAnswers, error) > 0 ||
         (toSegment && error == mv_error_tag("H404"));
}

bool mv_is_lasting_refusal(int32_t error) {
  // The answers in `kPassingAnswers` are fatal as well, so this must take them out: H503 isn't
  // lasting, while H403 and the reason "3001" are. With false for the segment, H404 lasts.
  return mv_is_fatal_download_error(error) && !mv_is_passing_answer(error, false);
}

bool mv_is_non_download_error(int32_t error) {
  // A local file error gives false as well, although no server refused anything.
  return error != MVERR_FILE_IO && !IsRefusedByServer(error);
}
