/*
 * Loads the playlists of one HLS input and opens the segments and keys that they name. Load
 * fetches and parses a text, turns to a renewed stream address when the server refuses, and passes
 * the result to Adopt. open_input repeats TryOpen through outages, which leads either to the plain
 * way, perhaps through the cache, or to the decrypting one. Both end in open_url, which adds the
 * cookies and collects new ones. Whether a packet has been read yet decides if an address may be
 * renewed and how long an outage is waited for.
 */
#include "media/streams/hls/hls_context.h"

#include <sstream>
#include <thread>
#include <utility>

#include "common/osal/ascii_text.h"
#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "media/libnetcache/url/mv_download_error.h"
#include "media/libnetcache/url/mv_scheme_parser.h"
#include "media/m3u/playlist_url.h"
#include "media/streams/datasource/ds_wrapper.h"
#include "media/streams/hls/decrypting_input.h"

namespace streams::hls {
namespace {
constexpr size_t kLongestText = 16 << 20;
constexpr size_t kLongestSliceUrl = 1944;

// Before anything plays, the viewer may take another film instead of waiting so much longer.
constexpr std::chrono::seconds kSparedAtStart{10};
constexpr std::chrono::milliseconds kInterruptCheckInterval{50};

// Neither an answer of the server nor a refusal of our own.
bool IsOutage(int result) {
  // Waiting for the server would cure none of these: an interrupt, a lack of memory, bad arguments
  // or data, or a protocol that isn't there.
  static constexpr int kOthers[] = {
      AVERROR_EXIT,    AVERROR(ENOMEM),     AVERROR(EPERM),       AVERROR(EINVAL),
      AVERROR(ENOENT), AVERROR_INVALIDDATA, AVERROR_PATCHWELCOME, AVERROR_PROTOCOL_NOT_FOUND};
  return result < 0 && !IsRefusal(result) && std::ranges::count(kOthers, result) == 0;
}

std::string HostOf(const std::string& url) {
  // In lower case, because the result is compared with the keys of mCookies.
  char host[256];
  av_url_split(nullptr, 0, nullptr, 0, host, sizeof(host), nullptr, nullptr, 0, url.c_str());
  return LowerCase(host);
}

// Empty for a cookie that only goes back to its own server.
std::string DomainOf(std::string cookie) {
  constexpr std::string_view kAttribute = ";domain=";
  cookie = LowerCase(cookie);
  // Lower case and no spaces make one search enough: "id=7; Domain=ABC; Path=/" becomes
  // "id=7;domain=abc;path=/" and yields "abc".
  std::erase(cookie, ' ');
  const size_t at = cookie.find(kAttribute);
  if (at == cookie.npos) return "";
  cookie.erase(0, at + kAttribute.size());
  return cookie.substr(0, cookie.find(';'));
}

// The caller has to look at the URL of the result: when it is empty, there is no data source to
// read from.
std::shared_ptr<SegmentSource> Register(const std::string& slice) {
  auto source = std::make_shared<SegmentSource>();
  source->url = ds_addDataSource(slice, &source->ds_id);
  return source;
}
}  // namespace

bool IsRefused(int result) { return IsRefusal(result) || mv_is_lasting_refusal(result); }

Playlist::Place Playlist::PlaceOf(int64_t time) const {
  Place place{startSeqNo, 0};
  for (const Segment& segment : segments) {
    // A time on a boundary belongs to the later segment. With three segments of 4 seconds from
    // number 10, second 4 gives number 11, second 9 gives number 12 with a start of 8, and second
    // 99 gives 12 as well. An empty list gives its first number and 0.
    if (time < place.start + segment.duration || &segment == &segments.back()) break;
    place = {place.seqNo + 1, place.start + segment.duration};
  }
  return place;
}

int64_t Playlist::StartOf(int64_t seqNo) const {
  int64_t start = 0;
  // The number may be at most one past the last segment, which gives the whole duration. One
  // before the list gives 0.
  for (int64_t i = 0; i < seqNo - startSeqNo; ++i) start += segments[i].duration;
  return start;
}

std::optional<int64_t> Playlist::StartBehindDiscontinuity(int64_t seqNo) const {
  // passedOver must hold a value here. The two numbers are sorted because the target may also lie
  // before the place of joining.
  const auto [first, last] = std::minmax({PlaceOf(*passedOver).seqNo, seqNo});
  bool isBroken = segments[seqNo - startSeqNo].discontinuity;
  // The loop leaves out the earlier segment, whose own tag stands before both places. With
  // segments of 4 seconds from number 10, 8 seconds passed over and a tag at 14, number 15 starts
  // at 20 and the result is 12 seconds.
  for (int64_t i = first + 1; i <= last; ++i) isBroken |= segments[i - startSeqNo].discontinuity;
  return isBroken ? std::optional(StartOf(seqNo) - *passedOver) : std::nullopt;
}

int64_t Playlist::Duration() const {
  int64_t sum = 0;
  for (const Segment& segment : segments) sum += segment.duration;
  return sum;
}

int64_t Playlist::CurrentIn(const MediaPlaylist& other) const {
  // The segment before the current one is the last that was taken, so the other list is searched
  // for its file. If that is the entry at index 3 of a list from 100, reading goes on at 104. If
  // it isn't found, the number is kept, but not beyond the end of the other list.
  const int64_t last = curSeqNo - 1 - startSeqNo;
  std::vector<std::string> urls;
  for (const Segment& segment : other.segments) urls.push_back(segment.url);
  const bool isListed = last >= 0 && last < std::ssize(segments);
  const auto same = isListed ? indexOfSameFile(segments[last].url, urls) : std::nullopt;
  return same ? other.startSeqNo + *same + 1 : std::min(curSeqNo, other.endSeqNo());
}

HLSContext::HLSContext(AVFormatContext& context, const AVDictionary* options)
    : outer(context),
      extra(*ZudFormatContextGetExtra(&context)),
      enable_netcache(extra.enableNetCache),
      player_id(extra.playerId),
      live_start_index(Dictionary(options).integerOr("live_start_index", -3)),
      max_reload(Dictionary(options).integerOr("max_reload", 100)),
      mStream(ActualUrl(context.url)),
      mStreamUrl(context.url) {
  av_log(&outer, AV_LOG_ERROR, "hls_read_header begin, enable_netcache: %d", enable_netcache);
  for (const char* name : {"user_agent", "headers", "http_proxy", "rw_timeout"}) {
    if (const auto value = Dictionary(options).text(name)) mHttpOptions.set(name, *value);
  }
  // Cookies from the options count as coming from the stream's own host, those of the opened text
  // from the place that it was read from.
  KeepCookies(Dictionary(options).text("cookies").value_or(""), ActualUrl(outer.url));
  KeepCookies(extra.bytes->cookies(), extra.bytes->location());
  ChooseLiveStart();
}

// A time-shifted stream begins where it was asked to, not at the live edge.
void HLSContext::ChooseLiveStart() {
  if (extra.dataSourceId == 0) return;
  const std::string url = ActualUrl(outer.url);
  if (url.find("lhs_start=") != url.npos || url.find("lhs_offset=") != url.npos ||
      extra.hlsForceUpdateTime != 0)
    live_start_index = 0;
}

int HLSContext::Parse(ByteStream& bytes, const std::string& url, ParsedPlaylist* parsed) {
  std::string text;
  if (const int error = bytes.ReadAll(&text, kLongestText)) return error;
  const std::string location = bytes.location();
  // After a redirect the relative URLs in the text start from where it was found, not from where
  // it was asked for.
  return parse_playlist(text, location.empty() ? url : location, parsed);
}

void HLSContext::Adopt(Playlist& playlist, MediaPlaylist loaded, Origin origin) const {
  // Replaces only the part that was parsed. The place in the playlist, its URL and its count of
  // renewals outlast a reload.
  static_cast<MediaPlaylist&>(playlist) = std::move(loaded);
  playlist.origin = origin;
  playlist.lastLoadTime = SteadyUs();
  playlist.total_duration = hasReadPacket || live_start_index == 0 ? playlist.Duration() : 0;
  playlist.reload_period = int64_t{extra.hlsReloadPeriod} * AV_TIME_BASE;
}

int HLSContext::Load(Playlist& playlist) {
  ParsedPlaylist parsed;
  Origin origin = Origin::kNetwork;
  int error = Fetch(playlist, &parsed, &origin);
  if (IsRefused(error) && TakeNewAddress(playlist)) error = Fetch(playlist, &parsed, &origin);
  // The new address is that of the whole stream.
  if (error == 0 && playlist.url == mStreamUrl && !parsed.variants.empty()) {
    // The renewed address may lead to a master playlist, so the alternative with the same index is
    // taken from it. If there are fewer now, the load fails.
    const std::vector<std::string> alternatives = AlternativesOf(parsed);
    if (playlist.index >= std::ssize(alternatives)) return AVERROR_INVALIDDATA;
    playlist.url = alternatives[playlist.index];
    playlist.namedBy = origin;
    parsed = {};
    error = Fetch(playlist, &parsed, &origin);
  }
  if (error != 0) return error;
  mStream.serve();
  // Must come before Adopt, which overwrites the old segments that CurrentIn compares with. After
  // a failed load the flag stays set, so the next successful one still converts the number.
  if (std::exchange(playlist.isOfNewAddress, false))
    playlist.curSeqNo = playlist.CurrentIn(parsed.media);
  Adopt(playlist, std::move(parsed.media), origin);
  return 0;
}

int HLSContext::Fetch(const Playlist& playlist, ParsedPlaylist* parsed, Origin* origin) {
  std::unique_ptr<URLContext> source;
  if (const int error = open_url(playlist.url, playlist.namedBy, mHttpOptions, &source))
    return error;
  const std::unique_ptr<ByteStream> bytes = ByteStream::Create(std::move(source));
  if (!bytes) return AVERROR(ENOMEM);
  *origin = bytes->origin();
  return Parse(*bytes, playlist.url, parsed);
}

// False when the playlist keeps its own.
bool HLSContext::TakeNewAddress(Playlist& playlist) {
  // The playlists share one stream address, and the count tells whether another has already
  // renewed it. With mRenewals at 2, a playlist that stands at 1 just takes the address, and one
  // that stands at 2 asks for a new one.
  if (playlist.renewals == mRenewals && !RenewStream()) return false;
  playlist.renewals = mRenewals;
  playlist.isOfNewAddress = true;
  playlist.url = mStreamUrl;
  playlist.namedBy = Origin::kProgram;
  return true;
}

bool HLSContext::RenewStream() {
  // Before anything plays it is new.
  if (!hasReadPacket) return false;
  const StreamAddress::Outcome outcome = mStream.refuse([this] { return IsInterrupted(); });
  mHasExpired = outcome == StreamAddress::kExpired;
  if (outcome != StreamAddress::kRenewed) return false;
  av_log(&outer, AV_LOG_INFO, "the stream has a new address: %s", LogText(mStream.url()).c_str());
  ++mRenewals;
  // Has to be noted before the next line overwrites the URL.
  const bool isCached = mStreamUrl.starts_with("DS://");
  mStreamUrl = mStream.url();
  if (!isCached) return true;
  mStreamSource = Register(
      MVSchemeParser::encode(mStreamUrl, {{"ads", "0"}, {"playerid", std::to_string(player_id)}}));
  // If the cache doesn't accept the stream, mStreamUrl remains the plain address.
  if (!mStreamSource->url.empty()) mStreamUrl = mStreamSource->url;
  return true;
}

int HLSContext::open_url(const std::string& url, Origin namedBy, Dictionary options,
                         std::unique_ptr<URLContext>* opened) {
  // A "data:" URL is the key itself.
  const std::string shown = url.starts_with("data:") ? "data:" : LogText(url);
  av_log(&outer, AV_LOG_ERROR, "%s", shown.c_str());
  if (!FindProtocol(WithoutCrypto(url))) {
    av_log(&outer, AV_LOG_ERROR, "cannot find proto-name, url: %s", shown.c_str());
    return AVERROR_INVALIDDATA;
  }
  // Without "reconnect" a transfer isn't resumed in its middle, so HTTP needn't try for ranges.
  if (WithoutCrypto(url).starts_with("http") && !options.text("reconnect"))
    options.set("seekable", int64_t{0});
  options.set("cookies", CookiesFor(HostOf(std::string(WithoutCrypto(url)))));
  if (const int error =
          ffurl_open_ext({url, outer.interrupt_callback, options.slot(), namedBy}, opened))
    return error;
  // Kept at once, so that the next request already carries what this answer has set.
  KeepCookies((*opened)->Option("cookies"), (*opened)->Option("location"));
  return 0;
}

void HLSContext::KeepCookies(const std::string& cookies, const std::string& location) {
  std::istringstream lines(cookies);
  for (std::string line; std::getline(lines, line);) {
    const std::string domain = DomainOf(line);
    const std::string owner = domain.empty() ? HostOf(location) : '.' + domain;
    // Keyed by owner and name, so a newer cookie replaces the older one of that name.
    // "id=7;domain=abc" is stored under ".abc" and "id", and without the domain under the host
    // that sent it.
    mCookies[{owner, line.substr(0, line.find('='))}] = line;
  }
}

// FFmpeg looks whether a cookie's domain fits, but sends one without a domain to any server.
std::string HLSContext::CookiesFor(const std::string& host) const {
  std::string chosen;
  for (const auto& [key, cookie] : mCookies) {
    if (key.first == host || key.first.starts_with('.')) chosen += cookie + '\n';
  }
  return chosen;
}

// For segments and keys that don't come through the cache. Where the server takes ranges, a broken
// transfer goes on in its middle. Waiting for the server is up to us, not to FFmpeg.
Dictionary HLSContext::OutlastingOptions() const {
  Dictionary options = mHttpOptions;
  LetOutlastOutages(options.slot());
  return options;
}

bool HLSContext::HasLostServer() const {
  constexpr auto kLongest = MVRetryPause::kLongestOutage;
  return outage.isVain(hasReadPacket ? kLongest : kLongest - kSparedAtStart);
}

// Until the next try. False when there is none. A segment that can't be had is skipped, and an
// outage of the server must not skip the rest of the film.
bool HLSContext::AwaitServer() {
  outage.begin();
  if (HasLostServer()) return false;
  // Sleeps in short steps, so that an interrupt ends the wait within about 50 milliseconds and not
  // after the whole pause.
  for (; !outage.isOver(); std::this_thread::sleep_for(kInterruptCheckInterval)) {
    if (IsInterrupted()) return false;
  }
  return true;
}

int HLSContext::open_input(const Playlist& playlist, Segment& segment,
                           std::unique_ptr<URLContext>* opened) {
  // Before anything plays, one wait is enough to know that the film can't be had.
  const bool mayWait = hasReadPacket || extra.lastOpenResult >= 0;
  for (;;) {
    // The result is stored for later calls. mayWait was settled before the loop, so a first
    // failure stored here doesn't cancel the waiting of this call.
    const int result = extra.lastOpenResult = TryOpen(playlist, segment, opened);
    if (!IsOutage(result)) outage.reset();
    // Looked at after the try, because OpenPlain may only then have registered the segment with
    // the cache.
    const bool cacheHasWaited = segment.source != nullptr;
    if (!IsOutage(result) || !mayWait || cacheHasWaited || !AwaitServer()) return result;
  }
}

int HLSContext::TryOpen(const Playlist& playlist, Segment& segment,
                        std::unique_ptr<URLContext>* opened) {
  Dictionary options = OutlastingOptions();
  // The end is exclusive: offset 1000 and size 500 ask for bytes 1000 to 1499. A size below 0
  // means the whole file, and no range is set.
  if (segment.size >= 0) {
    options.set("offset", segment.offset);
    options.set("end_offset", segment.offset + segment.size);
  }
  const int result = segment.key.method == Key::kNone
                         ? OpenPlain(playlist, segment, options, opened)
                         : OpenEncrypted(playlist, segment, options, opened);
  // The input may already be open when a later step fails, such as the seek in OpenAt. The caller
  // gets none in that case.
  if (result < 0) opened->reset();
  av_log(&outer, AV_LOG_ERROR, "receive error code: %d", result);
  return result;
}

int HLSContext::OpenPlain(const Playlist& playlist, Segment& segment, const Dictionary& options,
                          std::unique_ptr<URLContext>* opened) {
  // The cache would wait anew for a server that has been waited for long enough.
  if (enable_netcache != 0 && !segment.source && !HasLostServer() && IsNetworkMediaUrl(segment.url))
    RegisterSlice(playlist, segment);
  // The registration stays with the segment, so another try reuses it. Its URL was made here and
  // not read from the playlist, hence the different origin.
  if (segment.source)
    return OpenAt(segment.offset, segment.source->url, Origin::kProgram, options, opened);
  return OpenAt(segment.offset, segment.url, playlist.origin, options, opened);
}

int HLSContext::OpenAt(int64_t offset, const std::string& url, Origin namedBy,
                       const Dictionary& options, std::unique_ptr<URLContext>* opened) {
  if (const int error = open_url(url, namedBy, options, opened)) return error;
  // Only HTTP has taken the offset from the options.
  if (offset == 0 || url.starts_with("http")) return 0;
  // Seek returns the new position, which must not pass for a result: 5000 becomes 0, while a
  // negative error stays as it is.
  return static_cast<int>(std::min<int64_t>((*opened)->Seek(offset, SEEK_SET), 0));
}

// On failure the segment's source stays empty, and OpenPlain then opens the URL without the cache.
void HLSContext::RegisterSlice(const Playlist& playlist, Segment& segment) const {
  if (segment.url.size() > kLongestSliceUrl)
    return av_log(&outer, AV_LOG_WARNING, "slice url buffer is too small");
  std::string slice =
      MVSchemeParser::encode(segment.url, {{"ads", "0"},
                                           {"ishls", "1"},
                                           {"playerid", std::to_string(player_id)},
                                           {"sliceid", std::to_string(segment.slice_id)}});
  MVSchemeParser::appendBlock(slice, "hd", std::to_string(playlist.cur_quality));
  std::shared_ptr<SegmentSource> source = Register(slice);
  av_log(&outer, source->url.empty() ? AV_LOG_ERROR : AV_LOG_INFO,
         "slice id: %d, ds id: %d, ds url: %s, url: %s", segment.slice_id, source->ds_id,
         source->url.c_str(), LogText(slice).c_str());
  if (!source->url.empty()) segment.source = std::move(source);
}

int HLSContext::OpenEncrypted(const Playlist& playlist, const Segment& segment,
                              const Dictionary& options, std::unique_ptr<URLContext>* opened) {
  if (segment.key.method == Key::kSampleAes) {
    av_log(&outer, AV_LOG_ERROR, "SAMPLE-AES encryption is not supported yet\n");
    return AVERROR_PATCHWELCOME;
  }
  // mKey is a single buffer for all segments. DecryptingInput sets up its cipher from it on
  // construction, so loading another key later doesn't disturb an input that is already open.
  if (const int error = LoadKey(segment.key.url, playlist.origin)) {
    av_log(&outer, AV_LOG_ERROR, "Unable to read the key of a segment\n");
    return error;
  }
  std::unique_ptr<URLContext> source;
  if (const int error = OpenAt(segment.offset, segment.url, playlist.origin, options, &source))
    return error;
  *opened =
      std::make_unique<DecryptingInput>(std::move(source), segment.size, mKey, segment.key.iv);
  return 0;
}

int HLSContext::LoadKey(const std::string& url, Origin namedBy) {
  if (url == mKeyUrl) return 0;
  // Reading overwrites mKey piece by piece. If it broke off with the old URL still in place, the
  // next call would take a mixed key for the right one.
  mKeyUrl.clear();
  std::unique_ptr<URLContext> source;
  if (const int error = open_url(url, url.starts_with("data:") ? Origin::kProgram : namedBy,
                                 OutlastingOptions(), &source))
    return error;
  for (std::span<uint8_t> rest = mKey; !rest.empty();) {
    // A read may bring less than was asked for, say 10 bytes and then 6. A source that ends before
    // all 16 are there holds no valid key.
    const int count = ffurl_read(*source, rest);
    if (count < 0) return count == AVERROR_EOF ? AVERROR_INVALIDDATA : count;
    rest = rest.subspan(count);
  }
  mKeyUrl = url;
  return 0;
}

}  // namespace streams::hls
