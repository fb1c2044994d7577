/*
 * Splits a client's URL into the real URL and its attributes. Text that the parser rejects counts
 * as a plain URL, unless it is a slice URL around an empty real one; playerid and ads are then
 * required, and the rest is optional.
 */
#include "media/libnetcache/manager/slice_url.h"

#include "media/libnetcache/manager/manager_log.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/tools/mv_string.h"
#include "media/libnetcache/url/mv_scheme_parser.h"

namespace {
// The parser refuses such a URL as a whole, but it is no plain one either.
bool HasEmptyRealUrl(std::string_view text) {
  return mv_string_trim_left(text).starts_with("mvstream://") &&
         text.find(R"([[:url="":]])") != text.npos;
}
}  // namespace

// `url` holds the whole text until everything required has been read, so a plain URL can be used
// straight from the result.
int32_t parseSliceUrl(const std::string& text, SliceUrl* slice) {
  *slice = {.url = text};
  const MVSchemeParser parser(text);
  if (!parser.isValid()) {
    kManagerLog.log(LOG_INFO, "Error: failed to parse MIRVO URL, url:%s", text.c_str());
    return HasEmptyRealUrl(text) ? MVERR_URL : kPlainUrl;
  }
  if (!parser.getInt("playerid", &slice->playerId)) {
    kManagerLog.log(LOG_ALWAYS, "Error: failed to parse playerid");
    return MVERR_URLPARAM;
  }
  if (!parser.getInt("ads", &slice->ads) || (slice->ads != 0 && slice->ads != 1)) {
    kManagerLog.log(LOG_ALWAYS, "Error: failed to parse ads");
    return MVERR_URLPARAM;
  }
  // The results are ignored because a slice URL may lack any of these.
  parser.getInt("sliceid", &slice->sliceId);
  parser.getInt("hd", &slice->hd);
  parser.getInt("duration", &slice->duration);
  parser.getInt("singleslice", &slice->singleSlice);
  parser.getInt("ishls", &slice->isHls);
  slice->url = parser.realUrl();
  return 0;
}
