// The window's views and its pages of episodes.

#include "app/DownloadCenter/download_manager/download_window.h"

#include <QCheckBox>
#include <QDialog>
#include <QScrollBar>
#include <QShortcut>

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kPageSize = MPCardsInfo::kPageSize;

constexpr QSize kWindowSize(560, 352);
constexpr QRect kTitle(20, 14, 520, 26);
constexpr QRect kPageBar(0, 50, 560, 32);
constexpr QRect kTable(14, 96, 542, 188);
constexpr QRect kBottom(0, 294, 560, 58);
constexpr QRect kCheckBox(20, 12, 200, 34);  // these three within the bottom view
constexpr QRect kQualityButton(360, 12, 66, 34);
constexpr QRect kDownloadButton(436, 12, 104, 34);
constexpr QPoint kListFromButton(2, -36);  // between their lower left corners
constexpr int kListWidth = 61;
constexpr int kListHeightPerLabel = 30;
constexpr int kChevronGap = 6;  // after the quality
constexpr int kChevronRoom = kChevronGap + 8;
constexpr int kTitleSize = 16;
constexpr int kButtonTextSize = 13;
constexpr QColor kCheckBoxColor(92, 100, 108);

void setUpButton(MyCustomButton* button, const char* imageName) {
  const QPixmap image = kit::image(imageName);
  button->setNormalImage(image);
  button->setHighLightedImage(image);
  button->setCoverImage(image);
  button->setCursor(Qt::PointingHandCursor);
  button->titleText->setTextColor(Qt::white);
  button->titleText->setFont(mv_systemFontOfSize(kButtonTextSize));
  button->titleText->move(-5, 0);  // The label is made wider than its button.
}

}  // namespace

DownloadWnd::DownloadWnd()
    : WindowController("下载", kWindowSize),
      TitleTextField(new MVTextField(window())),
      navView(new DownloadNavView(window())),
      backgroundView(new MVScrollView(window())),
      tableView(new NUVSubClickableTableView(tableSource())),
      bottomView(new MVView(window())),
      selectedPageCheckBoxBtn(new QCheckBox(bottomView)),
      downloadResolutionBtn(new MyCustomButton(bottomView)),
      downloadBtn(new MyCustomButton(bottomView)),
      resolutionListView(new CustomComboBoxView(window())),
      mChevron(new QLabel(downloadResolutionBtn)) {
  videoInfo.cardList.emplace();
  placeViews();
  windowDidLoad();
}

kit::RowsSource DownloadWnd::tableSource() {
  return {.numberOfRows = [this] { return numberOfRowsInTableView(); },
          .heightOfRow = [this](int) { return rowLayout().button.height(); },
          .viewForRow = [this](int row) { return viewForRow(row); }};
}

void DownloadWnd::placeViews() {
  window()->setObjectName(windowNibName());
  TitleTextField->setGeometry(kTitle);
  TitleTextField->setFont(mv_pingfangMediumFontWithSize(kTitleSize));
  navView->setGeometry(kPageBar);
  backgroundView->setGeometry(kTable);
  backgroundView->setDocumentView(tableView);
  bottomView->setGeometry(kBottom);
  selectedPageCheckBoxBtn->setGeometry(kCheckBox);
  for (QWidget* control :
       std::initializer_list<QWidget*>{selectedPageCheckBoxBtn, downloadResolutionBtn, downloadBtn})
    control->setFocusPolicy(Qt::TabFocus);
  QPalette boxColors = selectedPageCheckBoxBtn->palette();
  boxColors.setColor(QPalette::Base, kCheckBoxColor);  // Its usual one is that of the bottom view.
  selectedPageCheckBoxBtn->setPalette(boxColors);
  downloadResolutionBtn->setGeometry(kQualityButton);
  downloadBtn->setGeometry(kDownloadButton);
}

void DownloadWnd::windowDidLoad() {
  THDataManager* settings = THDataManager::sharedManager();
  if (textOf(settings->exportWithObjectForKey(settings_keys::kDownloadQuality)).isEmpty()) {
    settings->importWithObject("hd2", settings_keys::kDownloadQuality);
  }
  resolutionListView->selectedItemTextColor = colorWithString(u"2fb3ff");
  resolutionListView->selectedItembackColor = colorWithString(u"2fb3ff");
  resolutionListView->normalItemColor = MVColorManager::sharedManager()->moduleTitleColor();
  resolutionListView->dataSource = this;
  resolutionListView->delegate = this;
  resolutionListView->initTableView();
  resolutionListView->hide();
  // Only while it is shown; else the key closes the window.
  new QShortcut(Qt::Key_Escape, resolutionListView, resolutionListView, &QWidget::hide);

  setUpButton(downloadResolutionBtn, "downloadQuality");
  downloadResolutionBtn->titleText->move(downloadResolutionBtn->titleText->x() - kChevronRoom / 2,
                                         0);
  mChevron->setPixmap(kit::image("chevronDown"));
  mChevron->setAttribute(Qt::WA_TransparentForMouseEvents);
  downloadResolutionBtn->addTaget(this, [this](auto*) { clickQualityBtn(); });
  connect(selectedPageCheckBoxBtn, &QCheckBox::clicked, this, &DownloadWnd::selectedAll);
  kit::Notifications::observe(commands::kLogout, this, [this](auto&) { loginOut(); });
}

void DownloadWnd::initData(const VideoPlayInfo& info, const QStringList& qualityArray,
                           const QString& requestType) {
  videoInfo = info;
  if (!videoInfo.cardList) videoInfo.cardList.emplace();
  type = requestType;
  cellType = info.category == "电视剧" ? DownloadCellView::kGrid : DownloadCellView::kTitles;
  currentEpisode = beginEpisode = currentTab = 1;

  resolutionListView->qualityArr = VideoQualityTool::sortDownloadQuality(qualityArray, true);
  QRect list(0, 0, kListWidth, kListHeightPerLabel * static_cast<int>(qualityArray.size()));
  list.moveBottomLeft(kBottom.topLeft() + kQualityButton.bottomLeft() + kListFromButton);
  resolutionListView->setGeometry(list);

  initControl();
  updateQualityControl();
  updateStartDownloadBtnValidate();
}

void DownloadWnd::initControl() {
  setUpButton(downloadBtn, "download_btn");
  downloadBtn->setDisableImage(kit::image("download_btn_diable"));
  downloadBtn->setTextTitle("下载");
  downloadBtn->addTaget(this, [this](auto*) { startDownload(); });

  categoryTitle = '[' + videoInfo.category + ']';
  const QString title = videoInfo.showTitle.isEmpty() ? "..." : categoryTitle + videoInfo.showTitle;
  TitleTextField->setText(title);
  setPlainToolTip(TitleTextField, title);
  bottomView->setBackgroundColor(MVColorManager::sharedManager()->searchBackgroundColor());
  initBar();
  initTable();
}

void DownloadWnd::placeChevron() {
  const QLabel* title = downloadResolutionBtn->titleText;
  const int textWidth = title->fontMetrics().horizontalAdvance(title->text());
  mChevron->adjustSize();
  mChevron->move((downloadResolutionBtn->width() + textWidth - kChevronRoom) / 2 + kChevronGap,
                 (downloadResolutionBtn->height() - mChevron->height()) / 2 + 1);
}

void DownloadWnd::initBar() {
  if (cards().total <= kPageSize) {
    navView->hide();
    backgroundView->setGeometry(QRect({kTable.left(), kPageBar.top()}, kTable.bottomRight()));
    return;
  }
  navView->delegate = this;
  navView->countTabs = (cards().total + kPageSize - 1) / kPageSize;
  navView->selectedTabNumber = currentTab;
  navView->beginEpisode = beginEpisode;
  navView->totalEpisode = cards().total;
  navView->initBar();
}

void DownloadWnd::initTable() {
  tableView->setFixedWidth(rowLayout().columnWidth);
  tableView->setRowSpacing(rowLayout().rowSpacing);
  reloadTable();
}

int DownloadWnd::firstEpisodeOfPage() const { return beginEpisode + (currentTab - 1) * kPageSize; }

int DownloadWnd::numberOfRowsInTableView() const {
  const int expected = qMin(kPageSize, cards().total - (currentTab - 1) * kPageSize);
  int count = 0;
  for (int i = 0; i < expected; ++i)
    count += cards().cardOfEpisode(firstEpisodeOfPage() + i) != nullptr;
  return qMax(0, count - 1) / rowLayout().perRow + 1;
}

QWidget* DownloadWnd::viewForRow(int row) {
  auto* view = downloadCellViewDic[row] = new DownloadCellView(cellType);
  view->delegate = this;
  const int first = firstEpisodeOfPage() + row * rowLayout().perRow;
  const int last = qMin(first + rowLayout().perRow, beginEpisode + cards().total) - 1;
  view->setShowView(first, last, cards().showTitles(), cards().showOperationLimits());
  return view;
}

// The new rows have nothing selected.
void DownloadWnd::reloadTable() {
  downloadCellViewDic.clear();
  tableView->reloadData();
  selectedPageCheckBoxBtn->setChecked(false);
  updateStartDownloadBtnValidate();
}

void DownloadWnd::DownloadNavSelected(int page) {
  videoInfo.fid.isEmpty() ? mediaListNavSelected(page) : playListNavSelected(page);
}

bool DownloadWnd::turnToPage(int page) {
  currentTab = page;
  reloadTable();
  backgroundView->verticalScrollBar()->setValue(0);
  return cards().cardOfEpisode(firstEpisodeOfPage()) != nullptr;
}

void DownloadWnd::mediaListNavSelected(int page) {
  resolutionListView->hide();
  if (turnToPage(page)) return;
  MirvoOpenApi_V3::sharedClient()->openapiShowsVideos(
      videoInfo.oldShowEncodeid, "", MirvoOpenApi_V3::kFeatureVideoType, QString::number(page),
      QString::number(kPageSize),
      [self = QPointer(this), page](const QVariantMap& answer) {
        if (!self) return;
        self->videoInfo.cardList->parseShowsVideos(answer, page, kPageSize);
        if (page == self->currentTab) self->reloadTable();
      },
      nullptr);
}

void DownloadWnd::playListNavSelected(int page) {
  if (turnToPage(page)) return;
  MirvoOpenApi_V3::sharedClient()->openapiPlaylistsVidos(
      videoInfo.fid, QString::number(page), QString::number(kPageSize),
      [self = QPointer(this), page](const QVariantMap& answer) {
        if (!self) return;
        self->videoInfo.cardList->parseFidVideos(answer, page, kPageSize);
        if (page == self->currentTab) self->reloadTable();
      },
      nullptr);
}
