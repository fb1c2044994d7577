/*
 * Turns the text of an HLS playlist into variants and renditions or into segments, one line at a
 * time. Tags note what holds for what follows, and an address line then makes a variant or a
 * segment of it: a duration or byte range serves for one segment, a key or initialization section
 * until another replaces it. Numbers, list lengths and the total of address bytes are bounded, as
 * the text comes from a server. Helpers list a master playlist's addresses and tell how long a
 * live playlist keeps.
 */
#include "media/streams/hls/hls_playlist.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <charconv>
#include <map>
#include <optional>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/osal/big_endian.h"
#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/saturated.h"
#include "media/m3u/playlist_text.h"
#include "media/m3u/playlist_url.h"
#include "media/streams/datasource/ds_wrapper.h"

namespace streams::hls {
namespace {
// Bounds on what a server says, so that no sum overflows and no list opens inputs without end.
constexpr double kLongestSeconds = 1e6;
constexpr int64_t kLargestNumber = int64_t{1} << 60;
constexpr size_t kMostAlternatives = 64;
constexpr size_t kMostSegments = 200000;
constexpr size_t kLongestUrl = 4095;

using Attributes = std::map<std::string, std::string>;

Attributes AttributesOf(std::string_view line) {
  Attributes attributes;
  for (const m3u::Attribute& attribute : m3u::parseAttributes(line))
    attributes[attribute.name] = m3u::unquote(attribute.value);
  return attributes;
}

// "9.009" becomes 9009000. Zero, a negative number and NaN give 0.
int64_t MicrosOf(std::string_view text) {
  const double seconds = LeadingReal(text);
  return seconds > 0 ? std::llround(std::min(seconds, kLongestSeconds) * AV_TIME_BASE) : 0;
}

int64_t NumberOf(std::string_view text) {
  return std::clamp<int64_t>(LeadingInteger(text), 0, kLargestNumber);
}

// "size[@offset]"
void ReadByteRange(std::string_view text, Segment& segment) {
  // "1000@500" gives size 1000 and offset 500. Without "@" the offset stays as it was, which lets
  // OnUrl chain ranges.
  segment.size = NumberOf(text);
  if (const size_t at = text.find('@'); at != text.npos)
    segment.offset = NumberOf(text.substr(at + 1));
}

// An address with "&currentQuality=hd720" gives 720. If the item, its "hd" or the digits are
// missing, the answer is -1, since from_chars leaves its target alone on failure.
int32_t QualityOf(std::string_view url) {
  constexpr std::string_view kItem = "&currentQuality=";
  const size_t at = url.find(kItem);
  if (at == url.npos) {
    av_log(nullptr, AV_LOG_DEBUG, "url %s don't have currentQuality", LogText(url).c_str());
    return -1;
  }
  url.remove_prefix(at + kItem.size());
  int32_t quality = -1;
  if (url.starts_with("hd")) std::from_chars(url.data() + 2, url.data() + url.size(), quality);
  return quality;
}

class Parser {
 public:
  Parser(std::string base, ParsedPlaylist& parsed)
      : mBase(std::move(base)), mParsed(parsed), mMedia(parsed.media) {}

  void Read(std::string_view line) {
    static constexpr std::pair<std::string_view, void (Parser::*)(std::string_view)> kTags[] = {
        {"#EXTINF:", &Parser::OnDuration},
        {"#EXT-X-STREAM-INF:", &Parser::OnVariant},
        {"#EXT-X-MEDIA:", &Parser::OnRendition},
        {"#EXT-X-KEY:", &Parser::OnKey},
        {"#EXT-X-MAP:", &Parser::OnInitSection},
        {"#EXT-X-BYTERANGE:", &Parser::OnByteRange},
        {"#EXT-X-TARGETDURATION:", &Parser::OnTargetDuration},
        {"#EXT-X-MEDIA-SEQUENCE:", &Parser::OnMediaSequence},
    };
    if (!line.starts_with('#')) return OnUrl(line);
    if (line.starts_with("#EXT-X-ENDLIST")) mMedia.finished = true;
    if (line == "#EXT-X-PLAYLIST-TYPE:EVENT") mMedia.isEvent = true;
    if (line == "#EXT-X-DISCONTINUITY") mNext.discontinuity = true;
    if (line == "#EXT-X-GAP") mNext.gap = true;
    // The colon at the end of a tag keeps "#EXT-X-MEDIA:" from also taking
    // "#EXT-X-MEDIA-SEQUENCE:" lines. A tag that matches nothing is passed over.
    for (const auto& [tag, handle] : kTags) {
      if (line.starts_with(tag)) (this->*handle)(line);
    }
  }
  bool IsTooLarge() const { return mAddressBytes > kLargestAddresses; }

 private:
  std::string Resolve(std::string_view reference) {
    std::string url = resolveUrl(mBase, reference).substr(0, kLongestUrl);
    mAddressBytes += url.size();
    return url;
  }

  // Without an IV of its own, a key takes the segment's number.
  Key CurrentKey() const {
    // The number fills the last eight bytes in big-endian order. endSeqNo() is the number of the
    // segment about to be added, so this must run before push_back: after five segments from 100
    // it is 105.
    Key key = mKey;
    if (!mKeyHasIv) PutBE(&key.iv[8], 8, mMedia.endSeqNo());
    return key;
  }

  void OnDuration(std::string_view line) {
    mNext.duration = MicrosOf(m3u::tagValue(line));
    mExpectsSegment = true;
  }
  void OnByteRange(std::string_view line) { ReadByteRange(m3u::tagValue(line), mNext); }
  void OnTargetDuration(std::string_view line) {
    mMedia.targetDuration = MicrosOf(m3u::tagValue(line));
  }
  void OnMediaSequence(std::string_view line) {
    mMedia.startSeqNo = NumberOf(m3u::tagValue(line));
    mSliceId = mMedia.startSeqNo - 1;
  }

  void OnVariant(std::string_view line) {
    Attributes given = AttributesOf(line);
    mVariant = {"", NumberOf(given["bandwidth"]), given["audio"], given["video"]};
  }

  void OnRendition(std::string_view line) {
    Attributes given = AttributesOf(line);
    const bool isAudio = given["type"] == "AUDIO";
    if ((!isAudio && given["type"] != "VIDEO") || mParsed.renditions.size() == kMostAlternatives)
      return;
    const auto describes = [&](const char* what) {
      return given["characteristics"].find(what) != std::string::npos;
    };
    const int disposition =
        (given["default"] == "YES" ? AV_DISPOSITION_DEFAULT : 0) |
        (given["forced"] == "YES" ? AV_DISPOSITION_FORCED : 0) |
        (describes("describes-music-and-sound") ? AV_DISPOSITION_HEARING_IMPAIRED : 0) |
        (describes("describes-video") ? AV_DISPOSITION_VISUAL_IMPAIRED : 0);
    mParsed.renditions.push_back({isAudio, given["uri"].empty() ? "" : Resolve(given["uri"]),
                                  given["group-id"], given["language"], given["name"],
                                  disposition});
  }

  void OnKey(std::string_view line) {
    Attributes given = AttributesOf(line);
    // A new tag replaces the old key wholly, IV included, so METHOD=NONE leaves the segments that
    // follow without a key.
    mKey = {};
    if (given["method"] == "AES-128") mKey.method = Key::kAes128;
    if (given["method"] == "SAMPLE-AES") mKey.method = Key::kSampleAes;
    mKey.url = Resolve(given["uri"]);
    const std::string& iv = given["iv"];
    mKeyHasIv = StartsWithIgnoringCase(iv, "0x");
    // Byte i comes from the two digits at 2 * i + 2: "0x0A1F" gives 0x0A and 0x1F. A short value
    // leaves the other bytes at zero; a full one has 34 characters.
    for (size_t i = 0; mKeyHasIv && i < mKey.iv.size() && 2 * i + 4 <= iv.size(); ++i)
      std::from_chars(&iv[2 * i + 2], &iv[2 * i + 4], mKey.iv[i], 16);
  }

  void OnInitSection(std::string_view line) {
    Attributes given = AttributesOf(line);
    // Makes a new object instead of changing the old one, which earlier segments still share.
    mInitSection = std::make_shared<Segment>(Segment{.url = Resolve(given["uri"])});
    mInitSection->key = CurrentKey();
    if (!given["byterange"].empty()) ReadByteRange(given["byterange"], *mInitSection);
  }

  void OnUrl(std::string_view line) {
    if (mVariant && mParsed.variants.size() < kMostAlternatives) {
      mVariant->url = Resolve(line);
      mParsed.variants.push_back(*mVariant);
    }
    mVariant.reset();
    // An address without #EXTINF before it, such as that of a variant, makes no segment. The
    // exchange comes first so that the flag is cleared even when the list is full.
    if (!std::exchange(mExpectsSegment, false) || mMedia.segments.size() == kMostSegments) return;

    // Taking mNext clears it, so a duration or gap mark does not reach the next segment. Just the
    // end of a range is put back: 1000 bytes at 500 let a following range without an offset start
    // at 1500, and a segment without a range drops that offset again.
    Segment segment = std::exchange(mNext, {});
    if (segment.size < 0) segment.offset = 0;
    // A range without an offset follows the one before.
    if (segment.size >= 0) mNext.offset = std::min(segment.offset + segment.size, kLargestNumber);
    segment.url = Resolve(line);
    if (mKey.method != Key::kNone) segment.key = CurrentKey();
    // The key's address is copied into the segment, so it counts again each time: 200000 segments
    // with 4095 bytes of it would take some 819 MB.
    mAddressBytes += segment.key.url.size();
    segment.initSection = mInitSection;
    segment.slice_id = Saturated(mSliceId++);
    mMedia.segments.push_back(std::move(segment));
  }

  const std::string mBase;
  ParsedPlaylist& mParsed;
  MediaPlaylist& mMedia;

  // What the tags so far say of the next URL.
  std::optional<Variant> mVariant;
  bool mExpectsSegment = false;
  Segment mNext;
  Key mKey;
  bool mKeyHasIv = false;
  std::shared_ptr<Segment> mInitSection;
  int64_t mSliceId = 0;
  size_t mAddressBytes = 0;
};
}  // namespace

// Copies of a segment share this through a shared_ptr, so the data source goes with the last of
// them.
SegmentSource::~SegmentSource() {
  if (ds_id != kNoDataSource) CDataSourceManager::GetInstance()->DelDataSource(ds_id);
}

// Renditions go first because HlsDriver takes the last input as the main playlist. An address
// named twice keeps its first place.
std::vector<std::string> AlternativesOf(const ParsedPlaylist& master) {
  std::vector<std::string> urls;
  const auto add = [&urls](const std::string& url) {
    if (!url.empty() && std::ranges::count(urls, url) == 0) urls.push_back(url);
  };
  for (const Rendition& rendition : master.renditions) add(rendition.url);
  for (const Variant& variant : master.variants) add(variant.url);
  return urls;
}

std::string ActualUrl(const std::string& url) {
  if (!StartsWithIgnoringCase(url, "DS://")) return url;
  if (std::string actual = ds_getActualUrl(url); !actual.empty()) return actual;
  av_log(nullptr, AV_LOG_ERROR, "cannot find acturl url, src is: %s", LogText(url).c_str());
  return url;
}

int parse_playlist(std::string_view text, std::string baseUrl, ParsedPlaylist* parsed) {
  text = WithoutByteOrderMark(text);
  if (Trimmed(text.substr(0, text.find_first_of("\r\n"))) != "#EXTM3U") {
    av_log(nullptr, AV_LOG_ERROR, "cannot find extm3u");
    return AVERROR_INVALIDDATA;
  }
  av_log(nullptr, AV_LOG_TRACE, "[update m3u8]");
  baseUrl = ActualUrl(baseUrl);
  parsed->media.cur_quality = QualityOf(baseUrl);
  Parser parser(std::move(baseUrl), *parsed);
  // At the last line, end is npos, and npos + 1 wraps to 0, so the step removes nothing and the
  // loop stops. The empty line between CR and LF is skipped.
  for (size_t end = 0; end != text.npos; text.remove_prefix(end + 1)) {
    end = text.find_first_of("\r\n");
    if (const std::string_view line = Trimmed(text.substr(0, end)); !line.empty())
      parser.Read(line);
    if (parser.IsTooLarge()) return AVERROR_INVALIDDATA;
  }
  return 0;
}

int64_t default_reload_interval(const MediaPlaylist& playlist, int64_t totalDuration,
                                int64_t reloadPeriod) {
  int64_t step = playlist.segments.empty() ? 0 : playlist.segments.back().duration;
  if (step == 0) step = playlist.targetDuration;
  step = std::max(step, kShortestReloadInterval);  // the list may tell no time at all
  if (reloadPeriod <= 0) return step;
  // Takes the period, rounded down to whole steps, from the total. With a step of 4 s, a total of
  // 20 s and a period of 6 s that is 20 - 4 = 16 s; a period of 30 s gives 20 - 28 = -8 s, which
  // is raised to 4 s. The lower bound on step also keeps the remainder from dividing by zero.
  return std::max(reloadPeriod % step + totalDuration - reloadPeriod, step);
}

}  // namespace streams::hls
