/*
 * Lays out three rows, for the file, the switch and the delay, over public state that showEvent
 * copies into the labels. Clicks change that state and report through the closures, which may be
 * unset. A choice from the menu only reports its address and leaves subtitleName to the owner,
 * whereas a file from the dialog also renames the panel's subtitles. Delay clicks share one timer,
 * so a report follows the run and not the single click.
 */
#include "app/PlayCenter/popovers/subtitles_view.h"

#include <QFileDialog>
#include <QGridLayout>
#include <QMenu>

#include <cmath>

#include "app/ComponentCenter/containers/popover.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/popup_shadow.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/PlayCenter/video_tools/video_files.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/desktop.h"
#include "app/kit/images.h"

using namespace play_look;

namespace {

constexpr QSize kSize(272, 132);
constexpr int kPadding = 16;
constexpr QSize kAddSize(52, 22);
constexpr QSize kStepSize(26, 22);
constexpr int kDelayWidth = 64;

// One step is a tenth of a second, which is also the one decimal that updateDelayTimeUI prints.
constexpr double kStepsPerSecond = 10;
constexpr double kLongestDelay = 99999;
constexpr int kReportPauseMs = 500;

}  // namespace

// makeDelayButton runs from the initialiser list, when the base is built but later members are
// not, so it may use this only as a widget and connection target. The add button looks at offered
// when it is clicked, so the list can be filled after construction.
NUVSubtitlesViewController::NUVSubtitlesViewController(QWidget* parent)
    : MVView(parent),
      mSubtitlesIndicateLabel(makeLabel(this, "", 13)),
      mAddSubtitlesButton(makeOutlinedButton(
          this, "添加", [this] { offered.isEmpty() ? addSubtitles() : chooseOffered(); })),
      mSubtitleTextLabel(makeLabel(this, "字幕", 13)),
      mSubtitleStatusLabel(makeLabel(this, "", 12, white(0.5))),
      mSubtitlesSwitch(makeImageButton(this, "subtitles_off", {}, [this] { switchDidClick(); })),
      mDelayTimeLabel(makeLabel(this, "字幕延迟", 13)),
      mDelayMinorsButton(makeDelayButton("−", &NUVSubtitlesViewController::minorDelayTime)),
      mDelayTextField(makeLabel(this, "", 12)),
      mDelayPlusButton(makeDelayButton("+", &NUVSubtitlesViewController::plusDelayTime)) {
  setBackgroundColor(kPanelGrey);
  setCornerRadius(kPopUpRadius);
  setFixedSize(kSize);
  mSubtitlesSwitch->setAccessibleName("字幕");
  mDelayMinorsButton->setAccessibleName("减少字幕延迟");
  mDelayPlusButton->setAccessibleName("增加字幕延迟");
  placeSubviews();
  setUpOneShot(mLongPressTimer, kReportPauseMs, [this] { timerAction(); });
}

NUVButton* NUVSubtitlesViewController::makeDelayButton(
    const QString& title, void (NUVSubtitlesViewController::*action)()) {
  auto* button = new NUVButton(this);
  button->setButtonType(NUVButton::ButtonType::MomentaryChange);
  button->setTitle(title);
  button->setTitleColor(white(0.7), InternalButtonCell::Normal);
  button->setTitleColor(white(0.3), InternalButtonCell::Disabled);
  button->setBackgroundColor(white(0.08));
  button->setCornerRadius(4);
  button->setFixedSize(kStepSize);
  connect(button, &QAbstractButton::clicked, this, action);
  return button;
}

void NUVSubtitlesViewController::placeSubviews() {
  mAddSubtitlesButton->setFixedSize(kAddSize);
  mDelayTextField->setFixedWidth(kDelayWidth);
  mDelayTextField->setAlignment(Qt::AlignCenter);
  const QList<QWidget*> rows[] = {
      {mSubtitlesIndicateLabel, mAddSubtitlesButton},
      {mSubtitleTextLabel, mSubtitleStatusLabel, mSubtitlesSwitch},
      {mDelayTimeLabel, mDelayMinorsButton, mDelayTextField, mDelayPlusButton},
  };
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins(kPadding, kPadding / 2, kPadding, kPadding / 2);
  for (const auto& widgets : rows) {
    auto* row = new QHBoxLayout;
    // The comparison serves as the stretch factor: 1 for the first widget and 0 for the others, so
    // the label takes the spare width and the controls stay at the right edge.
    for (QWidget* widget : widgets)
      row->addWidget(widget, widget == widgets.first(), Qt::AlignVCenter);
    column->addLayout(row, 1);
  }
}

void NUVSubtitlesViewController::showEvent(QShowEvent*) {
  // Drops a report still waiting from an earlier showing. Otherwise the timer would send the delay
  // that the owner has just set, as if the viewer had clicked for it.
  mLongPressTimer.stop();
  updateDelayTimeUI();
  updateUI();
}

void NUVSubtitlesViewController::updateUI() {
  mSubtitlesSwitch->setNormalImage(kit::image(subtitleOn ? "subtitles_on" : "subtitles_off"));
  mSubtitleStatusLabel->setText(subtitleOn ? "字幕已开启" : "字幕已关闭");

  if (!offered.isEmpty()) mAddSubtitlesButton->setTitle("选择");
  const bool hasFile = !subtitleName.isEmpty();
  // Hidden only when there is nothing else to pick: one offer, a name already set and no files
  // taken. With an empty list it stays, since a click then opens the file dialog.
  mAddSubtitlesButton->setVisible(takesFiles || offered.size() != 1 || !hasFile);
  mSubtitlesIndicateLabel->setText(hasFile ? subtitleName : "点击添加选择字幕");
  mSubtitlesIndicateLabel->setTextColor(white(hasFile ? 1 : 0.5));
  // Without a name there is nothing to switch or move in time, so the controls below are disabled
  // and their labels dimmed.
  mSubtitlesSwitch->setEnabled(hasFile);
  mDelayMinorsButton->setEnabled(hasFile);
  mDelayPlusButton->setEnabled(hasFile);
  mDelayTextField->setTextColor(white(hasFile ? 0.5 : 0.3));
  mSubtitleTextLabel->setTextColor(white(hasFile ? 1 : 0.3));
  mDelayTimeLabel->setTextColor(white(hasFile ? 1 : 0.3));
}

void NUVSubtitlesViewController::updateDelayTimeUI() {
  mDelayTextField->setText(QString::number(delayTime, 'f', 1) + "秒");
}

void NUVSubtitlesViewController::chooseOffered() {
  auto* menu = new QMenu(this);
  // popup returns at once, so the menu has to delete itself when it closes.
  menu->setAttribute(Qt::WA_DeleteOnClose);
  popup_look::dress(menu);
  new PopupShadow(menu, window());
  for (const auto& [name, url] : std::as_const(offered)) {
    // An action's text takes a single ampersand as the mark of a shortcut, so "Q&A.srt" is passed
    // as "Q&&A.srt" to show unchanged.
    QAction* choice = menu->addAction(QString(name).replace('&', "&&"));
    choice->setCheckable(true);
    choice->setChecked(name == subtitleName);
    // The address is copied because the choice comes after this loop has ended, when offered may
    // have changed.
    connect(choice, &QAction::triggered, this, [this, address = url] {
      if (subtitlesChangedClosure) subtitlesChangedClosure(address);
    });
  }
  if (takesFiles) {
    menu->addSeparator();
    connect(menu->addAction("添加字幕文件"), &QAction::triggered, this,
            &NUVSubtitlesViewController::addSubtitles);
  }
  menu->popup(NUVPopover::onScreen(mAddSubtitlesButton, mAddSubtitlesButton->rect().bottomLeft()));
}

void NUVSubtitlesViewController::addSubtitles() {
  // The dialog belongs to sheetWindow and is itself the context of the connection below, so it and
  // its answer survive the panel. The closure is copied at this point: one set later is not used
  // by a dialog that is already open.
  auto* chooser = new QFileDialog(sheetWindow, "选择字幕", filmFolder,
                                  fileFilter("字幕", subtitleExtensions()));
  chooser->setAttribute(Qt::WA_DeleteOnClose);
  chooser->setFileMode(QFileDialog::ExistingFile);
  // fileFilter lists each pattern in both cases, and this keeps that list out of the visible
  // filter name.
  chooser->setOption(QFileDialog::HideNameFilterDetails);
  // The popover closes meanwhile, and this panel may be gone when the choice comes.
  connect(chooser, &QFileDialog::fileSelected, chooser,
          [self = QPointer(this), report = subtitlesChangedClosure](const QString& path) {
            const QUrl url = QUrl::fromLocalFile(path);
            if (self) {
              self->subtitleName = url.fileName();
              self->mSubtitlesIndicateLabel->setText(url.fileName());
            }
            // The label shows the plain name, but the address goes out encoded: "b c.ass" ends in
            // "b%20c.ass".
            if (report) report(url.toString(QUrl::FullyEncoded));
          });
  kit::openOverParent(chooser);
}

void NUVSubtitlesViewController::switchDidClick() {
  // The state and the look change before the closure runs, so the owner already sees the new value
  // in subtitleOn.
  subtitleOn = !subtitleOn;
  updateUI();
  if (subtitlesSwitchChanged) subtitlesSwitchChanged(subtitleOn);
}

// A delay of 0.3 is held as a float slightly above it; times 10 it rounds to 3, and one step up
// gives 4 / 10 = 0.4.
void NUVSubtitlesViewController::moveDelay(int steps) {
  // Counted in whole steps, so that no error of rounding adds up.
  const double delay = (std::round(delayTime * kStepsPerSecond) + steps) / kStepsPerSecond;
  // The test is against 100000, so 99999.9 still stands and the next step gives 99999. copysign
  // does the same below zero, where -100000 becomes -99999.
  delayTime =
      float(std::abs(delay) >= kLongestDelay + 1 ? std::copysign(kLongestDelay, delay) : delay);
  updateDelayTimeUI();
  // Starting a running timer begins its 500 ms again, so the pause counts from the last click.
  mLongPressTimer.start();
}

void NUVSubtitlesViewController::timerAction() {
  // Reads delayTime when the pause is over, and so reports the sum of the run.
  if (subtitlesDelayTimeChanged) subtitlesDelayTimeChanged(delayTime);
}
