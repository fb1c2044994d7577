/*
 * Turns raw items, from the content service or the local play history, into what a view shows. The
 * constructors fill the plain fields once: service texts are unescaped and cut, pictures become
 * URLs, and the action is set. Marks, tracking data and picture limits come from virtual methods
 * on each call, and the base class builds mark text, mark type and resized URLs on top of those.
 * Fields such as type and resizeType may be set after construction, and the next call follows
 * them.
 */
#include "app/MainCenter/cms_view_models/item_view_model.h"

#include <QRegularExpression>
#include <QSizeF>

#include "app/ComponentCenter/containers/image_additions.h"
#include "app/ComponentCenter/containers/image_resize.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/DB/records.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

// By mark type, from 1 on.
constexpr const char* kMarkNames[] = {"NORMAL",      "PAY",     "ATTRIBUTE", "PERSON",  "EXCLUSIVE",
                                      "FEATURE",     "TRAILER", "NEW",       "KID_EDU", "PAID",
                                      "VIP_TRAILER", "SPORT",   "IMG"};
// By item type; the last is for all further ones.
constexpr QSizeF kLargestPictures[] = {{0, 0}, {211, 119}, {211, 315}, {434, 349}, {1233, 349}};
constexpr qreal kMarkAlpha = 0.9;

QSizeF largestPicture(unsigned type) {
  return kLargestPictures[std::min<size_t>(type, std::size(kLargestPictures) - 1)];
}

// More than any line holds. To measure ten thousand letters takes a second, for each item.
constexpr qsizetype kMostLetters = 500;

// Cuts after unescaping, so that an entity is not split.
QString shownText(const QString& html) {
  return presentText(unescapedHTMLString(html)).left(kMostLetters);
}

QColor colorOfMark(unsigned type) {
  if (type == CMSItemViewModel::kAttributeMark) return colorWithString(u"F92253", kMarkAlpha);
  return colorWithString(type == CMSItemViewModel::kPayMark ? u"CCA558" : u"3882FF", kMarkAlpha);
}

// Episode 3 at 40 percent gives "第3集 看至40%"; without a positive showSeq the first part is left
// out.
QString progressText(const NUVPlayLogItemModel& item) {
  if (item.playpercent == -1) return "";
  const QString episode = item.showSeq > 0 ? QString("第%1集 ").arg(item.showSeq) : QString();
  return episode + (item.playpercent == 100 ? "已看完" : QString("看至%1%").arg(item.playpercent));
}

QString playLink(const NUVPlayLogItemModel& item) {
  if (!item.videoid.isEmpty()) return "mirvo://play?vid=" + item.videoid;
  return item.showid.isEmpty() ? QString() : "mirvo://play?showid=" + item.showid;
}

}  // namespace

// Only the first '=' of a piece divides it: "a=b=c" gives "b=c" under "a". A piece without one is
// dropped.
QVariantMap pairsOfQuery(const QString& query) {
  QVariantMap pairs;
  for (const QString& piece : query.split('&')) {
    if (piece.contains('='))
      pairs.insert(piece.section('=', 0, 0), presentText(piece.section('=', 1)));
  }
  return pairs;
}

ItemViewModel CMSItemViewModel::itemViewModelWithType(const CMSItemModel& rawData) {
  return std::make_shared<CMSTesselItemViewModel>(rawData);
}

ItemViewModel CMSItemViewModel::itemViewModelWithType(const NUVLocalPlayRecord& rawData) {
  return std::make_shared<CMSLocalItemViewModel>(rawData);
}

QString CMSItemViewModel::markText() const { return MVHD_stringValueForKey(markExtend(), "text"); }

// The place in the table plus one, so the table's order must agree with MarkType: "PAY" at index 1
// gives 2, kPayMark. An unlisted name gives 0.
unsigned CMSItemViewModel::markType() const {
  const QString name = MVHD_stringValueForKey(markExtend(), "type");
  const auto found = std::find(std::begin(kMarkNames), std::end(kMarkNames), name);
  return found == std::end(kMarkNames) ? 0 : unsigned(found - kMarkNames) + 1;
}

QUrl CMSItemViewModel::markImageURL() const {
  return QUrl(MVHD_stringValueForKey(markExtend(), "icon"));
}

QUrl CMSItemViewModel::resizedImageURL() const {
  const qreal size = resizeType == kToMaxWidth    ? maxWidth()
                     : resizeType == kToMaxHeight ? maxHeight()
                                                  : 0;
  // The size is 0 for kNoResize and for items of plain type, which keep the address they came
  // with.
  if (size <= 0 || !MVOBXImageProcessor::canHandleURL(imgURL)) return imgURL;
  // From points to pixels: a width of 211 at a scale of 2 asks for 422.
  const auto config =
      MVOBXImageResizeConfig::configWithWidth(unsigned(maxBackingScaleFactor() * size));
  const QUrl resized = config.resizedURL(imgURL);
  return resized.isValid() ? resized : imgURL;
}

CMSTesselItemViewModel::CMSTesselItemViewModel(CMSItemModel model) : itemModel(std::move(model)) {
  for (CMSItemModel nested : itemModel.itemModels) {
    if (nested.pageName.isNull()) nested.pageName = itemModel.pageName;
    dataSource.append(itemViewModelWithType(nested));
    dataSource.last()->type = kVertical;
  }
  title = shownText(itemModel.title);
  subtitle = shownText(itemModel.subtitle);
  summaryTitle = shownText(itemModel.summary);
  imgURL = QUrl(itemModel.img);
  // Inside the constructor this reaches the markExtend() of this class, not that of a further
  // subclass, and itemModel is already set.
  markBackgourndColor = colorOfMark(markType());
  verticalImg = QUrl(MVHD_stringValueForKey(itemModel.extraProperty, "verticalImg"));
  category = MVHD_stringValueForKey(itemModel.extraProperty, "category");
  info = MVHD_stringValueForKey(itemModel.extraProperty, "info");
  action = itemModel.action;
  // Without an action the spm stays null, and the exposure reporter then skips the item.
  if (action) spmString = action->reportExtend.spm;
  pageName = itemModel.pageName;
}

unsigned CMSTesselItemViewModel::summaryType() const {
  if (itemModel.summaryType == "UPDATE_STATUS") return kUpdateStatus;
  return itemModel.summaryType == "SCORE" ? kScore : kNoSummary;
}

// "a.b.c.d" gives "c.d"; an spm with another number of dots is returned whole.
QString CMSTesselItemViewModel::controlName() const {
  return spmString.count('.') == 3 ? spmString.section('.', 2) : spmString;
}

QVariantMap CMSTesselItemViewModel::actionParams() const {
  const QStringList parts = link().section("mirvo://", 1).split('?');
  if (parts.size() != 2) return {};
  const QVariantMap pairs = pairsOfQuery(parts[1]);
  if (pairs.contains("vid")) return {{"videoid", pairs["vid"]}};
  if (pairs.contains("showid")) return {{"showid", pairs["showid"]}};
  return {};
}

QString CMSTesselItemViewModel::placeholderName() const {
  return type == kVertical ? "placeholderWhiteV" : "placeholderWhiteH";
}

qreal CMSTesselItemViewModel::maxWidth() const { return largestPicture(type).width(); }

qreal CMSTesselItemViewModel::maxHeight() const { return largestPicture(type).height(); }

// Read back from the subtitle's last word: "第3集 看至40%" gives 40, and a last word without '%' gives
// -1.
int CMSTesselItemViewModel::playPercetage() const {
  static const QRegularExpression digits("[0-9]+");
  const QString lastWord = subtitle.section(' ', -1);
  if (!lastWord.contains('%')) return -1;
  const int percent = MVHD_asInt(digits.match(lastWord).captured());
  return percent == 0 ? 100 : percent;
}

CMSLocalItemViewModel::CMSLocalItemViewModel(const NUVLocalPlayRecord& record)
    : itemModel(NUVPlayLogItemModel::initWithLocalPlayRecord(record)) {
  title = shownText(itemModel.showName);
  subtitle = progressText(itemModel);
  imgURL = QUrl(itemModel.img);
  // Set also when there is no id to play, in which case link() is null.
  action.emplace().extra.value = playLink(itemModel);
}

QString CMSLocalItemViewModel::scmString() const {
  return MVHD_stringValueForKey(itemModel.playParam, "scm");
}

std::optional<QVariantMap> CMSLocalItemViewModel::trackInfo() const {
  const QVariant track = MVHD_dictionaryValueForKey(itemModel.playParam, "track_info");
  // An invalid variant becomes nullopt, which keeps absent tracking data apart from an empty map.
  return track.isValid() ? std::optional(track.toMap()) : std::nullopt;
}
