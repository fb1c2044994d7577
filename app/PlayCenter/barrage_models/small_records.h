#pragma once

#include <QColor>
#include <QVariant>

#include <array>
#include <cstdint>

// An empty uid is nobody's: a signed-out viewer has one, and so has a comment without an author.
inline bool isSameUid(const QString& one, const QString& other) {
  return !one.isEmpty() && one == other;
}

struct MVBarrageUser {
  // Being a star belongs to the video, not to the user.
  bool operator==(const MVBarrageUser& other) const {
    return Uid == other.Uid && isVip == other.isVip;
  }

  bool isStar = false;
  QString Uid = {};
  bool isVip = false;
};

struct MVVideoSnippet {
  QVariantMap toJsonDict() const;

  QString albumId;
  QString playListId;
  QString channelId;
  QString ownerUId;
};

struct MVBarrageAdvertisementInfo {
  QString adsId;
  int64_t beginTime = 0;  // seconds into the feature
  int64_t duration = 0;
};

struct MVBarrageShareItem {
  QString source;
  QString normalIconName;
  QString highlightedIconName;
};

// The colours that a comment can be sent in.
struct MVBarrageColor {
  struct Entry {
    const char* name;
    int64_t color;
  };
  enum Index { kGolden, kGreen, kBlue, kPurple, kPink, kRed, kYellow, kWhite, kCount };

  static const std::array<Entry, kCount>& colorsArray();
  static QColor colorAtIndex(Index index);
  static QString colorNameAtIndex(Index index) { return colorsArray()[index].name; }
  static int64_t colorValueAtIndex(Index index) { return colorsArray()[index].color; }
};
