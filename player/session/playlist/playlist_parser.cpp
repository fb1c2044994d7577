/*
 * Turns a playlist text into items in one pass over its lines. Each entry is sorted by the tags in
 * its "#EXTINF" line: advertisements and a first slice are appended as they are met, while the
 * slices of the film gather in a single movie item that is appended last. Quality and any start
 * time still to be skipped are carried from entry to entry, so the order of lines matters. Two
 * texts grow side by side for the movie, one as it was given and one with the encoded addresses
 * for the core player.
 */
#include "player/session/playlist/playlist_parser.h"

#include <optional>
#include <utility>

#include "common/osal/number_text.h"
#include "player/session/base/session_log.h"
#include "player/session/base/session_utils.h"

namespace MirvoPlayerNS {
namespace {

constexpr const char* kTag = "PlaylistParser";
constexpr std::string_view kEntry = "#EXTINF";
constexpr int kFirstSliceHd = 2;

// The number in "... TAG 12 ...".
std::optional<int> tagValue(std::string_view line, std::string_view tag) {
  // scanInts leaves the value alone if no number follows, so INT32_MIN marks "nothing read". A
  // missing tag and a tag without a number give the same empty result; "#EXTINF:15" gives 15.
  const size_t at = line.find(tag);
  if (at == line.npos) return std::nullopt;
  int value = INT32_MIN;
  scanInts(line.substr(at + tag.size()), "", {&value});
  return value == INT32_MIN ? std::nullopt : std::optional(value);
}

// One pass over a text. Each entry is an "#EXTINF" line and the URL on the next.
class Reading {
 public:
  // The lines are views into `text`, which must therefore outlive the Reading.
  Reading(std::string_view text, PlaylistItems& items, bool preload, int liveType)
      : mLines(splitText(text, '\n')), mItems(items), mPreload(preload), mLiveType(liveType) {}

  // Gives the number of items appended, or -1 if no movie text came together. Two pre-rolls and a
  // film give 3, with the film at index 2. Items appended before a -1 stay in the caller's list.
  int run() {
    while (mNext < mLines.size()) {
      const std::string line(mLines[mNext++]);
      playerLog(kLogInfo, kTag, "ParseMirvoPlayList process line %s", line.c_str());
      if (!line.starts_with(kEntry)) {
        readOtherLine(line);
      } else if (mNext < mLines.size()) {
        // The URL line is consumed with its entry; an "#EXTINF" on the very last line has none and
        // is dropped.
        readEntry(line, std::string(mLines[mNext++]));
      }
    }
    if (mMovie.url.empty() || mMovie.targetUrl.empty()) return -1;
    // Header lines alone already fill the movie's text, so only mMovieSeen tells whether a slice
    // was there.
    if (!mMovieSeen) return mIndex;
    mMovie.type = kItemMovie;
    mMovie.isPlaylist = 1;
    mMovie.liveType = mLiveType != 0;
    mMovie.hd = mHd;
    append(std::move(mMovie));
    return mIndex;
  }

 private:
  // Other lines are copied into both texts until the raw block closes. The END line and the other
  // lines behind it are left out.
  void readOtherLine(const std::string& line) {
    mRawBlockClosed = mRawBlockClosed || line.starts_with("#EXT-RAW-MASTER-END");
    if (!mRawBlockClosed) addMovieLine(line, line);
  }

  void readEntry(const std::string& line, std::string url) {
    const int duration = tagValue(line, "#EXTINF:").value_or(0);
    // The quality stays for the entries that follow, until another HD tag changes it; the movie
    // gets the last one seen.
    if (const auto hd = tagValue(line, "HD")) {
      mHd = *hd;
      playerLog(kLogDebug, kTag, "----Parse HD: %d", mHd);
    }
    PlaylistItemInfo item;
    item.durations = {duration};
    PlaylistParser::describeUrl(std::move(url), item);
    if (contains(line, "PRE_AD")) return readPreAd(line, kItemPreAd, std::move(item));
    if (contains(line, "PRE_VIPAD")) return readPreAd(line, kItemPreVipAd, std::move(item));
    if (contains(line, "FIRST_SLICE")) return readFirstSlice(line, std::move(item));
    if (contains(line, "MID_AD")) return readMidAd(std::move(item));
    // Post-rolls reach the session by an operation of their own.
    if (!contains(line, "POST_AD") && !contains(line, "POST_VIPAD")) readSlice(line, item);
  }

  // A start time beyond an advertisement's end skips it and goes on into the next.
  std::optional<int> preAdStart(const std::string& line, int64_t durationMs) {
    // With START_TIME 20000, an advertisement of 15 s is left out and 5000 ms are carried on. A
    // next one of 3 s is left out too and 2000 remain; one of 30 s then starts at 2000. While
    // something is carried, it takes the place of a start within the advertisement's own length.
    const auto start = tagValue(line, "START_TIME");
    if (start) playerLog(kLogDebug, kTag, "pread_starttime = %d", *start);
    if (start && *start >= durationMs) {
      mCarriedSkipMs = *start - durationMs;
      return std::nullopt;
    }
    if (mCarriedSkipMs <= 0) return start.value_or(0);
    if (mCarriedSkipMs < durationMs) return static_cast<int>(std::exchange(mCarriedSkipMs, 0));
    mCarriedSkipMs -= durationMs;
    return std::nullopt;
  }

  void readPreAd(const std::string& line, PlaylistItemType type, PlaylistItemInfo item) {
    // Seconds are widened before the multiplication, since large durations would overflow an int
    // in milliseconds.
    const auto start = preAdStart(line, item.firstDuration() * int64_t{1000});
    if (!start) return;
    item.type = type;
    item.startTime = *start;
    // A count-down is read for ordinary pre-rolls only; for VIP ones it stays at -1.
    if (const auto countDown = tagValue(line, "COUNT_DOWN"); countDown && type == kItemPreAd) {
      item.countDown = *countDown;
      playerLog(kLogDebug, kTag, "count down %d", item.countDown);
    }
    playerLog(kLogInfo, kTag,
              "ParseMirvoPlayList pread org url(duration: %d, scheme:%d, streamType:%d, "
              "starttime:%d) %s",
              item.firstDuration(), item.scheme, item.streamType, item.startTime, item.url.c_str());
    wrapAd(item);
    playerLog(kLogDebug, kTag, "ParseMirvoPlayList pread target url %s", item.targetUrl.c_str());
    append(std::move(item));
  }

  void readFirstSlice(const std::string& line, PlaylistItemInfo item) {
    item.type = kItemFirstSlice;
    item.startTime = tagValue(line, "START_TIME").value_or(0);
    playerLog(kLogInfo, kTag, "ParseMirvoPlayList firstslice1 starttime %d", item.startTime);
    playerLog(kLogInfo, kTag,
              "ParseMirvoPlayList firstslice org url1(duration: %d, scheme:%d, streamType:%d, "
              "starttime:%d) %s",
              item.firstDuration(), item.scheme, item.streamType, item.startTime, item.url.c_str());
    PlaylistParser::nextItemSerial();
    // The address is encoded with the fixed quality kFirstSliceHd, whereas the item itself keeps
    // the quality of the playlist.
    item.targetUrl =
        PlaylistParser::EncodeMvsScheme(item.url, true, item.scheme, item.streamType, 0,
                                        kFirstSliceHd, 0, item.firstDuration(), true);
    playerLog(kLogInfo, kTag, "ParseMirvoPlayList firstslice target url %s",
              item.targetUrl.c_str());
    // Changed only after the encoding, which needs the stream type of the address itself.
    item.streamType = kStreamHls;
    item.hd = mHd;
    append(std::move(item));
  }

  void readMidAd(PlaylistItemInfo item) {
    item.type = kItemMidAd;
    playerLog(kLogInfo, kTag,
              "ParseMirvoPlayList midad org url(duration: %d, scheme:%d, streamType:%d) %s",
              item.firstDuration(), item.scheme, item.streamType, item.url.c_str());
    wrapAd(item);
    playerLog(kLogDebug, kTag, "ParseMirvoPlayList midad target url %s", item.targetUrl.c_str());
    append(std::move(item));
  }

  static void wrapAd(PlaylistItemInfo& item) {
    PlaylistParser::nextItemSerial();
    // With gNetcacheAd off, the core player gets the advertisement's own address.
    item.targetUrl = gNetcacheAd ? PlaylistParser::EncodeMvsScheme(item.url, true, item.scheme,
                                                                   item.streamType, 0)
                                 : item.url;
  }

  void readSlice(const std::string& line, const PlaylistItemInfo& slice) {
    // All slices make up one movie, so the serial moves on at the first of them only.
    if (!std::exchange(mMovieSeen, true)) PlaylistParser::nextItemSerial();
    // For a live stream neither durations nor "#EXTINF" lines are kept.
    if (mLiveType == 0) {
      if (!countSlice(line, slice)) return;
      addMovieLine(line, line);
    }
    if (!slice.url.starts_with("#EXT-RAW-MASTER-START")) return addSliceUrl(slice);
    // The entry opens a raw master playlist. What was gathered so far is thrown away, and the
    // lines that follow become the movie's text through readOtherLine.
    mMovie.url = mMovie.targetUrl = "";
    mMovie.scheme = kSchemeRawMaster;
    mMovie.streamType = kStreamHls;
  }

  // False for a slice that a preload does not need.
  bool countSlice(const std::string& line, const PlaylistItemInfo& slice) {
    // The duration is noted even for a slice that is dropped, so the total length and the start
    // time still count from the beginning of the film.
    mMovie.durations.push_back(slice.firstDuration());
    if (const auto start = tagValue(line, "START_TIME")) {
      mMovie.startTime = *start;
      playerLog(kLogDebug, kTag, "ParseMirvoPlayList: starttime %d", *start);
    }
    mMovieSeconds += slice.firstDuration();
    // With a start at 25,000 ms and slices of 10 s, the first two end at 10,000 and 20,000 and are
    // dropped; the third ends at 30,000 and is kept.
    if (!mPreload || mMovie.startTime < mMovieSeconds * 1000) return true;
    playerLog(kLogDebug, kTag, "ParseMirvoPlayList: preload abandon slice[%d/%" PRId64 "]: %s",
              mMovie.startTime, mMovieSeconds, slice.url.c_str());
    return false;
  }

  void addSliceUrl(const PlaylistItemInfo& slice) {
    mMovie.scheme = slice.scheme;
    mMovie.streamType = slice.streamType;
    playerLog(kLogInfo, kTag, "ParseMirvoPlayList org url(scheme:%d, streamType:%d) %s",
              slice.scheme, slice.streamType, slice.url.c_str());
    const std::string url = PlaylistParser::withoutDisableNetcache(slice.url);
    if (url != slice.url) playerLog(kLogInfo, kTag, "new url: %s", url.c_str());
    // The slice number goes up only here, so slices dropped by a preload take none.
    const std::string target =
        PlaylistParser::EncodeMvsScheme(url, false, slice.scheme, slice.streamType, mLiveType, mHd,
                                        mSliceNumber++, slice.firstDuration());
    playerLog(kLogInfo, kTag, "ParseMirvoPlayList target url %s", target.c_str());
    // Such a stream is played from one address instead of a text. That address replaces all that
    // was gathered, and moving mNext to the end stops run().
    const bool hasOneAddress =
        mLiveType != 0 || slice.streamType == kStreamHls || slice.scheme == kSchemeRtsp;
    if (!hasOneAddress) return addMovieLine(url, target);
    // Nothing behind it counts.
    mMovie.url = url;
    mMovie.targetUrl = target;
    mNext = mLines.size();
  }

  void addMovieLine(const std::string& asRead, const std::string& target) {
    mMovie.url.append(asRead) += '\n';
    mMovie.targetUrl.append(target) += '\n';
  }

  void append(PlaylistItemInfo item) {
    // Counted across all kinds in order of appending; a skipped advertisement uses up no index.
    item.index = mIndex++;
    mItems.push_back(std::move(item));
  }

  const std::vector<std::string_view> mLines;
  PlaylistItems& mItems;
  const bool mPreload;
  const int mLiveType;
  size_t mNext = 0;
  int mIndex = 0;
  int mHd = -1;
  int64_t mCarriedSkipMs = 0;
  PlaylistItemInfo mMovie;
  int64_t mMovieSeconds = 0;
  int mSliceNumber = 0;
  bool mMovieSeen = false;
  bool mRawBlockClosed = false;
};

}  // namespace

bool PlaylistParser::isPlaylistText(const char* text) {
  return text && std::string_view(text).starts_with("#PLSEXTM3U");
}

int PlaylistParser::ParseMirvoPlayList(const char* text, PlaylistItems& items, bool preload,
                                       int liveType) {
  // A null text gives -1, the same as a text without a movie.
  return text ? Reading(text, items, preload, liveType).run() : -1;
}

int PlaylistParser::nextItemSerial() {
  // One counter for the whole process, atomic so that parses on different threads get different
  // numbers. The first is 1.
  static std::atomic<int> counter = 0;
  return ++counter;
}

}  // namespace MirvoPlayerNS
