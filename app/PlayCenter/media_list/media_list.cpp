/*
 * Keeps the list of a show's, playlist's or download's videos, draws the chosen tab of it and
 * works out which video follows the playing one. A show or playlist load first looks for the
 * playing video in the list already held; failing that, it resets, requests the page that should
 * hold it and lets the answer fill mPlayerMeidaListModel. A download task fills the model
 * directly, without a request. Tabs, rows and the next video are then read from the model.
 * mCurrentIndex counts over the whole list, while row numbers start again from 0 on each tab.
 */
#include "app/PlayCenter/media_list/media_list.h"

#include <QFile>
#include <QScrollBar>

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/network/web_abstract_api.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/video_tools/video_tool.h"
#include "app/kit/pin_layout.h"
#include "sdk/values/safe_value.h"

using namespace play_look;

namespace {

constexpr int kItemsPerTab = 60;
constexpr int kMostGridRows = 10;
constexpr int kGridRowHeight = 40;

constexpr int kHeadHeight = 44;
constexpr int kNavHeight = 30;
constexpr int kInset = 10;
constexpr int kHideWidth = 40;

// Turns an index that starts at 0 into a tab that starts at 1: 59 gives tab 1 and 60 gives tab 2.
// A negative index, as for a video that was not found, gives tab 1.
int tabOfIndex(int64_t index) { return int(std::max<int64_t>(index, 0) / kItemsPerTab + 1); }

// Two empty ids don't count as the same, so a load without an id can't pass for the list already
// held.
bool isSameId(const QString& a, const QString& b) { return !a.isEmpty() && a == b; }

// A playlist's items are known by "id", but only "vid" is played.
QVariantMap playable(QVariantMap item) {
  if (!item.contains("vid")) MVHD_setObject(item, MVHD_stringValueForKey(item, "id"), "vid");
  return item;
}

// A deleted film that is still playing keeps its place, so that the next one follows.
QVariantMap withPlaying(QVariantMap task, const QVariantMap& playing) {
  QVariantList videos = task.value("videos").toList();
  const auto isPlaying = [&](const QVariant& video) {
    return video.toMap().value("filepath") == playing.value("filepath");
  };
  // The task is left as it is when nothing was playing from the old list, or when its videos still
  // include the playing file.
  if (playing.isEmpty() || std::ranges::any_of(videos, isPlaying)) return task;
  // The place is found by "seq": with 1, 2 and 4 left and 3 playing, the film goes in before 4. If
  // none is later, it goes to the end.
  const auto later = std::ranges::find_if(videos, [&](const QVariant& video) {
    return MVHD_asInt(video.toMap().value("seq")) > MVHD_asInt(playing.value("seq"));
  });
  videos.insert(later, playing);
  task["videos"] = videos;
  return task;
}

}  // namespace

// The row callbacks are handed over before mPlayerMeidaListModel is constructed, as members are
// initialised in the order of their declaration. They may capture `this` here, but must not run
// until construction is over.
PlayerMediaListViewController::PlayerMediaListViewController(QWidget* parent)
    : MediaListView(parent),
      tableListTitle(makeLabel(this, "", 14)),
      navVC(new NavViewController(this)),
      tableView(new NUVSubClickableTableView(rowsSource())),
      mScrollView(new MVScrollView(this)),
      mLoadingProgress(new LoadingView(this)) {
  navVC->delegate = this;
  loadUI();
}

void PlayerMediaListViewController::loadUI() {
  // The table is as wide as a video row in both layouts, the episode grid included.
  tableView->setFixedWidth(MediaListCellVarietyViewController::kSize.width());
  mScrollView->setDocumentView(tableView);
  mLoadingProgress->hide();

  auto* pins = new kit::PinLayout(this);
  pins->pin(tableListTitle).left(kInset + 6).right(kHideWidth).top().height(kHeadHeight);
  pins->pin(makeImageButton(this, "panel_hide", "收起", [this] { hideBtnClick(); }))
      .right()
      .top()
      .width(kHideWidth)
      .height(kHeadHeight);
  pins->pin(navVC).left(kInset).right(kInset).top(kHeadHeight).height(kNavHeight);
  pins->pin(mScrollView).left(kInset).right().below(navVC, kInset / 2).bottom();
  pins->pin(mLoadingProgress)
      .center()
      .width(mLoadingProgress->width())
      .height(mLoadingProgress->height());
}

void PlayerMediaListViewController::loadShowVideos(const QString& showid, const QVariant& seq) {
  // The id alone is not enough, because mShowid keeps its value while a playlist or download is
  // listed. moveToListed therefore checks the kind of list as well.
  if (isSameId(showid, mShowid) && moveToListed(data_sources::kShow, indexOfPlaying())) return;
  mShowid = showid;
  // A null mFid is what makes requestPage ask for a show, so it must be cleared before the
  // request.
  mFid = QString();
  reset();
  // This follows reset(), which puts the tab back to 1. A show's seq starts at 1, so 60 is index
  // 59 on tab 1 and 61 is index 60 on tab 2. The subtraction is done in 64 bits so that it can't
  // overflow.
  const int page = mCurrentTab = tabOfIndex(int64_t{MVHD_asInt(seq)} - 1);
  requestPage(page, [=, this](const QVariantMap& answer) {
    if (const QString name = MVHD_asString(answer.value("showName")); !name.isNull()) {
      const QVariant category = answer.value("showCategory");
      // The category decides between grid and video rows, so it is set before showFirstPage.
      // Anything but a number becomes 0.
      mCategoryid = isNumber(category) ? MVHD_asInt(category) : 0;
      const QString categoryName = MirvoVideoTool::transCategory(mCategoryid);
      showTitle(categoryName.isNull() ? name : QString("[%1] %2").arg(categoryName, name));
    }
    showFirstPage(page);
  });
}

void PlayerMediaListViewController::loadFidVideos(const QString& fid, const QVariant& seq) {
  if (isSameId(fid, mFid) && moveToListed(data_sources::kPlaylist, indexOfPlaying())) return;
  mFid = fid;
  reset();
  // A playlist's seq already starts at 0, so nothing is subtracted: 60 is on tab 2 here, but on
  // tab 1 in a show.
  const int page = mCurrentTab = tabOfIndex(MVHD_asInt(seq));
  requestPage(page, [=, this](const QVariantMap& playlist) {
    if (isText(playlist.value("name"))) showTitle("[播单] " + playlist.value("name").toString());
    showFirstPage(page);
  });
}

void PlayerMediaListViewController::loadDownloadVideos(const QVariantMap& task) {
  const QString path = MVHD_stringValueForKey(task, "filepath");
  // The playing video's record is copied out before reset() replaces the model. In a download list
  // the file path serves as the video's id.
  const QVariantMap playing =
      mPlayerMeidaListModel.videoInfo(mPlayerMeidaListModel.indexByVid(path));
  reset();
  if (isText(task.value("title"))) showTitle("[缓存] " + task.value("title").toString());
  mPlayerMeidaListModel.praseDownloadInfo(withPlaying(task, playing));
  mCurrentIndex = mPlayerMeidaListModel.indexByVid(path);
  navVC->reloadData();
  navVC->checkTabNum(tabOfIndex(mCurrentIndex));
  reloadRows();
}

void PlayerMediaListViewController::loadSingleVideo() {
  hide();
  reset();
}

// The model's own type is passed, so only the index decides whether the move succeeds.
bool PlayerMediaListViewController::moveToVideo(const QString& id) {
  return moveToListed(mPlayerMeidaListModel.dataSourceType, mPlayerMeidaListModel.indexByVid(id));
}

void PlayerMediaListViewController::reset() {
  // requestPage compares this count with the one it captured, so raising it makes the answers to
  // earlier requests count for nothing.
  ++mResets;
  mCurrentTab = 1;
  mPlayerMeidaListModel = {};
  showTitle("");
  setLoading(false);
  navVC->reloadData();
  reloadRows();
}

// Tries `vid` first and then the other languages in order, stopping at the first that is listed.
// The result is negative when none of them is.
int32_t PlayerMediaListViewController::indexOfPlaying() const {
  int32_t index = mPlayerMeidaListModel.indexByVid(vid);
  for (const QString& other : otherVids) {
    if (index < 0) index = mPlayerMeidaListModel.indexByVid(other);
  }
  return index;
}

bool PlayerMediaListViewController::moveToListed(const QString& type, int32_t index) {
  // The model's type tells what is loaded, whereas this class's own dataSourceType is set from
  // outside and may already name the list to come.
  if (mPlayerMeidaListModel.dataSourceType != type || index < 0) return false;
  mCurrentIndex = index;
  navVC->checkTabNum(tabOfIndex(index));
  return true;
}

void PlayerMediaListViewController::requestPage(int page, PageHandler parsed,
                                                std::function<void()> failed) {
  // The handlers hold a plain `this`, which may be gone when an answer arrives. The guarded
  // pointer is tested first, then the reset count, and no member may be touched before that.
  const auto isWanted = [self = QPointer(this), resets = mResets] {
    return self && self->mResets == resets;
  };
  const auto failure = [=](const ServiceError&) {
    if (isWanted() && failed) failed();
  };
  const auto playlistPage = [=, this](const QVariantMap& videos, const QVariantMap& playlist) {
    if (!isWanted()) return;
    // The page goes into the model before `parsed` runs, so that the callback can look videos up
    // in it.
    mPlayerMeidaListModel.praseFidInfo(videos, page, kItemsPerTab);
    parsed(playlist);
  };
  const auto showPage = [=, this](const QVariantMap& answer) {
    if (!isWanted()) return;
    mPlayerMeidaListModel.praseShowInfo(answer, page, kItemsPerTab);
    parsed(answer);
  };
  const QString number = QString::number(page);
  const QString count = QString::number(kItemsPerTab);
  if (mFid.isNull()) {
    MirvoOpenApi_V3::sharedClient()->openapiShowsVideosList(mShowid, number, count, "1", showPage,
                                                            failure);
  } else {
    WebAbstractAPI::sharedClient()->videosInfoByFid(mFid, number, count, playlistPage, failure);
  }
}

void PlayerMediaListViewController::showFirstPage(int page) {
  // The index can be found only now that the page is in the model. It is negative if the playing
  // video is not on that page.
  mCurrentIndex = indexOfPlaying();
  navVC->reloadData();
  navVC->checkTabNum(page);
}

void PlayerMediaListViewController::showTitle(const QString& title) {
  tableListTitle->setText(title);
  setPlainToolTip(tableListTitle, title);
}

int PlayerMediaListViewController::numberOfTabPage() { return kItemsPerTab; }

void PlayerMediaListViewController::navSelected(int tab) {
  // Scrolls to the top only when the tab really changes. The load methods set mCurrentTab
  // beforehand, so choosing that same tab later keeps the scroll position.
  if (std::exchange(mCurrentTab, tab) != tab) mScrollView->verticalScrollBar()->setValue(0);
  loadTabVideo(tab);
  preLoadTabVideoDate(tab + 1);
}

// A tab counts as loaded when its first video has an id; for tab 2 that is index 60. Downloads
// come whole with their task, so they have nothing to fetch.
bool PlayerMediaListViewController::hasTab(int tab) const {
  return mPlayerMeidaListModel.dataSourceType == data_sources::kDownloads ||
         !mPlayerMeidaListModel.videoVid((int64_t{tab} - 1) * kItemsPerTab).isNull();
}

void PlayerMediaListViewController::loadTabVideo(int tab) {
  if (tab > navVC->tabCountNumber()) return;
  reloadRows();
  setLoading(!hasTab(tab));
  if (hasTab(tab)) return;
  // Runs on success and on failure alike, so the loading view doesn't stay on after an error. If
  // another tab was chosen meanwhile, the page is still stored but the display is left to that
  // tab.
  const auto done = [this, tab] {
    if (tab != mCurrentTab) return;
    reloadRows();
    setLoading(false);
  };
  requestPage(
      tab, [done](const QVariantMap&) { done(); }, done);
}

void PlayerMediaListViewController::preLoadTabVideoDate(int tab) {
  // The answer only fills the model, and a failure is ignored: the page is requested again when
  // its tab is chosen.
  if (tab <= navVC->tabCountNumber() && !hasTab(tab)) requestPage(tab, [](const QVariantMap&) {});
}

void PlayerMediaListViewController::setLoading(bool loading) {
  mLoadingProgress->setVisible(loading);
  if (loading == mLoadingProgress->animating()) return;
  if (loading) return mLoadingProgress->startAnimating();
  mLoadingProgress->stopAnimating();
}

std::optional<QVariantMap> PlayerMediaListViewController::nextVideoParam() const {
  // With no known playing video the index is -1, so the search begins at 0.
  int64_t next = int64_t{mCurrentIndex} + 1;
  if (mPlayerMeidaListModel.dataSourceType == data_sources::kDownloads) {
    // Downloads whose file has been deleted are passed over. If none remains, `next` reaches the
    // total and no video is found there.
    while (next < mPlayerMeidaListModel.total &&
           !QFile::exists(mPlayerMeidaListModel.videoVid(next)))
      ++next;
  }
  QVariantMap item = mPlayerMeidaListModel.videoInfo(next);
  if (item.isEmpty()) return {};
  item[data_sources::kKey] = dataSourceType;
  return playable(item);
}

void PlayerMediaListViewController::lookForNext() {
  const QString& type = mPlayerMeidaListModel.dataSourceType;
  if (mCurrentIndex < 0 || (type != data_sources::kShow && type != data_sources::kPlaylist)) return;
  if (nextVideoParam()) return;
  // The page of the next index is requested even if it is already held, since a new episode may
  // extend it. After index 61, page 2 is fetched again; after index 59, page 2 is fetched as well.
  requestPage(tabOfIndex(int64_t{mCurrentIndex} + 1), [this](const QVariantMap&) {
    if (!nextVideoParam()) return;
    // The tab is noted before the tabs are rebuilt and chosen again afterwards, so the user stays
    // where they were.
    const int tab = mCurrentTab;
    navVC->reloadData();
    navVC->checkTabNum(tab);
  });
}

// Serves the episode buttons, with an index into the whole list. A click on a video row goes
// straight to playVideoWithParam and leaves mCurrentIndex alone.
void PlayerMediaListViewController::listCellSelected(int32_t index) {
  mCurrentIndex = index;
  const QString id = mPlayerMeidaListModel.videoVid(index);
  if (!id.isNull()) playVideoWithParam({{"vid", id}});
}

void PlayerMediaListViewController::playVideoWithParam(const QVariantMap& item) {
  QVariantMap request = playable(item);
  // These two values replace any that the item brought along under the same keys.
  request.insert({{"pageSource", "playlist"}, {"vvSource", play_sources::kMediaList}});
  if (delegate) delegate->playVideoWithParam(request);
}

kit::RowsSource PlayerMediaListViewController::rowsSource() {
  return {
      .numberOfRows = [this] { return numberOfRows(); },
      .heightOfRow =
          [this](int) {
            return isEpisodeGrid() ? kGridRowHeight
                                   : MediaListCellVarietyViewController::kSize.height();
          },
      .viewForRow = [this](int row) { return isEpisodeGrid() ? episodeRow(row) : videoRow(row); },
  };
}

void PlayerMediaListViewController::showEvent(QShowEvent*) {
  reloadRows();
  // The rows have just been rebuilt, so the layout is brought up to date before scrolling to one
  // of them.
  layout()->activate();
  const int perRow = isEpisodeGrid() ? MediaListCellView::kEpisodesPerRow : 1;
  // The index is made relative to the tab and divided into rows: in a list of videos, index 67 on
  // tab 2 is row 7. There may be no such row when the playing video is on another tab.
  if (QWidget* playing = tableView->rowView(int(mCurrentIndex - firstIndexOfTab()) / perRow))
    mScrollView->ensureWidgetVisible(playing, 0);
}

// Rows load their pictures, so a hidden list waits until it is shown.
void PlayerMediaListViewController::reloadRows() {
  // The tabs follow the total even while the rows wait, and an empty list shows none.
  navVC->setVisible(mPlayerMeidaListModel.total > 0);
  if (!isHidden()) tableView->reloadData();
}

bool PlayerMediaListViewController::isEpisodeGrid() const {
  return dataSourceType == data_sources::kShow && mCategoryid == MirvoVideoTool::kSeriesCategory;
}

int64_t PlayerMediaListViewController::firstIndexOfTab() const {
  return (int64_t{mCurrentTab} - 1) * kItemsPerTab;
}

int PlayerMediaListViewController::numberOfRows() const {
  const int64_t total = mPlayerMeidaListModel.total;
  constexpr int kPerRow = MediaListCellView::kEpisodesPerRow;
  // Rounded up, so that a partly filled last row counts too, and held to the grid's ten rows.
  if (isEpisodeGrid())
    return int(std::clamp<int64_t>((total + kPerRow - 1) / kPerRow, 0, kMostGridRows));
  // With 130 videos, tab 3 begins at index 120 and has 10 rows. A tab past the end gives a
  // negative difference, which becomes 0.
  return int(std::clamp<int64_t>(total - firstIndexOfTab(), 0, kItemsPerTab));
}

MediaListCellView* PlayerMediaListViewController::makeCell(MediaListCellView::Type type,
                                                           int64_t index) {
  auto* cell = new MediaListCellView;
  cell->delegate = this;
  // The type must be set before loadUI(), which chooses the cell's layout by it.
  cell->type = type;
  cell->index = int32_t(index);
  cell->loadUI();
  return cell;
}

QWidget* PlayerMediaListViewController::episodeRow(int row) {
  const int64_t first = firstIndexOfTab() + row * MediaListCellView::kEpisodesPerRow;
  const int64_t end =
      std::min<int64_t>(first + MediaListCellView::kEpisodesPerRow, mPlayerMeidaListModel.total);
  QList<QVariantMap> items;
  for (int64_t index = first; index < end; ++index) {
    // Videos whose page has not arrived are left out, and the buttons without an item stay hidden.
    if (mPlayerMeidaListModel.list.contains(index)) items << mPlayerMeidaListModel.videoInfo(index);
  }
  const QVariant stage = mPlayerMeidaListModel.videoInfo(mCurrentIndex).value("stage");
  MediaListCellView* cell = makeCell(MediaListCellView::kEpisodes, first);
  cell->episodeInfo(items, isNumber(stage) ? MVHD_asInt(stage) : 0);
  return cell;
}

QWidget* PlayerMediaListViewController::videoRow(int row) {
  const int64_t index = firstIndexOfTab() + row;
  QVariantMap item = mPlayerMeidaListModel.videoInfo(index);
  // Until its page has arrived a row has no view; reloadRows asks for it again afterwards.
  if (item.isEmpty()) return nullptr;
  // The cell reads the source to know where its picture comes from and "state" to mark the playing
  // video. The whole map comes back when the row is clicked, "fid" included.
  item.insert({{data_sources::kKey, dataSourceType}, {"state", index == mCurrentIndex}});
  if (dataSourceType == data_sources::kPlaylist) item["fid"] = mFid;
  MediaListCellView* cell = makeCell(MediaListCellView::kVideo, index);
  cell->varietyInfo(item);
  return cell;
}
