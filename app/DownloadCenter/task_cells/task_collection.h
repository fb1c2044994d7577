#pragma once

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/DownloadCenter/task_cells/task_actions.h"

class TaskCollectionViewItem;

// A list of tasks that tells what enters and leaves it.
class TaskArrayController : public QObject {
  Q_OBJECT

 public:
  using QObject::QObject;

  const TaskList& content() const { return mContent; }
  void setContent(const TaskList& tasks);
  void addObject(const TaskPtr& task);
  void removeObject(TaskPtr task);

 signals:
  void objectAdded(const TaskPtr& task);
  void objectRemoved(const TaskPtr& task);

 private:
  TaskList mContent;
};

// A cell for each task of a list that is still empty, in as many columns as fit.
class TaskCollectionView : public MVScrollView {
 public:
  static constexpr int kMargin = 24;
  static constexpr int kGap = 20;

  TaskCollectionView(TaskArrayController* tasks, kit::Weak<TaskActions> actions, QWidget* parent);

  const QList<TaskCollectionViewItem*>& cells() const { return mCells; }
  // Stands in the middle while there is no task. The hint tells how to get one.
  void setPlaceholder(const QString& text, const QString& hint);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  void addCell(const TaskPtr& task);
  void removeCell(const TaskPtr& task);
  void placeCells();

  const kit::Weak<TaskActions> mActions;
  QWidget* const mPlaceholder;
  QList<TaskCollectionViewItem*> mCells;
};
