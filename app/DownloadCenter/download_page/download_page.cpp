/*
 * Builds the download page and takes it down again. The constructor wires the timers, subscribes
 * to the app's commands and lays out the controls, then starts the work in two steps of a second:
 * first the daemon's interface, then the history and what depends on it. Commands and buttons lead
 * to handlers that work on the task list, whose signals in turn dim the buttons. The flag
 * isDestructoring ends it: once destructor() has set it, commands and start steps that still
 * arrive are dropped.
 */
#include "app/DownloadCenter/download_page/download_page.h"

#include <QDir>
#include <QGraphicsOpacityEffect>

#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/page_title_bar.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/DownloadCenter/download_page/download_folders.h"
#include "app/DownloadCenter/facade/download_wrap_interface.h"
#include "app/DownloadCenter/task_cells/disk_space_view.h"
#include "app/DownloadCenter/task_cells/episode_window.h"
#include "app/DownloadCenter/task_cells/task_collection.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/images.h"
#include "app/kit/pin_layout.h"

using namespace std::chrono_literals;
using Page = MediaDownloadViewController;

namespace {

// Used twice in a row: the daemon's interface comes after 1 s, the history after 2 s.
constexpr auto kStartStep = 1s;
constexpr auto kWatchInterval = 3s;

constexpr int kMargin = TaskCollectionView::kMargin;
constexpr int kToolbarTop = 18;
constexpr int kButtonGap = 11;
constexpr int kButtonTitleX = 35;
constexpr qreal kIdleOpacity = 0.4;
constexpr int kTextSize = 13;
constexpr int kFooterHeight = 40;
constexpr QSize kSpaceBarSize(200, 10);
constexpr int kSpaceLabelWidth = 320;
constexpr int kWidthForDeleteAll = 840;
constexpr int kWidthForPauseAll = 725;

// The button's own title turns black after a press.
void addTitle(MyCustomButton* button, const QString& title) {
  // The label is a child of the button and lets the mouse through, so a press on the title still
  // reaches the button. It is placed by button->rect(), so the button must have its size before.
  auto* label = new MVTextField(title, button);
  label->setFont(mv_pingfangRegularFontWithSize(kTextSize));
  label->setAttribute(Qt::WA_TransparentForMouseEvents);
  label->setGeometry(button->rect().adjusted(kButtonTitleX, -1, 0, -1));
}

}  // namespace

// The collections take the controllers in their initializers, so the controllers must stay
// declared before them in the class.
Page::MediaDownloadViewController(QWidget* parent)
    : QWidget(parent),
      taskArrayController(new TaskArrayController(this)),
      showArrayController(new TaskArrayController(this)),
      downloadTaskCollection(new TaskCollectionView(taskArrayController, this, this)),
      showTaskCollection(new TaskCollectionView(showArrayController, this, this)),
      startBtn(new MyCustomButton(this)),
      pauseBtn(new MyCustomButton(this)),
      deleteBtn(new MyCustomButton(this)),
      openFolderBtn(new MyCustomButton(this)),
      spaceLabel(new MVTextField(this)),
      hardDiskSpaceView(new HardDiskSpaceView(this)) {
  setObjectName(nibName());
  mxegetTimer.setSingleShot(true);
  mxegetTimer.setInterval(kWatchInterval);
  connect(&mxegetTimer, &QTimer::timeout, this, &Page::mxgetIsExist);
  mNextSave.setSingleShot(true);
  connect(&mNextSave, &QTimer::timeout, this, &Page::writeTasks);
  setupNotification();
  awakeFromNib();
}

Page::~MediaDownloadViewController() { destructor(); }

const TaskList& Page::taskArray() const { return taskArrayController->content(); }

const TaskList& Page::showItems() const { return showArrayController->content(); }

void Page::setupNotification() {
  // The inner lambda keeps its own copy of the handler, as the argument is gone by the time a
  // command comes.
  const auto observe = [this](const char* name, kit::Notifications::Handler handler) {
    kit::Notifications::observe(name, this, [this, handler](const QVariant& object) {
      if (!isDestructoring) handler(object);
    });
  };
  observe(commands::kDownloadVideosArray, [this](auto& request) { downloadVideosArray(request); });
  observe(commands::kDownloadExcute, [this](auto& request) { downloadExcute(request); });
  observe(commands::kRefreshUserMvtk, [this](auto&) { refreshMxgetMvtk(); });
  observe(commands::kUserStatusRefresh, [this](auto&) { refreshTaskStatus(); });
  observe(commands::kLogout, [this](auto&) { refreshTaskStatus(); });
}

void Page::awakeFromNib() {
  loadUI();
  setDownloadNum(0);
  updateSysSpace();
  // The page is the context of both timers, so neither fires once it is deleted. The flag covers
  // the other case, a page that was ended by destructor() but still exists.
  QTimer::singleShot(kStartStep, this, [this] {
    if (isDestructoring) return;
    downloadWrapInterface = std::make_unique<DownloadWrapInterface>(*this);
    QTimer::singleShot(kStartStep, this, [this] {
      if (isDestructoring) return;
      // The history goes first, since it fills the lists that the next calls work on. The
      // placeholder waits for it too, so a page with tasks does not claim to have none while it
      // starts.
      loadHistory();
      fetchMissingPictures();
      fetchMissingSubtitles();
      downloadTaskCollection->setPlaceholder("暂无下载任务", "将鼠标移到海报上，点“下载”");
      loadDaemonTasks();
      refreshMxgetMvtk();
    });
  });
}

void Page::loadUI() {
  QPalette colors = palette();
  colors.setColor(QPalette::Window, MVColorManager::sharedManager()->cmsBackgroundColor());
  setPalette(colors);
  setAutoFillBackground(true);
  showTaskCollection->hide();

  const struct {
    MyCustomButton* button;
    const char* image;
    const char* title;
    void (Page::*action)();
  } tools[] = {
      {startBtn, "start_all_button", "全部开始", &Page::clickStartButton},
      {pauseBtn, "pasue_all_button", "全部暂停", &Page::clickPauseButton},
      {deleteBtn, "delete_all_button", "全部清空", &Page::clickDelButton},
      {openFolderBtn, "oepnFolder", "打开文件夹", &Page::clickOpenFolderButton},
  };
  auto* titleBar = new PageTitleBar([this] { closeBtnClick(); }, this);
  titleBar->setTitle("下载");
  auto* pins = new kit::PinLayout(this);
  pins->pin(titleBar).left().top().right().height(PageTitleBar::kHeight);
  for (const auto& tool : tools) {
    const QPixmap image = kit::image(tool.image);
    tool.button->setNormalImage(image);
    tool.button->setCoverImage(image);
    tool.button->setHighLightedImage(image);
    tool.button->setToolTip(tool.title);
    tool.button->setAccessibleName(tool.title);
    tool.button->setCursor(Qt::PointingHandCursor);
    tool.button->setFocusPolicy(Qt::TabFocus);
    // The lambda outlives the local table, so it holds a copy of the member pointer instead of a
    // reference to the row.
    tool.button->addTaget(this, [this, action = tool.action](auto*) { (this->*action)(); });
    // The size is set here because addTitle and the pins below read it.
    tool.button->resize(image.deviceIndependentSize().toSize());
    addTitle(tool.button, tool.title);
    pins->pin(tool.button)
        .below(titleBar, kToolbarTop)
        .width(tool.button->width())
        .height(tool.button->height());
  }
  for (MyCustomButton* button : {startBtn, pauseBtn, deleteBtn}) {
    // The effect belongs to its button and stays; dimIdleButtons just switches it on and off.
    auto* dimming = new QGraphicsOpacityEffect(button);
    dimming->setOpacity(kIdleOpacity);
    button->setGraphicsEffect(dimming);
  }
  connect(taskArrayController, &TaskArrayController::objectAdded, this, &Page::dimIdleButtons);
  connect(taskArrayController, &TaskArrayController::objectRemoved, this, &Page::dimIdleButtons);
  // The list is still empty and no signal has told so, hence the first call by hand.
  dimIdleButtons();
  pins->pin(startBtn).left(kMargin);
  pins->pin(pauseBtn).rightOf(startBtn, kButtonGap);
  pins->pin(deleteBtn).rightOf(pauseBtn, kButtonGap);
  pins->pin(openFolderBtn).right(kMargin);
  pins->pin(downloadTaskCollection).below(startBtn).left().right().bottom(kFooterHeight);

  spaceLabel->setTextColor(MVColorManager::sharedManager()->searchTextColor());
  // (40 - 10) / 2 leaves 15 below the bar, which centers it in the footer.
  pins->pin(hardDiskSpaceView)
      .left(kMargin)
      .bottom((kFooterHeight - kSpaceBarSize.height()) / 2)
      .width(kSpaceBarSize.width())
      .height(kSpaceBarSize.height());
  pins->pin(spaceLabel)
      .rightOf(hardDiskSpaceView, kButtonGap)
      .bottom()
      .width(kSpaceLabelWidth)
      .height(kFooterHeight);
}

// Without tasks these have nothing to do.
void Page::dimIdleButtons() {
  const bool isIdle = taskArray().isEmpty();
  // The folder button is not among them and keeps its hand cursor and tab focus.
  for (MyCustomButton* button : {startBtn, pauseBtn, deleteBtn}) {
    button->disable = isIdle;
    button->setCursor(isIdle ? Qt::ArrowCursor : Qt::PointingHandCursor);
    button->setFocusPolicy(isIdle ? Qt::NoFocus : Qt::TabFocus);
    button->graphicsEffect()->setEnabled(isIdle);
  }
}

void Page::windowChange() {
  // The narrower the page, the fewer buttons: at 800 wide the delete button is gone and the pause
  // button stays, at 700 both are gone.
  deleteBtn->setVisible(width() >= kWidthForDeleteAll);
  pauseBtn->setVisible(width() >= kWidthForPauseAll);
}

void Page::updateSysSpace() { spaceLabel->setText(hardDiskSpaceView->updateSysSpace()); }

void Page::destructor() {
  // The flag is set and tested in one go: a second call, such as the one from the C++ destructor
  // after an explicit call, returns here.
  if (std::exchange(isDestructoring, true)) return;
  // The save comes first, while the tasks are still as the last event left them.
  writeTasks();
  stopMxgetTimer();
  // Actions held back for a daemon that is not ready are thrown away, so they cannot run during
  // the shutdown.
  mHeldActions.clear();
  mDaemonIsReady = false;
  // A QPointer turns null when its window is deleted elsewhere, and deleting null does nothing, so
  // no check is needed.
  delete showWndControl;
  // Null if the page ends within its first second, before the start step has made it.
  if (downloadWrapInterface) downloadWrapInterface->destructor();
  QDir(download_folders::scratch()).removeRecursively();
  qInfo("%s：%s", "MediaDownloadViewController", "destructor");
}
