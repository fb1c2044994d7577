#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "common/foundation/a_message.h"
#include "media/m3u/m3u_result.h"
#include "media/m3u/media_group.h"

// An HLS playlist: its items with absolute URIs, its metadata and its rendition groups. Held by
// sp<>. It has no lock: one thread feeds it, and readers bring a lock of their own.
//
// Metadata of an item, each only when the playlist gave it:
//   segments  int64 "durationUs", "durationOffsetUs", "range-offset", "range-length";
//             int32 "periodIndex", "discontinuity", "filesize", "gap";
//             string "cipher-method", "cipher-uri", "cipher-iv"
//   variants  int32 "bandwidth", "width", "height";
//             string "codecs", "vcodec", "audio", "video", "subtitles", "streamtype"
// Of the playlist: int32 "target-duration", "media-sequence".
class M3UPlaylistParser {
 public:
  // Parses the whole text; initCheck() tells the result.
  M3UPlaylistParser(const char* baseUri, const void* data, size_t size);
  // An empty playlist, to be fed with parseLines().
  explicit M3UPlaylistParser(const char* baseUri) : mBaseUri(baseUri) {}

  // Takes the next bytes: M3U_OK, M3U_NEED_MORE or M3U_MALFORMED. With `final`, a playlist without
  // an end tag is finished too. A master playlist has no end tag: it counts as finished whenever
  // the bytes end with a line, and may be fed further.
  int32_t parseLines(const void* data, size_t size, bool final);

  int32_t initCheck() const { return mInitCheck; }
  size_t size() const { return mItems.size(); }
  // Both outputs are optional and cleared first. A variant's metadata may be null.
  bool itemAt(size_t index, AString* uri, sp<AMessage>* meta = nullptr) const;
  // Null without a playlist-level tag.
  sp<AMessage> meta() const { return mMeta; }

  bool isExtM3U() const { return mIsExtM3U; }
  bool isVariantPlaylist() const { return mIsVariantPlaylist; }
  bool isComplete() const { return mIsComplete; }
  bool isLive() const { return !mIsComplete; }
  bool isEvent() const { return mIsEvent; }
  bool hasDiscontinuity() const { return mDiscontinuityCount > 0; }
  bool hasSeparateRenditions() const { return mHasSeparateRenditions; }
  // Only parseLines() looks for an init section.
  bool hasInitSection() const { return mHasInitSection; }
  bool getInitSectionUrl(AString* url) const;
  // Where the items fed so far end. It starts at -1, and so do their "durationOffsetUs".
  int64_t parsedDurationUs() const { return mIncremental ? mNextStartUs : kNothingParsed; }

  // Whether a variant has the kind "audio" or "video", and the playlist that carries it.
  bool getTypeURI(size_t index, const char* kind, AString* uri) const;
  bool hasType(size_t index, const char* kind) const { return getTypeURI(index, kind, nullptr); }
  void selectDefaultTracks();
  // Null when there is no such group.
  sp<MediaGroup> mediaGroup(const AString& id) const;

 private:
  struct PlaylistItem {
    AString uri;
    sp<AMessage> meta;
  };
  struct Tag;

  static constexpr size_t kLineBufferSize = 8192;
  static constexpr int64_t kNothingParsed = -1;

  static const Tag* findTag(std::string_view line);

  int32_t parseWholeLines(std::string_view& text);
  int32_t parseLine(std::string_view line);
  int32_t parseTag(std::string_view line);
  int32_t addItem(std::string_view line);
  void finishMasterPlaylist();

  int32_t onTargetDuration(std::string_view line);
  int32_t onMediaSequence(std::string_view line);
  int32_t onKey(std::string_view line);
  int32_t onEndList(std::string_view line);
  int32_t onEvent(std::string_view line);
  int32_t onSegmentInfo(std::string_view line);
  int32_t onPrivateInfo(std::string_view line);
  int32_t onDiscontinuity(std::string_view line);
  int32_t onGap(std::string_view line);
  int32_t onStreamInfo(std::string_view line);
  int32_t onByteRange(std::string_view line);
  int32_t onMedia(std::string_view line);
  int32_t onIndependentSegments(std::string_view line);
  int32_t onMap(std::string_view line);

  const AString mBaseUri;
  const bool mIncremental = true;
  int32_t mInitCheck = M3U_NOT_PARSED;

  bool mIsExtM3U = false;
  bool mIsVariantPlaylist = false;
  bool mIsComplete = false;
  bool mIsEvent = false;
  bool mHasSeparateRenditions = false;
  bool mHasInitSection = false;
  int32_t mDiscontinuityCount = 0;
  AString mInitSectionUrl;
  sp<AMessage> mMeta;
  std::vector<PlaylistItem> mItems;
  size_t mAddressBytes = 0;  // of the items
  MediaGroups mMediaGroups;

  std::array<char, kLineBufferSize> mLineBuffer;  // the line whose end has not come yet
  size_t mBuffered = 0;
  int64_t mLineCount = 0;
  int64_t mNextStartUs = kNothingParsed;
  int64_t mNextRangeOffset = 0;
  sp<AMessage> mItemMeta;  // what the tags have said about the next item
};
