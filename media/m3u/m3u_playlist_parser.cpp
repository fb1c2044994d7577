/*
 * Turns playlist text into a list of items, line by line. A tag line adds to the pending item's
 * metadata or to the state of the playlist, and the next line without a leading '#' becomes an
 * item and takes the pending metadata along. The constructor parses a whole text at once, while
 * parseLines() takes pieces and keeps an unended line for the next call; both go through the same
 * line parser. A finished master playlist gets its default tracks selected and is checked for
 * audio that lives apart from the video.
 */
#include "media/m3u/m3u_playlist_parser.h"

#include <algorithm>
#include <cstring>

#include "media/m3u/codec_kind.h"
#include "media/m3u/m3u_log.h"
#include "media/m3u/playlist_tags.h"
#include "media/m3u/playlist_text.h"
#include "media/m3u/playlist_url.h"

using namespace m3u;

namespace {
constexpr std::string_view kEndList = "#EXT-X-ENDLIST";

bool isAudioOrVideo(std::string_view kind) { return kind == "audio" || kind == "video"; }
}  // namespace

// One row of the tag table. A tag marked mediaPlaylistOnly makes the playlist malformed once a
// variant has been announced.
struct M3UPlaylistParser::Tag {
  std::string_view prefix;
  int32_t (M3UPlaylistParser::*handle)(std::string_view line);
  bool mediaPlaylistOnly;
};

const M3UPlaylistParser::Tag* M3UPlaylistParser::findTag(std::string_view line) {
  using Parser = M3UPlaylistParser;
  // The first match counts: "#EXT-X-MEDIA" must stand behind "#EXT-X-MEDIA-SEQUENCE".
  static constexpr Tag kTags[] = {
      {"#EXT-X-TARGETDURATION", &Parser::onTargetDuration, true},
      {"#EXT-X-MEDIA-SEQUENCE", &Parser::onMediaSequence, true},
      {"#EXT-X-KEY", &Parser::onKey, true},
      {kEndList, &Parser::onEndList, false},
      {"#EXT-X-PLAYLIST-TYPE:EVENT", &Parser::onEvent, false},
      {"#EXTINF", &Parser::onSegmentInfo, true},
      {"#EXT-X-PRIVINF", &Parser::onPrivateInfo, true},
      {"#EXT-X-DISCONTINUITY", &Parser::onDiscontinuity, true},
      {"#EXT-X-GAP", &Parser::onGap, true},
      {"#EXT-X-STREAM-INF", &Parser::onStreamInfo, false},
      {"#EXT-X-BYTERANGE", &Parser::onByteRange, true},
      {"#EXT-X-MEDIA", &Parser::onMedia, false},
      {"#EXT-X-INDEPENDENT-SEGMENTS", &Parser::onIndependentSegments, false},
      {"#EXT-X-MAP", &Parser::onMap, false},
  };
  const Tag* found =
      std::ranges::find_if(kTags, [&](const Tag& tag) { return line.starts_with(tag.prefix); });
  return found == std::end(kTags) ? nullptr : found;
}

// Here offsets start at 0, not at -1 as in a fed playlist. What follows the last line end is
// parsed as a line too, so a text needs no final newline.
M3UPlaylistParser::M3UPlaylistParser(const char* baseUri, const void* data, size_t size)
    : mBaseUri(baseUri), mIncremental(false), mNextStartUs(0) {
  std::string_view text(static_cast<const char*>(data), size);
  mInitCheck = parseWholeLines(text);
  if (mInitCheck == M3U_OK) mInitCheck = parseLine(text);
  if (mInitCheck == M3U_OK) finishMasterPlaylist();
}

int32_t M3UPlaylistParser::parseLines(const void* data, size_t size, bool final) {
  // Buffered and new bytes together must stay below 8192. As mBuffered is therefore always smaller
  // than the buffer, the subtraction can't wrap. A refused piece leaves the buffered line as it
  // was.
  if (!data || size >= kLineBufferSize - mBuffered) {
    M3ULog(LOG_ERROR, "parselines parameters error!");
    return M3U_MALFORMED;
  }
  std::memcpy(mLineBuffer.data() + mBuffered, data, size);
  std::string_view text(mLineBuffer.data(), mBuffered + size);
  mBuffered = 0;

  if (const int32_t result = parseWholeLines(text)) return result;
  // The end tag is often the last line and has no line end, so it is taken at once instead of
  // waiting for more.
  if (StartsWithIgnoringCase(text, kEndList)) {
    if (const int32_t result = parseLine(text)) return result;
  } else if (!text.empty()) {
    // The rest lies in the same buffer and may overlap its new place, which memcpy() doesn't
    // allow.
    std::memmove(mLineBuffer.data(), text.data(), text.size());
    mBuffered = text.size();
    return M3U_NEED_MORE;
  }
  // A media playlist is finished by its end tag or by the caller's word; a master playlist needs
  // neither.
  if (!mIsComplete && !mIsVariantPlaylist && !final) return M3U_NEED_MORE;

  finishMasterPlaylist();
  mInitCheck = M3U_OK;
  return M3U_OK;
}

// Leaves in `text` what follows its last line end.
int32_t M3UPlaylistParser::parseWholeLines(std::string_view& text) {
  for (size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1)) {
    if (const int32_t result = parseLine(text.substr(0, end))) return result;
  }
  return M3U_OK;
}

int32_t M3UPlaylistParser::parseLine(std::string_view line) {
  // The count stays 0 until a line with content has come, so the mark is looked for up to that
  // line.
  if (mLineCount == 0) line = WithoutByteOrderMark(line);
  if (line.ends_with('\r')) line.remove_suffix(1);
  if (line.empty()) return M3U_OK;
  // Only the first line with content can be the header, and it must match exactly. Without it
  // parseTag() skips every tag.
  if (mLineCount++ == 0 && line == "#EXTM3U") mIsExtM3U = true;
  return line.starts_with('#') ? parseTag(line) : addItem(line);
}

int32_t M3UPlaylistParser::parseTag(std::string_view line) {
  const Tag* tag = mIsExtM3U ? findTag(line) : nullptr;
  if (!tag) return M3U_OK;
  // The opposite mixture, a variant after playlist-level metadata, is refused in onStreamInfo().
  if (tag->mediaPlaylistOnly && mIsVariantPlaylist) return M3U_MALFORMED;
  return (this->*tag->handle)(line);
}

int32_t M3UPlaylistParser::addItem(std::string_view line) {
  if (!mIsVariantPlaylist) {
    int64_t durationUs = 0;
    // A segment needs a duration, which "#EXTINF" must have given. A variant may come without any
    // metadata.
    if (!mItemMeta || !mItemMeta->findInt64("durationUs", &durationUs)) return M3U_MALFORMED;
    mItemMeta->setInt64("durationOffsetUs", mNextStartUs);
    mItemMeta->setInt32("periodIndex", mDiscontinuityCount);
    // Segments of 2.5 s and 4 s put the third one at 6500000 in a playlist that starts at 0.
    mNextStartUs += durationUs;
  }
  AString uri;
  if (!makeAbsoluteUrl(mBaseUri, line, &uri)) return M3U_MALFORMED;
  mAddressBytes += uri.size();
  // Each relative URI is stored with its base in front, so a small text with a long base could
  // otherwise fill the memory.
  if (mAddressBytes > kLargestAddresses) return M3U_MALFORMED;
  // Moving the metadata out empties mItemMeta, so that no tag of this item reaches the next one.
  mItems.push_back({std::move(uri), std::move(mItemMeta)});
  return M3U_OK;
}

void M3UPlaylistParser::finishMasterPlaylist() {
  if (!mIsVariantPlaylist || mMediaGroups.empty()) return;
  selectDefaultTracks();
  if (mHasSeparateRenditions) return;

  // The first variant with video stands for all. If there is none, index equals size(),
  // getTypeURI() leaves both addresses empty and the result is false.
  size_t index = 0;
  while (index < size() && !hasType(index, "video")) ++index;
  AString video, audio;
  getTypeURI(index, "video", &video);
  getTypeURI(index, "audio", &audio);
  mHasSeparateRenditions = !video.empty() && !audio.empty() && video != audio;
}

int32_t M3UPlaylistParser::onTargetDuration(std::string_view line) {
  return parseMetaData(line, "target-duration", mMeta);
}

int32_t M3UPlaylistParser::onMediaSequence(std::string_view line) {
  return parseMetaData(line, "media-sequence", mMeta);
}

int32_t M3UPlaylistParser::onKey(std::string_view line) {
  return parseCipherInfo(line, mBaseUri, mItemMeta);
}

int32_t M3UPlaylistParser::onEndList(std::string_view) {
  mIsComplete = true;
  return M3U_OK;
}

int32_t M3UPlaylistParser::onEvent(std::string_view) {
  mIsEvent = true;
  return M3U_OK;
}

int32_t M3UPlaylistParser::onSegmentInfo(std::string_view line) {
  parseFileSize(line, "filesize", mItemMeta);
  return parseDuration(line, mItemMeta);
}

int32_t M3UPlaylistParser::onPrivateInfo(std::string_view line) {
  parseFileSize(line, "FILESIZE", mItemMeta);
  return M3U_OK;
}

int32_t M3UPlaylistParser::onDiscontinuity(std::string_view) {
  created(mItemMeta).setInt32("discontinuity", 1);
  // Raised before the next item is added, so that item already belongs to the new period.
  ++mDiscontinuityCount;
  return M3U_OK;
}

int32_t M3UPlaylistParser::onGap(std::string_view) {
  created(mItemMeta).setInt32("gap", 1);
  return M3U_OK;
}

int32_t M3UPlaylistParser::onStreamInfo(std::string_view line) {
  if (mMeta) return M3U_MALFORMED;
  mIsVariantPlaylist = true;
  // The groups are looked up right here, so a group's "#EXT-X-MEDIA" lines must come before the
  // variant that names it.
  return parseStreamInf(line, mMediaGroups, mItemMeta);
}

int32_t M3UPlaylistParser::onByteRange(std::string_view line) {
  const std::optional<ByteRange> range = parseByteRange(line, mNextRangeOffset);
  if (!range) return M3U_MALFORMED;
  created(mItemMeta).setInt64("range-offset", range->offset);
  mItemMeta->setInt64("range-length", range->length);
  // A range without an offset continues here: after 500@200 a plain 1000 starts at 700. An end
  // beyond int64 has been refused by parseByteRange().
  mNextRangeOffset = range->offset + range->length;
  return M3U_OK;
}

int32_t M3UPlaylistParser::onMedia(std::string_view line) {
  return parseMedia(line, mBaseUri, mMediaGroups);
}

int32_t M3UPlaylistParser::onIndependentSegments(std::string_view) {
  mHasSeparateRenditions = true;
  return M3U_OK;
}

int32_t M3UPlaylistParser::onMap(std::string_view line) {
  // A parser that was given the whole text passes over the map.
  if (!mIncremental) return M3U_OK;
  mHasInitSection = true;
  parseXMap(line, mBaseUri, mInitSectionUrl);
  return M3U_OK;
}

bool M3UPlaylistParser::itemAt(size_t index, AString* uri, sp<AMessage>* meta) const {
  const bool exists = index < mItems.size();
  if (uri) *uri = exists ? mItems[index].uri : AString();
  if (meta) *meta = exists ? mItems[index].meta : nullptr;
  return exists;
}

bool M3UPlaylistParser::getInitSectionUrl(AString* url) const {
  if (!url || mInitSectionUrl.size() < 2) return false;
  *url = mInitSectionUrl;
  return true;
}

bool M3UPlaylistParser::getTypeURI(size_t index, const char* kind, AString* uri) const {
  if (!mIsVariantPlaylist) {
    if (uri) *uri = mBaseUri;
    return isAudioOrVideo(kind);
  }
  if (index >= mItems.size()) return false;
  const PlaylistItem& variant = mItems[index];

  AString groupId;
  if (variant.meta && variant.meta->findString(kind, &groupId)) {
    M3ULog(LOG_VERBOSE, "key:%s, groupID: %s", kind, groupId.c_str());
    // For a mere question the reference to a group is enough. With an output the group must also
    // have a selected track, so hasType() can be true where getTypeURI() fails.
    if (!uri) return true;
    const sp<MediaGroup> group = mediaGroup(groupId);
    if (!group || !group->getActiveURI(uri)) return false;
    // A rendition without an address of its own is carried in the variant's stream.
    if (uri->empty()) *uri = variant.uri;
    return true;
  }

  // Set before the codecs are looked at, so the output holds the variant's address even when the
  // answer is false.
  if (uri) *uri = variant.uri;
  AString codecs;
  // Without a codec list the variant is taken to have both sound and picture.
  if (!variant.meta || !variant.meta->findString("codecs", &codecs)) return isAudioOrVideo(kind);
  return std::ranges::any_of(splitList(codecs),
                             [&](std::string_view codec) { return codecIsType(codec, kind); });
}

void M3UPlaylistParser::selectDefaultTracks() {
  for (const auto& [id, group] : mMediaGroups) group->selectDefault();
}

sp<MediaGroup> M3UPlaylistParser::mediaGroup(const AString& id) const {
  const auto found = mMediaGroups.find(id);
  return found == mMediaGroups.end() ? nullptr : found->second;
}
