/*
 * Holds what is known of a comment: a base with the shared fields, and one record each for
 * viewers' comments and the system's. Nothing here is virtual: a derived mergeFromJSON or
 * isClickable hides the base's, so the declared type decides which one runs. Through a reference
 * to the base, a star's comment without an action is not clickable.
 */
#pragma once

#include "app/PlayCenter/barrage_models/video_profile.h"

// The comments themselves. The numbers of these enumerations are the service's.

enum class BarragePosition { Scrolling = 3, Top = 4, Bottom = 6 };

// A comment has one type at a time, so a later step replaces an earlier one's. A role from the
// profile gives User, or OwnCosplay for a local comment.
enum class BarrageType {
  Plain = 0,
  User = 10,
  Highlighted = 20,
  Star = 30,
  System = 40,
  OwnCosplay = 70,
};

struct MVBaseBarrageInfo {
  static constexpr double kUsualFontSize = 19;

  // Whatever is no JSON object changes nothing.
  void mergeFromJSON(const QVariant& json);
  static BarragePosition parsePositionTypeWithStr(const QVariant& value);
  bool isClickable() const { return actionModel.has_value(); }
  QVariantMap toJsonDict() const { return {}; }

  // Empty when no id is known, which toJsonDict() tells apart from an id of 0.
  std::optional<int64_t> dmID;
  BarrageType barrageType = BarrageType::Plain;
  QString contents;
  BarragePosition positionType = BarragePosition::Scrolling;
  QVariant properties;                     // a dictionary, or nothing
  int64_t textColorValue = kBarrageWhite;  // 0xRRGGBB or 0xAARRGGBB
  QColor bubbleColor;
  double alpha = 1;
  double fontSize = kUsualFontSize;
  QString uid;
  std::optional<int64_t> mxid;
  QString nickname;
  QString avatarUrl;
  bool forcedToShow = false;
  QString clickIconUrl;
  // Its presence alone makes a comment clickable.
  MVBarrageUserActionModel::Optional actionModel;
  std::optional<MVBarrageStarLikeInfo> starLikeInfo;
  bool isShown = false;
  bool isLiked = false;
  bool isLive = false;
};

struct MVUserBarrageInfo : MVBaseBarrageInfo {
  // Other also takes in numbers that aren't listed, such as 1.
  enum class Status { Unknown = 0, Normal = 2, Other = 99 };
  enum class RichText { Plain = 1, TextLink = 4, Highlighted = 5 };

  MVUserBarrageInfo() { barrageType = BarrageType::User; }

  void mergeFromJSON(const QVariant& json);
  static Status parseBarrageStatus(const QVariant& value);
  static RichText parseRichTextType(const QVariant& value);
  void parseRichTextProperties();
  void parseTextLinkDescriptionFrom(const QVariant& description);
  void parseStarLikeInfo();

  // To be called after mergeFromJSON(), whose uid and properties it reads.
  void decorateWithBarrageProfile(const std::optional<MVVideoBarrageProfile>& profile,
                                  const QString& currentUid);
  void decorateCosplayInfoWithProfile(const std::optional<MVVideoBarrageProfile>& profile,
                                      const QVariant& commentProperties, bool isLocalDM);
  void decorateWithStarInfo(const QList<MVBarrageStarInfo>& stars);

  // What one comment costs in the store.
  static constexpr int64_t size() { return 300; }
  bool isClickable() const;
  QString beautifiedContents() const;
  QVariantMap toJsonDict() const;

  QString videoId;
  // Counted from the video's start; a group files it by the remainder of 60.
  int64_t playAtSecond = 0;
  Status status = Status::Normal;
  QString deviceId;
  bool isSentBySelf = false;
  std::optional<MVBarrageCosplayRole> cosplayRole;
};

struct MVSystemBarrageInfo : MVBaseBarrageInfo {
  MVSystemBarrageInfo();

  void mergeFromJSON(const QVariant& json);
  bool isValidCurrently() const;

  // While this is 0, isValidCurrently() is false whatever the period.
  int64_t remainingImpressions = 0;
  int64_t intervals = 0;
  int64_t offsetTime = 0;
  double effetiveBeginTime = 0;  // seconds since 1970; the service spells them so
  double effetiveEndTime = 0;
  double beginTime = 0;
};
