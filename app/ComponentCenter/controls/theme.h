#pragma once

#include <QColor>
#include <QFont>
#include <QHash>

// The colours and fonts of the application. All for the main thread.

inline const QString mvColorChangeNotification = QStringLiteral("mvColorChangeNotification");

// For the edge of a popover or an alert; it shows on light and on dark.
inline constexpr QColor kHairlineColor(128, 128, 128, 110);

// The named colours of the pages. They are invalid in a mode other than the two below.
class MVColorManager {
 public:
  static constexpr unsigned kLightMode = 0;
  static constexpr unsigned kDarkMode = 1;

  static MVColorManager* sharedManager();

  // Sets the mode and posts mvColorChangeNotification.
  void changeModeWithMode(unsigned newMode);
  // Gives Qt's own widgets (labels, input fields, menus, alerts) this mode's colours and our font.
  void applyToApplication() const;

  QColor mainBackgroundColor() const;
  QColor cmsBackgroundColor() const;
  QColor moduleTitleColor() const;
  QColor moduleSubtitleColor() const;
  QColor channelNormalTitleColor() const;
  QColor channelSelectedTitleColor() const;
  QColor channelSelectedBackgroundColor() const;
  QColor searchBackgroundColor() const;
  QColor searchTextColor() const;
  QColor scrollerColor() const;

  unsigned mode = kLightMode;

 private:
  QColor byMode(const QColor& light, const QColor& dark) const;
};

// From "RRGGBB". A pair that is missing or not hexadecimal reads as 0.
QColor colorWithString(QStringView text, qreal alpha = 1);

// Sizes count in the units of widget geometry. A font that is not installed gives way to Noto Sans
// CJK, and that to the system's font.
QFont mv_pingfangFontWithSize(qreal size);
QFont mv_pingfangRegularFontWithSize(qreal size);
QFont mv_pingfangMediumFontWithSize(qreal size);
QFont mv_yaheiRegularFontWithSize(qreal size);
QFont mv_yaheiBoldFontWithSize(qreal size);
// The weight runs from -1 to 1: 0 is regular, 0.4 bold.
QFont mv_systemFontOfSize(qreal size, qreal weight = 0);

// The fonts that pages share. Each is made on first use; a setter replaces it.
class NUVFontManeger {
 public:
  static NUVFontManeger* sharedInstance();

  QFont fontPingfangRegular12() { return font(PingfangRegular, 12); }
  QFont fontPingfangRegular14() { return font(PingfangRegular, 14); }
  QFont fontPingfangRegular15() { return font(PingfangRegular, 15); }
  QFont fontPingfangMedium13() { return font(PingfangMedium, 13); }
  QFont fontPingfangMedium14() { return font(PingfangMedium, 14); }
  QFont fontPingfangMedium20() { return font(PingfangMedium, 20); }
  QFont fontYaheiBold12() { return font(YaheiBold, 12); }
  QFont fontYaheiBold13() { return font(YaheiBold, 13); }
  QFont fontYaheiBold14() { return font(YaheiBold, 14); }
  QFont fontYaheiBold16() { return font(YaheiBold, 16); }
  QFont fontYaheiBold20() { return font(YaheiBold, 20); }
  QFont fontYaheiRegular14() { return font(YaheiRegular, 14); }

  void setFontPingfangRegular12(const QFont& font) { mFonts[PingfangRegular][12] = font; }
  void setFontPingfangRegular14(const QFont& font) { mFonts[PingfangRegular][14] = font; }
  void setFontPingfangRegular15(const QFont& font) { mFonts[PingfangRegular][15] = font; }
  void setFontPingfangMedium13(const QFont& font) { mFonts[PingfangMedium][13] = font; }
  void setFontPingfangMedium14(const QFont& font) { mFonts[PingfangMedium][14] = font; }
  void setFontPingfangMedium20(const QFont& font) { mFonts[PingfangMedium][20] = font; }
  void setFontYaheiBold12(const QFont& font) { mFonts[YaheiBold][12] = font; }
  void setFontYaheiBold13(const QFont& font) { mFonts[YaheiBold][13] = font; }
  void setFontYaheiBold14(const QFont& font) { mFonts[YaheiBold][14] = font; }
  void setFontYaheiBold16(const QFont& font) { mFonts[YaheiBold][16] = font; }
  void setFontYaheiBold20(const QFont& font) { mFonts[YaheiBold][20] = font; }
  void setFontYaheiRegular14(const QFont& font) { mFonts[YaheiRegular][14] = font; }

 private:
  enum Face { PingfangRegular, PingfangMedium, YaheiBold, YaheiRegular, FaceCount };

  QFont font(Face face, int size);

  QHash<int, QFont> mFonts[FaceCount];  // by size
};
