#pragma once

#include <QList>
#include <QStringList>
#include <QVariant>

#include <cstdint>
#include <memory>

// Among an item's extra parameters: the number of the sound track to begin with, as a text.
inline constexpr char kExtraSoundTrack[] = "default_audio_track";
// "1": begins exactly at the start time, not at the key frame or segment before.
inline constexpr char kExtraExactStart[] = "exact_start";

// What is to be played. Times are seconds; a missing text is a null one.

// One slice of the feature, or one advertisement.
struct MXCoreURLItem {
  QString url = {};  // what the scheme player opens; it may be a raw master block
  int64_t itemid = 0;
  double seconds = 0;
  double milliseconds = 0;
  int64_t size = 0;  // in bytes
  QString m3u8URL = {};
  QString m3u8FilePath = {};
  QString p2pUrl = {};
  QString cdnUrl = {};
  QString itemType = {};  // "head" and "tail" are the credits
  QString sliceId = {};
  QString fileId = {};
  QString serverMd5 = {};
  int64_t isFlowAd = 0;
  QString onlineUrl = {};     // of a slice that is played from a local copy
  QString subtitleType = {};  // "none": the stream has no subtitles, so external ones are used

  // Without the milliseconds, the ids of slice and file, the digest and `isFlowAd`.
  std::shared_ptr<MXCoreURLItem> copy() const;
};

using MXCoreSchemeURLItem = MXCoreURLItem;
// The facade changes the items in place. No entry is null. A QVariant can hold the list.
using MXCoreURLItems = QList<std::shared_ptr<MXCoreURLItem>>;

// One video in all its qualities, as the engine hands it to the facade.
class MXCorePlayerItem {
 public:
  virtual ~MXCorePlayerItem() = default;

  virtual bool isH265URL(uint64_t /*quality*/) const { return false; }
  // Such a stream plays on the platform scheme.
  virtual bool isAtomsHDRURL(uint64_t /*quality*/) const { return false; }
  // With the slices of the credits.
  virtual MXCoreURLItems videoURLsWithQuality(uint64_t /*quality*/) const { return {}; }
  // What casting starts from.
  virtual MXCoreURLItems topVideoURLsWithQuality(uint64_t /*quality*/) const { return {}; }

  MXCoreURLItems videoURLs;  // of `quality`
  MXCoreURLItems preAdURLs;
  MXCoreURLItems preVipAdURLs;
  MXCoreURLItems midAdURLs;
  MXCoreURLItems postAdURLs;
  MXCoreURLItems postVipAdURLs;
  QStringList subtitleUrls;
  double startTime = 0;
  double adStartTime = 0;
  double head = 0;           // where the opening credits end
  double tail = 0;           // where the closing credits begin; 0 without any
  double headVideoTime = 0;  // how long the slices of the credits are
  double tailVideoTime = 0;
  std::shared_ptr<MXCoreURLItem> audioItem;
  bool isRtmp = false;
  bool isInteractiveVideo = false;
  bool isSpaceNavigationVideo = false;
  bool isLive = false;
  bool isUseShuttle = false;
  bool isAtomsHDR = false;
  bool isLocalPlay = false;
  bool isSDRVideo = false;
  QVariantMap videoInfo;
  uint64_t quality = 0;
  QString fastPlayUrl;
  QVariantMap extraParams;
};

// A bare URL, which is the same in every quality.
class MXCorePlayerItemLive : public MXCorePlayerItem {
 public:
  MXCoreURLItems videoURLsWithQuality(uint64_t) const override;

  QString url;
  bool isLivePlay = false;
};

// What a scheme player needs for one attempt in one quality.
struct MXCoreSchemePlayerItem {
  static constexpr int64_t kNotSet = -1;

  int64_t startTime = 0;
  int64_t adStartTime = 0;
  MXCoreURLItems videoURLs = {};
  QStringList subtitleURLs = {};
  MXCoreURLItems preAdURLs = {};
  MXCoreURLItems preVipAdURLs = {};
  MXCoreURLItems midAdURLs = {};
  MXCoreURLItems postAdURLs = {};
  MXCoreURLItems postVipAdURLs = {};
  bool isPanoromic = false;
  bool isDolby = false;
  bool isRtmp = false;
  bool isLocalPlay = false;
  bool isFeedMode = false;
  bool isElecFeedMode = false;
  bool isSphere = false;
  bool isLive = false;
  bool isUseShuttle = false;
  bool isInteractiveVideo = false;
  bool isSpaceNavigationVideo = false;
  int64_t playingBufferTime = kNotSet;
  uint64_t quality = 0;
  int64_t beforePlayBufferTime = kNotSet;
  int64_t pursueVideoFrameType = kNotSet;
  int64_t bufferStateInfoUploadEnable = kNotSet;
  int64_t seiInfoUploadEnable = kNotSet;
  int64_t seiInterval = 0;
  int64_t adInterval = 0;
  QString fastPlayUrl = {};
  QVariantMap extraData = {};
};

using MXCorePlayerInternalItem = MXCoreSchemePlayerItem;
