/*
 * Answers requests for the application's colours and fonts and passes them on to Qt's own widgets.
 * Each named colour is a pair from which the current mode picks at the time of the call, so a
 * colour that was fetched earlier stays as it was, and applyToApplication has to run after a
 * change of mode to take it in. All fonts come from mv_systemFontOfSize; the named ones put their
 * family in front, and the font manager keeps the results by face and size.
 */
#include "app/ComponentCenter/controls/theme.h"

#include <QApplication>
#include <QFontDatabase>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QStyleOption>
#include <QToolTip>

#include "sdk/kit/notifications.h"

namespace {

constexpr QColor kAccent(20, 138, 255);
constexpr QColor kDarkPage(38, 43, 48);
constexpr QColor kDarkWell(26, 30, 33);

constexpr qreal kBoldWeight = 0.4;
constexpr int kApplicationFontSize = 13;
constexpr int kToolTipFontSize = 12;
constexpr int kToolTipPadding = 5;
constexpr char kStandInFamily[] = "Noto Sans CJK SC";

QColor grey(float level, float alpha = 1) { return QColor::fromRgbF(level, level, level, alpha); }

QFont namedFont(const QString& name, qreal size, qreal weight = 0) {
  QFont font = mv_systemFontOfSize(size, weight);
  font.setFamilies(QStringList{name} + font.families());
  return font;
}

// A desktop's own style may ignore the palette, and Fusion draws tool tips in a hard frame.
class ApplicationStyle : public QProxyStyle {
 public:
  ApplicationStyle() : QProxyStyle("Fusion") {}

  int pixelMetric(PixelMetric metric, const QStyleOption* option,
                  const QWidget* widget) const override {
    if (metric == PM_ToolTipLabelFrameWidth) return kToolTipPadding;
    return QProxyStyle::pixelMetric(metric, option, widget);
  }

  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
    if (element != PE_PanelTipLabel) {
      QProxyStyle::drawPrimitive(element, option, painter, widget);
      return;
    }
    painter->setPen(kHairlineColor);
    painter->setBrush(option->palette.toolTipBase());
    // A pen of one pixel draws the right and bottom edges just outside the rectangle. Without the
    // -1 they would fall beyond the tool tip and be lost.
    painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
  }
};

}  // namespace

MVColorManager* MVColorManager::sharedManager() {
  static auto* manager = new MVColorManager;
  return manager;
}

// The mode is stored before the notification goes out, so a listener that asks for colours gets
// the new ones.
void MVColorManager::changeModeWithMode(unsigned newMode) {
  mode = newMode;
  kit::Notifications::post(mvColorChangeNotification);
}

void MVColorManager::applyToApplication() const {
  // QPalette derives the roles not set below from these two colours. For buttons, lighter(130)
  // raises the blue of the dark page from 48 to 62, while white stays white.
  QPalette palette(mainBackgroundColor().lighter(130), mainBackgroundColor());
  for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
    palette.setColor(role, moduleTitleColor());
    // Has to follow the call above, which sets the role for all groups, the disabled one included.
    palette.setColor(QPalette::Disabled, role, searchTextColor());
  }
  palette.setColor(QPalette::Base, searchBackgroundColor());
  palette.setColor(QPalette::PlaceholderText, searchTextColor());
  palette.setColor(QPalette::Highlight, channelSelectedTitleColor());
  palette.setColor(QPalette::HighlightedText, Qt::white);
  palette.setColor(QPalette::Link, channelSelectedTitleColor());
  palette.setColor(QPalette::ToolTipBase, searchBackgroundColor());
  palette.setColor(QPalette::ToolTipText, moduleTitleColor());
  // QApplication takes ownership of the style and deletes the one it replaces.
  QApplication::setStyle(new ApplicationStyle);
  QApplication::setPalette(palette);
  QApplication::setFont(mv_pingfangRegularFontWithSize(kApplicationFontSize));
  QToolTip::setPalette(palette);  // It doesn't follow the application's.
  QToolTip::setFont(mv_pingfangRegularFontWithSize(kToolTipFontSize));
}

QColor MVColorManager::byMode(const QColor& light, const QColor& dark) const {
  if (mode == kLightMode) return light;
  return mode == kDarkMode ? dark : QColor();
}

QColor MVColorManager::mainBackgroundColor() const { return byMode(Qt::white, kDarkPage); }
QColor MVColorManager::cmsBackgroundColor() const { return byMode(Qt::white, kDarkPage); }
QColor MVColorManager::moduleTitleColor() const { return byMode(grey(0, 0.8), Qt::white); }
QColor MVColorManager::moduleSubtitleColor() const { return byMode(grey(0, 0.4), grey(0.82)); }
QColor MVColorManager::channelNormalTitleColor() const { return byMode(Qt::black, Qt::white); }
// The same in both modes, but still sent through byMode, so that an unknown mode gives an invalid
// colour here too.
QColor MVColorManager::channelSelectedTitleColor() const { return byMode(kAccent, kAccent); }
QColor MVColorManager::channelSelectedBackgroundColor() const {
  return byMode({231, 243, 255}, kDarkWell);
}
QColor MVColorManager::searchBackgroundColor() const { return byMode({239, 239, 239}, kDarkWell); }
QColor MVColorManager::searchTextColor() const { return byMode({94, 101, 106}, grey(1, 0.5)); }
// The 3.0 matters: 2 / 3 in whole numbers is 0 and would make the scroller black.
QColor MVColorManager::scrollerColor() const { return byMode(grey(2 / 3.0, 0.5), grey(1, 0.3)); }

// Reads two digits at a time: "148AFF" gives 20, 138 and 255. A leading # would shift all pairs,
// so the text must come without it. An alpha outside 0 to 1 is brought back to the nearer end.
QColor colorWithString(QStringView text, qreal alpha) {
  const auto pair = [text](int index) { return int(text.mid(2 * index, 2).toUInt(nullptr, 16)); };
  QColor color(pair(0), pair(1), pair(2));
  color.setAlphaF(qBound(0.0, alpha, 1.0));
  return color;
}

QFont mv_pingfangFontWithSize(qreal size) { return namedFont("PingZoraSC", size); }
QFont mv_pingfangRegularFontWithSize(qreal size) { return namedFont("PingZoraSC-Regular", size); }
QFont mv_pingfangMediumFontWithSize(qreal size) { return namedFont("PingZoraSC-Medium", size); }
QFont mv_yaheiRegularFontWithSize(qreal size) { return namedFont("MicrosoftYaHei-Regular", size); }
// The one named font that also asks for a weight, so a family that stands in for it is bold as
// well.
QFont mv_yaheiBoldFontWithSize(qreal size) {
  return namedFont("MicrosoftYaHei-Bold", size, kBoldWeight);
}

QFont mv_systemFontOfSize(qreal size, qreal weight) {
  // Maps 0 to Qt's 400 and 0.4 to 700, in a straight line: 0.2 gives 550. A weight of 1 would give
  // 1150 and -1 would give -350, so the result is held between 100 and 900 below.
  const qreal scaled = int(QFont::Normal) + weight / kBoldWeight * (QFont::Bold - QFont::Normal);
  QFont font = QFontDatabase::systemFont(QFontDatabase::GeneralFont);
  // The same as for the named fonts, or Latin letters and digits would differ side by side.
  font.setFamilies(QStringList{kStandInFamily} + font.families());
  // Qt refuses a pixel size of 0, so a size such as 0.3 becomes 1.
  font.setPixelSize(qMax(1, qRound(size)));
  font.setWeight(QFont::Weight(qBound<int>(QFont::Thin, qRound(scaled), QFont::Black)));
  return font;
}

NUVFontManeger* NUVFontManeger::sharedInstance() {
  static auto* manager = new NUVFontManeger;
  return manager;
}

QFont NUVFontManeger::font(Face face, int size) {
  // The order must match the enum Face, whose values index this table.
  static constexpr QFont (*kMakers[FaceCount])(qreal) = {
      mv_pingfangRegularFontWithSize, mv_pingfangMediumFontWithSize, mv_yaheiBoldFontWithSize,
      mv_yaheiRegularFontWithSize};
  // Makes a font only if none is stored for this size, so one that a setter has put there is kept.
  if (!mFonts[face].contains(size)) mFonts[face].insert(size, kMakers[face](size));
  return mFonts[face].value(size);
}
