// From a second of the film to descriptors for the renderer.

#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/barrage_engine/barrage_renderer.h"
#include "app/PlayCenter/barrage_player/barrage_manager.h"

namespace {

constexpr int kLastSecondForItsMinute = 55;
constexpr int kStrangersPerSecond = 2;
constexpr int kFontSize = 20;
constexpr int kStandingSeconds = 3;
constexpr double kWidthPerSecond = 120;  // A view of 1200 points is crossed in 10 seconds.
constexpr int kLongestText = 200;        // A stranger's text becomes a picture of its width.
constexpr int kHexDigits = 6;

enum PropertyField { kMilliseconds = 0, kDirection = 1, kColor = 3, kFieldCount = 5 };

QString ToHex(int64_t value) { return QString::number(value, 16).toUpper(); }

// Takes letters past f too, so z gives 35; any other character counts as 0.
int intWithChar(QChar character) {
  const char16_t code = character.toLower().unicode();
  if (code >= '0' && code <= '9') return code - '0';
  return code >= 'a' && code <= 'z' ? code - 'a' + 10 : 0;
}

int intWithC1(QChar first, QChar second) { return intWithChar(first) * 16 + intWithChar(second); }

QVariantMap renderDictOf(const MVUserBarrageInfo& comment, bool mine) {
  const int64_t rgb = comment.textColorValue & kBarrageWhite;
  // Zero is drawn as white. The padding matters because colorWithHexStr turns fewer than six
  // digits into black: FF becomes 0000FF.
  const QString color = ToHex(rgb ? rgb : kBarrageWhite).rightJustified(kHexDigits, '0');
  // The comma at the end makes a fifth, empty field, without which createDanmukuWithDict would
  // reject the text for having too few.
  return {{"m", comment.contents},
          {"p", "0,1,1," + color + ','},
          {"t", static_cast<int>(comment.positionType)},
          {"u", mine}};
}

BarrageDescriptor descriptorFor(BarragePosition position, int walkDirection) {
  const auto standing = [](unsigned rows) {
    return BarrageDescriptor{"BarrageFloatTextSprite",
                             {{"direction", rows}, {"duration", kStandingSeconds}}};
  };
  switch (position) {
    case BarragePosition::Scrolling:
      return {"BarrageWalkTextSprite", {{"direction", walkDirection}}};
    case BarragePosition::Top:
      return standing(BarrageFloatSprite::kFromTop);
    case BarragePosition::Bottom:
      return standing(BarrageFloatSprite::kFromBottom);
  }
  // Reached when the number cast to a position matches none of the cases; the descriptor then
  // names no sprite.
  return {};
}

}  // namespace

void MVBarrageManager::displayDMAtSecond(double second) {
  displayUserDMAtSecond(MVHD_asLongLong(second));
}

void MVBarrageManager::displayUserDMAtSecond(int64_t second) {
  // A pause or the viewer's switch stops the fetching as well as the drawing.
  if (isBarrageSwitchOn() && !mIsPaused) showDMListInfoAtSecond(second);
}

void MVBarrageManager::showDMListInfoAtSecond(int64_t second) {
  // Several calls within one second draw its comments once. The second kept here is also the one a
  // comment of the viewer's is sent with.
  if (std::exchange(mCurSecondAt, second) == second) return;
  if (canShowBarrage()) renderBarrages(mDmDataStore.userBarragesAtSecond(second, mCurrentVid));
  // From here on mIsDisplayDM plays no part, so the store goes on filling while the comments are
  // hidden.
  if (!mProfile) queryDMConfigsInfo();
  queryDMListInfoAtMinute(minuteToRequestDMListAtSecond(second), {});
}

int64_t MVBarrageManager::minuteToRequestDMListAtSecond(int64_t second) {
  // The comparison adds 1 near the end of a minute, to fetch the next one early. With 60 seconds
  // to a minute, second 115 gives 1 + 0 = 1, and second 116 gives 1 + 1 = 2.
  return second / kSecondsPerMinute + (second % kSecondsPerMinute > kLastSecondForItsMinute);
}

void MVBarrageManager::renderBarrages(const BarragesByType& barrages) {
  const QList<MVUserBarrageInfo> comments = barrages[BarrageType::User];
  for (qsizetype i = 0; i < comments.size(); ++i) {
    const bool mine = comments[i].isSentBySelf || isSameUid(currentUid(), comments[i].uid);
    // The limit goes by place in the list, so the viewer's own comments use it up but are not
    // dropped by it: of own, A and B, only B is left out.
    if (!mine && i >= kStrangersPerSecond) continue;
    if (const auto descriptor = createDanmukuWithDict(renderDictOf(comments[i], mine)))
      renderer().receive(*descriptor);
  }
}

std::optional<BarrageDescriptor> MVBarrageManager::createDanmukuWithDict(
    const QVariantMap& dict) const {
  // On one line: with line separators, one comment would take every lane.
  const QString text = dict["m"].toString().left(kLongestText).simplified();
  const QStringList fields = dict["p"].toString().split(',');
  // A text of nothing but blanks is empty by now, because simplified() trims it.
  if (text.isEmpty() || fields.size() < kFieldCount) return std::nullopt;

  const double viewWidth = mRenderer && mRenderer->view() ? mRenderer->view()->width() : 0;
  const double textWidth = sizeWithFont(text, mv_pingfangRegularFontWithSize(kFontSize)).width();
  // The crossing time depends on the view alone, so a longer text moves faster: in a view of 1200
  // points it is 10 seconds, and a text of 300 gets (300 + 1200) / 10 = 150 points a second. The
  // lower bound of 1 keeps the divisor above zero when there is no view yet.
  const double crossingTime = std::max(viewWidth, 1.0) / kWidthPerSecond;

  BarrageDescriptor descriptor = descriptorFor(static_cast<BarragePosition>(dict["t"].toInt()),
                                               MVHD_asInt(fields[kDirection]) % 3);
  descriptor.params.insert({{"timestamp", MVHD_asDouble(fields[kMilliseconds]) / 1000},
                            {"text", text},
                            {"speed", (textWidth + viewWidth) / crossingTime},
                            {"textColor", colorWithHexStr(fields[kColor])},
                            {"shadowColor", QColor(Qt::black)},  // Fixed ones have none by default.
                            {"fontFamily", kBarrageFontFamily}});
  if (dict["u"].toBool()) descriptor.params["border"] = 1;
  return descriptor;
}

QColor MVBarrageManager::colorWithHexStr(QStringView text) {
  if (text.startsWith('#')) text = text.mid(1);
  // Guards the indexes below, which reach up to 5.
  if (text.size() < kHexDigits) return Qt::black;
  // Letters past f can exceed a byte: GG is 16 * 16 + 16 = 272, and is cut to 255.
  const auto channel = [&](int at) { return std::min(intWithC1(text[at], text[at + 1]), 255); };
  return {channel(0), channel(2), channel(4)};
}
