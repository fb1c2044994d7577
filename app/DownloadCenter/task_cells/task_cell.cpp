/*
 * Draws one download task as a cell with its picture, state, progress, title and errors, and
 * passes clicks on to the delegate. setRepresentedObject() ties the task's signals to the show
 * methods and runs each of them once, so a cell can be given another task at any time. showState()
 * sets mShownState, which showProgress() and showError() read, so it has to run before them. The
 * picture is scaled on the first paint after a change and then kept.
 */
#include "app/DownloadCenter/task_cells/task_cell.h"

#include <QEvent>
#include <QPainter>

#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/DownloadCenter/records/video_play_info.h"
#include "app/DownloadCenter/task_cells/error_notes.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"

using namespace task_states;

namespace {

constexpr QRect kPicture(0, 0, 224, 126);
constexpr int kPictureRadius = 4;
constexpr QRect kControl(90, 34, 44, 44);
constexpr QRect kState(0, 100, 224, 18);  // below the lettering of a poster
constexpr QRect kDelete(196, 4, 24, 24);
constexpr QRect kEpisodes(156, 100, 62, 18);
constexpr QRect kDuration(168, 155, 56, 18);
// The three pixels end at 126, on the lower edge of the picture.
constexpr QRect kProgress(0, 123, 224, 3);
constexpr QRect kErrorCode(8, 6, 100, 18);
constexpr QRect kTitle(0, 132, 224, 22);
constexpr QRect kQuality(0, 155, 160, 18);
// Shares its row with the quality and the duration, so showError() shows either this or those two.
constexpr QRect kErrorNote(0, 155, 224, 18);
constexpr int kTitleSize = 14;
constexpr int kDetailSize = 12;
constexpr QColor kErrorColor(255, 112, 102);

// A null control means that the state has no button in the middle of the picture.
struct Look {
  const char* control;
  const char* controlUnderPointer;
};

// The keys are also the texts that the cell displays. A state without an entry here doesn't change
// the cell's look.
const QHash<QString, Look>& looks() {
  static const QHash<QString, Look> kLooks{
      {kWaiting, {"state_waiting", "state_waiting"}},
      {kDownloading, {"state_downloading", "state_downloading_hover"}},
      {kMerging, {"state_downloading", "state_downloading_hover"}},
      {kPaused, {"state_pause", "state_pause_hover"}},
      {kFailed, {"state_error", "state_error_hover"}},
      {kFinished, {nullptr, nullptr}},
  };
  return kLooks;
}

// While a download is held up, tells what it waits for instead of the plain downloading text.
QString runningText(Awaited what) {
  switch (what) {
    case Awaited::kBusyServer:
      return "服务器繁忙";
    case Awaited::kRefusingServer:
      return "服务器拒绝";
    case Awaited::kNetwork:
      return "等待网络";
    case Awaited::kNothing:
      break;
  }
  return kDownloading;
}

void setImages(MyCustomButton* button, const char* atRest, const char* underPointer) {
  button->setNormalImage(kit::image(atRest));
  button->setCoverImage(kit::image(underPointer));
}

void setUp(MVTextField* label, const QRect& frame, int size, const QColor& color) {
  label->setGeometry(frame);
  label->setFont(mv_pingfangRegularFontWithSize(size));
  label->setTextColor(color);
}

}  // namespace

// Qt stacks a new child above its earlier siblings. The children are made in the order in which
// the class declares the members, whatever the order of this list, so moving a declaration can
// change what covers what.
TaskCollectionViewItem::TaskCollectionViewItem(QWidget* parent)
    : QWidget(parent),
      shadowView(new MyCustomButton(this)),
      stateLabel(new MVTextField(this)),
      episodesView(new QLabel(this)),
      errorView(new QLabel(this)),
      progressView(new CustomProgressView(this)),
      titleLabel(new customTextField(this)),
      currentDownloadedEpisodeLabel(new customTextField(this)),
      durationLabel(new customTextField(this)),
      QualityLabel(new customTextField(this)),
      errorCodeField(new MVTextField(this)),
      errorNoteField(new MVTextField(this)),
      controlBtn(new MyCustomButton(this)),
      delBtn(new MyCustomButton(this)) {
  loadView();
}

void TaskCollectionViewItem::loadView() {
  setFixedSize(kSize);
  setCursor(Qt::PointingHandCursor);
  loadButtons();
  loadLabels();
  progressView->setGeometry(kProgress);
  episodesView->setGeometry(kEpisodes);
  episodesView->setPixmap(kit::image("episodes_badge"));
  errorView->setGeometry(kControl);
  errorView->setPixmap(kit::image("state_error_mark"));

  using Views = std::initializer_list<QWidget*>;
  // These views only display something. Letting the mouse through them keeps the buttons that they
  // overlap clickable; errorView, for one, has the same frame as controlBtn.
  for (QWidget* view :
       Views{stateLabel, episodesView, errorView, progressView, errorCodeField, errorNoteField}) {
    view->setAttribute(Qt::WA_TransparentForMouseEvents);
  }
  // Hidden until there is a reason to show them: showEpisodes() brings up the badge and its count,
  // showState() the error mark, and the pointer the delete button.
  for (QWidget* view : Views{episodesView, currentDownloadedEpisodeLabel, errorView, delBtn}) {
    view->hide();
  }
  // Has to come after the children are made, as only those that exist by now get the filter.
  for (QObject* view : children()) view->installEventFilter(this);
}

// A double click counts once. After a delete, its second half would hit the cell that moved up.
bool TaskCollectionViewItem::eventFilter(QObject*, QEvent* event) {
  return event->type() == QEvent::MouseButtonDblClick;
}

void TaskCollectionViewItem::loadButtons() {
  shadowView->setGeometry(rect());
  shadowView->disableAndCanClick = true;
  setImages(shadowView, "shadowbk", "shadowbk");
  shadowView->addTaget(this, [this](auto*) { clickTaskButton(); });

  // Both can be reached with the Tab key, but a click doesn't move the focus to them.
  for (QWidget* button : {shadowView, controlBtn}) button->setFocusPolicy(Qt::TabFocus);
  controlBtn->setGeometry(kControl);
  setImages(controlBtn, "state_waiting", "state_waiting");
  controlBtn->addTaget(this, [this](auto*) { clickControlButton(); });

  delBtn->setGeometry(kDelete);
  setImages(delBtn, "view_item_del_btn", "view_item_del_btn_high");
  delBtn->addTaget(this, [this](auto*) { clickDelButton(); });
}

void TaskCollectionViewItem::loadLabels() {
  const MVColorManager* colors = MVColorManager::sharedManager();
  setUp(stateLabel, kState, kDetailSize, Qt::white);
  setUp(currentDownloadedEpisodeLabel, kEpisodes, kDetailSize, Qt::white);
  setUp(durationLabel, kDuration, kDetailSize, colors->searchTextColor());
  setUp(errorCodeField, kErrorCode, kDetailSize, Qt::white);
  setUp(titleLabel, kTitle, kTitleSize, colors->moduleTitleColor());
  setUp(QualityLabel, kQuality, kDetailSize, colors->searchTextColor());
  setUp(errorNoteField, kErrorNote, kDetailSize, kErrorColor);
  stateLabel->setAlignment(Qt::AlignCenter);
  durationLabel->setAlignment(Qt::AlignCenter);
  currentDownloadedEpisodeLabel->setAlignment(Qt::AlignCenter);
  // These labels aren't transparent to the mouse, so they pass their clicks on to the same action
  // as the button behind them.
  for (customTextField* label :
       {titleLabel, currentDownloadedEpisodeLabel, durationLabel, QualityLabel}) {
    label->clickCustomTextField = [this](auto*) { clickTaskButton(); };
  }
}

void TaskCollectionViewItem::setRepresentedObject(const TaskPtr& task) {
  using Cell = TaskCollectionViewItem;
  using Task = DownloadTaskItem;
  // Each pair is connected and also called once, which fills the cell at once instead of at the
  // next change. showState() stays first, because the methods after it rely on mShownState.
  static constexpr std::pair<void (Task::*)(), void (Cell::*)()> kBindings[] = {
      {&Task::taskStateChanged, &Cell::showState},
      {&Task::progressChanged, &Cell::showProgress},
      {&Task::titleChanged, &Cell::showTitle},
      {&Task::episodeChanged, &Cell::showEpisodes},
      {&Task::currentDownloadedEpisodeChanged, &Cell::showEpisodes},
      {&Task::cardImageChanged, &Cell::showPicture},
      {&Task::errorCodeChanged, &Cell::showError},
  };
  // Without this, the previous task's signals would go on refreshing a cell that shows another
  // one.
  if (mTask) mTask->disconnect(this);
  mTask = task;
  // With no task nothing is connected, so none of the show methods, which use mTask unchecked,
  // gets called by a signal.
  if (!task) return;
  // The quality and the duration aren't in the table above, so they are read just once per task.
  QualityLabel->setText(task->quality);
  durationLabel->setText(task->duration);
  for (const auto& [signal, show] : kBindings) {
    connect(task.get(), signal, this, show);
    (this->*show)();
  }
}

void TaskCollectionViewItem::showState() {
  const auto look = looks().constFind(mTask->taskState());
  // A step that doesn't show has the empty text as its state. The cell then keeps its last look,
  // and mShownState the state that belongs to it.
  if (look == looks().cend()) return;
  mShownState = look.key();

  // A show has no retry of its own: its episodes do.
  const bool marksError = mShownState == kFailed && mTask->hasEpisodes();
  errorView->setVisible(marksError);
  // errorView takes the button's place on a failed show, so the two are never visible together.
  controlBtn->setVisible(look->control && !marksError);
  controlBtn->setAccessibleName(mShownState);
  if (look->control) setImages(controlBtn, look->control, look->controlUnderPointer);
  const char* const shadow = mShownState == kFinished ? "shadow_finish_bk" : "shadowbk";
  setImages(shadowView, shadow, shadow);
  // Both depend on mShownState, so a new state has to refresh them even if the progress and the
  // error code stay the same.
  showProgress();
  showError();
}

void TaskCollectionViewItem::showProgress() {
  const bool isFinished = mShownState == kFinished;
  // An empty text hides the bar, which is how a finished task loses it whatever its last progress
  // was.
  const QString percent = isFinished ? QString() : mTask->progress();
  progressView->setFloatValue(MVHD_asFloat(percent));
  progressView->setVisible(!percent.isEmpty());

  // At "42", a running or paused task reads as its state followed by "42%". A waiting one shows
  // the state alone, though its bar still stands at 42.
  const bool tellsPercent =
      !percent.isEmpty() && (mShownState == kDownloading || mShownState == kPaused);
  const QString state = mShownState == kDownloading ? runningText(mTask->awaited()) : mShownState;
  stateLabel->setText(tellsPercent ? QString("%1 %2%").arg(state, percent) : state);
  stateLabel->setVisible(!isFinished);
}

void TaskCollectionViewItem::showTitle() {
  titleLabel->setText(mTask->title().simplified());  // there is room for one line
  // The tip keeps the title as it came, with the line breaks that the label loses.
  setPlainToolTip(titleLabel, mTask->title());
  shadowView->setAccessibleName(titleLabel->text());
}

void TaskCollectionViewItem::showEpisodes() {
  const QString all = mTask->episode();
  if (all.isEmpty() || all == "0") return;
  const QString held = mTask->currentDownloadedEpisode();
  // Compared as numbers, since as text "9" would come after "10". The count is capped at the
  // total: 3 of 10 gives "3/10", and 12 of 10 gives "10/10".
  currentDownloadedEpisodeLabel->setText((MVHD_asInt(held) > MVHD_asInt(all) ? all : held) + '/' +
                                         all);
  currentDownloadedEpisodeLabel->show();
  episodesView->show();
}

void TaskCollectionViewItem::showError() {
  const QString code = mTask->errorCode();
  // Some failures, such as that of a merge, bring no code: they get the general message.
  const bool hasError = !code.isEmpty() || mShownState == kFailed;
  errorCodeField->setVisible(hasError);
  errorNoteField->setVisible(hasError);
  QualityLabel->setVisible(!hasError);
  durationLabel->setVisible(!hasError);
  if (!hasError) return;
  // For a failure without a code this label is visible but empty, and the note beside the
  // picture's lower edge carries the message.
  errorCodeField->setText(shownErrorCode(code));
  errorNoteField->setText(errorMessageFor(code));
}

void TaskCollectionViewItem::showPicture() {
  // Only drops the scaled copy; paintEvent() makes a new one from the task's current image.
  mPicture = {};
  update();
}

void TaskCollectionViewItem::paintEvent(QPaintEvent*) {
  if (!mTask) return;
  if (mPicture.isNull()) {
    const QPixmap image =
        mTask->cardImage().isNull() ? kit::image("defaultbk") : mTask->cardImage();
    // Scaled to cover the frame, in device pixels so that it stays sharp: at a ratio of 2 the
    // target is 448 by 252. The copy is kept, so later paints skip this step.
    mPicture = image.scaled(kPicture.size() * devicePixelRatio(), Qt::KeepAspectRatioByExpanding,
                            Qt::SmoothTransformation);
    mPicture.setDevicePixelRatio(devicePixelRatio());
  }
  QRectF frame({}, mPicture.deviceIndependentSize());
  // Centres the picture, and the clip below cuts off what sticks out. A square one becomes 224 by
  // 224 and starts at 63 - 112 = -49, so it loses 49 at the top and 49 at the bottom.
  frame.moveCenter(QRectF(kPicture).center());
  QPainter painter(this);
  painter.setClipPath(kit::Layer{.cornerRadius = kPictureRadius}.outline(kPicture));
  painter.drawPixmap(frame.topLeft(), mPicture);
}

// Moving onto a child doesn't count as leaving the cell, so the button stays while the pointer is
// on it.
void TaskCollectionViewItem::enterEvent(QEnterEvent*) { delBtn->show(); }

void TaskCollectionViewItem::leaveEvent(QEvent*) { delBtn->hide(); }

void TaskCollectionViewItem::clickTaskButton() {
  if (mTask && mTask->hasEpisodes()) {
    // Set before the report, so that the title is already in the shared record when the delegate
    // handles the click.
    VideoPlayInfo::sharedInstance()->videoPlayInfoTitle = mTask->title();
  }
  report(&TaskActions::clickTaskButton);
}

// Calling through the member pointer still dispatches virtually, so one method serves the
// different actions. Without a task or a delegate the click has no effect.
void TaskCollectionViewItem::report(void (TaskActions::*action)(const TaskPtr&)) {
  const TaskPtr task = mTask;  // The action may take it from this cell.
  if (task && delegate) (delegate.get()->*action)(task);
}
