#pragma once

#include <QWidget>

#include "app/DownloadCenter/task_cells/task_actions.h"
#include "sdk/kit/weak.h"

class CustomProgressView;
class MVTextField;
class MyCustomButton;
class QLabel;
class customTextField;

// One task as a card: its picture under state and progress, and its texts below.
class TaskCollectionViewItem : public QWidget {
 public:
  static constexpr QSize kSize{224, 176};

  explicit TaskCollectionViewItem(QWidget* parent = nullptr);

  // The cell follows the task from then on. Without one it reports no action.
  void setRepresentedObject(const TaskPtr& task);
  TaskPtr representedObject() const { return mTask; }

  void clickDelButton() { report(&TaskActions::deleteTask); }
  void clickControlButton() { report(&TaskActions::controlTask); }
  void clickTaskButton();

  kit::Weak<TaskActions> delegate;

  // From the lowest to the topmost.
  MyCustomButton* const shadowView;
  MVTextField* const stateLabel;
  QLabel* const episodesView;
  QLabel* const errorView;
  CustomProgressView* const progressView;
  customTextField* const titleLabel;
  customTextField* const currentDownloadedEpisodeLabel;
  customTextField* const durationLabel;
  customTextField* const QualityLabel;
  MVTextField* const errorCodeField;
  MVTextField* const errorNoteField;
  MyCustomButton* const controlBtn;
  MyCustomButton* const delBtn;

 protected:
  bool eventFilter(QObject* view, QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;

 private:
  void loadView();
  void loadButtons();
  void loadLabels();
  void report(void (TaskActions::*action)(const TaskPtr&));

  void showState();
  void showProgress();
  void showTitle();
  void showEpisodes();
  void showPicture();
  void showError();

  TaskPtr mTask;
  QString mShownState;  // the last one that has a look
  QPixmap mPicture;     // the task's, at our size; made when first painted
};
