/*
 * Turns a component of the page's data into items and decides which of them are on display, in how
 * many rows and how high. viewModelWithComponentModel picks the class by type and fills
 * dataSourceArray; loadShowingData and changeShowingData move showingStartIndex, and
 * configureShowingItems picks the set that belongs to it and announces it through
 * setShowingItemViewModels. The counts of items, lines and columns feed the height, for which the
 * sizes come from the shared CMSComponentSizeTool. A track swaps in the recommendations for a
 * chosen show, and a filter keeps its items in a list apart.
 */
#include "app/MainCenter/cms_view_models/component_view_model.h"

#include <QPointer>

#include "app/DB/realm_fetcher.h"
#include "app/DB/records.h"
#include "app/MainCenter/cms_data/members.h"
#include "app/MainCenter/cms_data/request.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kLine = 7;
constexpr int kFocusItems = 11;
constexpr int kFewestHotItems = 5;
constexpr int kMostHotItems = 10;
constexpr int kRecentShows = 20;
constexpr qreal kTrackLineExtra = 20;

CMSComponentType typeOf(const CMSComponentModel& model) {
  static const QHash<QString, CMSComponentType> types = {
      {"NUV_FOCUS_H_LIST", CMSComponentTypeFocusHList},
      {"NUV_TILE_H_LIST", CMSComponentTypeHList},
      {"NUV_Q_H_LIST", CMSComponentTypeHList},
      {"NUV_TILE_V_LIST", CMSComponentTypeVList},
      {"NUV_Q_V_LIST", CMSComponentTypeVList},
      {"NUV_TURNS_1", CMSComponentTypeTurns1},
      {"NUV_LUNBO_A", CMSComponentTypeLunboA},
      {"NUV_LUNBO_ZHUIJU", CMSComponentTypeLunboZhuiju},
      {"NUV_Q_HOME_LOACL_SUBSCRIBE", CMSComponentTypeLocalHistory},
      {"NUV_LUNBO_REBANG", CMSComponentTypeLunboRebang},
      {"NUV_FEEDS", CMSComponentTypeFeeds},
      {"NUV_RANK_A", CMSComponentTypeRankA},
      {"NUV_PIC_LIST", CMSComponentTypePicList},
      {"NUV_TRACK_SPECULATE", CMSComponentTypeTrack},
      {"NUV_CHANNEL_FILTER_OPTIMAL", CMSComponentTypeFilter},
  };
  // An unlisted tag becomes the unknown type, which gets no items and which isSupported turns
  // down.
  const CMSComponentType type = types.value(model.componentTemplate.tag, CMSComponentTypeUnknown);
  // One tag stands for two types: only a tagmodel of 1 keeps the picture list out of circles.
  const bool inCircles = type == CMSComponentTypePicList &&
                         MVHD_integerValueForKey(model.extraExtend, "tagmodel") != 1;
  return inCircles ? CMSComponentTypePicListCircle : type;
}

ComponentViewModel makeViewModel(const CMSComponentModel& model) {
  const CMSComponentType type = typeOf(model);
  if (type == CMSComponentTypeTrack) return std::make_shared<CMSTrackComponentViewModel>(model);
  if (type == CMSComponentTypeFilter) return std::make_shared<CMSFilterComponentViewModel>(model);
  return std::make_shared<CMSComponentViewModel>(model);
}

}  // namespace

ComponentViewModel CMSComponentViewModel::viewModelWithComponentModel(
    const CMSComponentModel& model) {
  ComponentViewModel made = makeViewModel(model);
  // Fetched on the finished object, because a constructor cannot reach a subclass's own version.
  made->dataSourceArray = made->fetchDataSourceWithComponentViewModel(*made);
  return made;
}

// type and wrapsItems read componentModel and not the parameter, which has been moved from by
// then; so that member has to be declared before them.
CMSComponentViewModel::CMSComponentViewModel(CMSComponentModel model)
    : componentModel(std::move(model)),
      type(typeOf(componentModel)),
      wrapsItems(MVHD_integerValueForKey(componentModel.extraExtend, "wrap") == 1) {}

// The source need not be this object: combineWithOtherComponentViewModel passes another one, whose
// type and model then decide.
ItemViewModels CMSComponentViewModel::fetchDataSourceWithComponentViewModel(
    const CMSComponentViewModel& source) {
  switch (source.type) {
    case CMSComponentTypeLocalHistory:
      return source.recentShows();
    case CMSComponentTypeFeeds:
    case CMSComponentTypeFilter:
    case CMSComponentTypeUnknown:
      return {};
    default:
      return source.itemsOf(source.componentModel);
  }
}

ItemViewModels CMSComponentViewModel::itemsOf(const CMSComponentModel& model) const {
  ItemViewModels items;
  for (CMSItemModel itemModel : model.itemArray) {
    itemModel.pageName = pageName();
    const ItemViewModel item = CMSItemViewModel::itemViewModelWithType(itemModel);
    item->isPlaceHolder = itemModel.title == kPlaceholderTitle;
    item->type = itemType();
    items.append(item);
  }
  return items;
}

ItemViewModels CMSComponentViewModel::recentShows() const {
  const auto records = NUVRealmFetcher::sharedInstance()->localShowRecordsWithCount(
      kRecentShows, MVHD_stringValueForKey(componentModel.extraExtend, "position"));
  const QString place =
      componentModel.pageSpm + QString(".%1.%2_").arg(moduleId()).arg(componentId());
  ItemViewModels items;
  for (const NUVLocalPlayRecord& record : records.value_or(QList<NUVLocalPlayRecord>())) {
    items.append(CMSItemViewModel::itemViewModelWithType(record));
    // Counted after the append, so the places start at 1: for module 12 and component 34 the first
    // one ends in ".12.34_1".
    items.last()->spmString = place + QString::number(items.size());
    items.last()->pageName = pageName();
  }
  return items;
}

void CMSComponentViewModel::combineWithOtherComponentViewModel(const CMSComponentViewModel& other) {
  // The other component's title becomes a placeholder item, which parts its items from those
  // before them in the same list.
  const auto section = std::make_shared<CMSItemViewModel>();
  section->title = other.title();
  section->isPlaceHolder = true;
  dataSourceArray << section << fetchDataSourceWithComponentViewModel(other);
}

void CMSComponentViewModel::loadShowingData() {
  showingStartIndex = 0;
  configureShowingItems();
}

void CMSComponentViewModel::changeShowingData() {
  showingStartIndex += type == CMSComponentTypeRankA ? rankingsAtATime() : numbersOfShowingItems();
  configureShowingItems();
}

void CMSComponentViewModel::configureShowingItems() {
  if (type == CMSComponentTypeRankA) {
    // The last group of rankings may be smaller than the others; only a start beyond the end goes
    // back to 0.
    if (showingStartIndex >= numberOfItems()) showingStartIndex = 0;
    loadRankShowingDataAtIndex(0);
    return;
  }
  // Only full sets are shown: of 20 items, 7 at a time, the sets start at 0 and 7, and as 14 + 7
  // exceeds 20 the first one follows again.
  if (showingStartIndex + numbersOfShowingItems() > numberOfItems()) showingStartIndex = 0;
  // A show's recommendations may be fewer than the track's own items.
  if (showingStartIndex >= pagedItems().size()) showingStartIndex = 0;
  setShowingItemViewModels(pagedItems().mid(showingStartIndex, numbersOfShowingItems()));
}

bool CMSComponentViewModel::loadRankShowingDataAtIndex(int index) {
  // The index counts from the first ranking of the present group. The ranking already on display
  // gives false and no signal.
  const ItemViewModel ranking = dataSourceArray.value(showingStartIndex + index);
  if (!ranking || ranking->dataSource == mShowing) return false;
  setShowingItemViewModels(ranking->dataSource);
  return true;
}

void CMSComponentViewModel::setShowingItemViewModels(const ItemViewModels& items) {
  mShowing = items;
  emit showingItemViewModelsChanged();
}

int CMSComponentViewModel::rankingsAtATime() const {
  // Clamped as a 64-bit number before the cast, so a huge or negative value from the service
  // cannot overflow the int.
  return int(std::clamp<int64_t>(componentModel.itemNum, 0, numberOfItems()));
}

QStringList CMSComponentViewModel::tabTitles() const {
  QStringList titles;
  for (const ItemViewModel& item : dataSourceArray) {
    if (!item->title.isNull()) titles.append(item->title);
  }
  return titles;
}

QStringList CMSComponentViewModel::showingTabTitles() const {
  return tabTitles().mid(showingStartIndex, rankingsAtATime());
}

QString CMSComponentViewModel::title() const {
  // Only a null title gets a substitute; an empty one stays empty.
  if (!componentModel.title.isNull()) return componentModel.title;
  if (type == CMSComponentTypeLunboZhuiju || type == CMSComponentTypeLocalHistory)
    return "正在观看";
  return type == CMSComponentTypeLunboRebang ? "正在热播" : "";
}

QString CMSComponentViewModel::recommendDrawerName() const {
  const QString& name = componentModel.recommendDrawerName;
  return name.isNull() ? name : presentText(unescapedHTMLString(name));
}

bool CMSComponentViewModel::isSupported() const {
  // At least one full line is needed: six tiles are too few for a line of seven. The max also
  // turns down an empty list whose line length is 0.
  return numberOfItems() >= std::max(1, itemNumOfLine()) && type != CMSComponentTypeFeeds &&
         type != CMSComponentTypeUnknown;
}

bool CMSComponentViewModel::haveChangeText() const {
  // At least two full sets are needed: 13 items at 7 a time give 1 and no text, 14 give 2.
  return !changeText().isEmpty() && canShowComponent() &&
         numberOfItems() / numbersOfShowingItems() > 1;
}

unsigned CMSComponentViewModel::itemType() const {
  if (type == CMSComponentTypeHList) return CMSItemViewModel::kHorizontal;
  const bool upright = type == CMSComponentTypeVList || type == CMSComponentTypeRankA ||
                       type == CMSComponentTypeTrack;
  return upright ? CMSItemViewModel::kVertical : CMSItemViewModel::kPlain;
}

int CMSComponentViewModel::itemNumOfLine() const {
  switch (type) {
    case CMSComponentTypeFocusHList:
      return kFocusItems;
    case CMSComponentTypeTurns1:
    case CMSComponentTypeLunboA:
      // A carousel is one line of whatever it has, but at least 1, as componentLineNum divides by
      // it.
      return std::max(1, numberOfItems());
    case CMSComponentTypeLunboZhuiju:
    case CMSComponentTypeLocalHistory:
      return numberOfItems();
    case CMSComponentTypeLunboRebang:
      // Three items give a line of 5, which isSupported then turns down; 12 give a line of 10.
      return std::clamp(numberOfItems(), kFewestHotItems, kMostHotItems);
    case CMSComponentTypeFeeds:
    case CMSComponentTypeRankA:
    case CMSComponentTypeFilter:
    case CMSComponentTypeUnknown:
      return 1;
    default:
      return kLine;
  }
}

int CMSComponentViewModel::componentLineNum() const {
  if (itemNumOfLine() == 0) return 0;
  // The number of lines asked for is cut to those that can be filled: 3 lines of 7 from 20 items
  // become 2.
  return int(std::clamp<int64_t>(componentModel.line, 0, numberOfItems() / itemNumOfLine()));
}

int CMSComponentViewModel::columns() const {
  // Only lines of seven wrap, into as many columns as fit the page. Before the sizes are computed
  // totalItems is 0, hence the max.
  const bool wraps = wrapsItems && itemNumOfLine() == kLine;
  return std::max(1, wraps ? initialMatrix().totalItems : itemNumOfLine());
}

int CMSComponentViewModel::rows() const {
  if (!wrapsItems) return componentLineNum();
  // Placeholders at the end take up no row: with 14 cells, the last three of them placeholders, 11
  // remain and need two rows of 6.
  int cells = numbersOfShowingItems();
  while (cells > 0 && dataSourceArray.value(cells - 1) && dataSourceArray[cells - 1]->isPlaceHolder)
    --cells;
  return (cells + columns() - 1) / columns();
}

CMSComponentCalculatedResult CMSComponentViewModel::initialMatrix() const {
  const CMSComponentSizeTool& sizes = *CMSComponentSizeTool::sharedInstance();
  switch (type) {
    case CMSComponentTypeFocusHList:
      return sizes.focusHorizontalResult;
    case CMSComponentTypeHList:
      return sizes.horizontalResult;
    case CMSComponentTypeVList:
    case CMSComponentTypeRankA:
    case CMSComponentTypeTrack:
      return sizes.verticalResult;
    case CMSComponentTypeTurns1:
      return sizes.carouselTurn1Result;
    case CMSComponentTypeLunboA:
      return sizes.carouselLunboResult;
    case CMSComponentTypePicList:
      return sizes.picListResult;
    case CMSComponentTypePicListCircle:
      return sizes.picListCircleResult;
    default:
      return {};
  }
}

qreal CMSComponentViewModel::componentViewHeight() const {
  const int lines = rows();
  if (lines == 0) return 0;
  qreal unit = initialMatrix().itemHeight;
  // A focus line is two tiles high with a gap between them: tiles of 133 make 278.
  if (type == CMSComponentTypeFocusHList) unit = 2 * unit + itemVerticalSpacing();
  if (type == CMSComponentTypeRankA) unit += kHeaderHeight;
  const qreal height = unit * lines + itemVerticalSpacing() * (lines - 1);
  // A track gets 20 more for each line, but no less than the header's height.
  return type == CMSComponentTypeTrack
             ? height + std::max<qreal>(kHeaderHeight, kTrackLineExtra * lines)
             : height;
}

qreal CMSComponentViewModel::itemVerticalSpacing() const {
  const bool isPictures = type == CMSComponentTypePicList || type == CMSComponentTypePicListCircle;
  return isPictures ? 0 : CMSComponentViewLayout::itemVerticalSpacing;
}

void CMSTrackComponentViewModel::loadShowingDataWithShowId(const QString& showId,
                                                           const QString& showIndex) {
  // Set before anything else, because pagedItems and takeRecommendations go by it.
  currentShowid = showId;
  if (showId == kOwnShowId || requestingData.contains(showId))
    return setShowingItemViewModels(pagedItems());
  // Until the answer comes, and also if the request fails, the items on display stay.
  CMSRequest::sharedInstance()->requestRecommendDataWithShowId(
      showId, QString::number(moduleId()), QString::number(componentId()), showIndex,
      [self = QPointer(this), showId](const QVariantMap& answer) {
        kit::postToMain([=] {
          if (self) self->takeRecommendations(showId, answer);
        });
      },
      nullptr);
}

void CMSTrackComponentViewModel::takeRecommendations(const QString& showId,
                                                     const QVariantMap& answer) {
  const Members module{Members{answer}["data"].list("moduleList").value(0)};
  const auto model = CMSComponentModel::initWithDictionary(module.list("components").value(0));
  if (!model) return;
  // The first answer for a show is kept, so a second request for it does not exchange items that
  // may already be on display.
  if (!requestingData.contains(showId)) requestingData.insert(showId, itemsOf(*model));
  // If another show was chosen meanwhile, the answer is only stored, and shown without a request
  // when its show is chosen again.
  if (showId == currentShowid) setShowingItemViewModels(requestingData[showId]);
}

const ItemViewModels& CMSTrackComponentViewModel::pagedItems() const {
  const auto stored = requestingData.constFind(currentShowid);
  // Falls back to the track's own items. A reference into requestingData holds only until that
  // changes, so callers copy what they keep.
  return stored == requestingData.cend() ? dataSourceArray : *stored;
}

ItemViewModels CMSFilterComponentViewModel::fetchDataSourceWithComponentViewModel(
    const CMSComponentViewModel&) {
  // Emptied first, so that a repeated call does not double the items. They stay in filterItems,
  // and the list returned is empty.
  filterItems.clear();
  for (const QVariant& json : mv_ascendingComparedAllValues(itemMap())) {
    auto item = CMSFilterItem::initWithDictionary(json);
    if (!item) {
      qInfo("error : a filter item is no object");
      continue;
    }
    item->moduleId = moduleId();
    item->spmAB = componentModel.pageSpm;
    item->componentTag = MVHD_stringValueForKey(componentModel.extraExtend, "content_tag");
    item->vType = MVHD_stringValueForKey(componentModel.extraExtend, "content_vtype");
    filterItems.append(std::move(*item));
  }
  return {};
}
