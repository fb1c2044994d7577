#include "app/DownloadCenter/task_cells/task_collection.h"

#include "app/ComponentCenter/controls/status_views.h"
#include "app/DownloadCenter/task_cells/task_cell.h"

void TaskArrayController::setContent(const TaskList& tasks) {
  while (!mContent.isEmpty()) removeObject(mContent.last());
  for (const TaskPtr& task : tasks) addObject(task);
}

void TaskArrayController::addObject(const TaskPtr& task) {
  mContent.append(task);
  emit objectAdded(task);
}

void TaskArrayController::removeObject(TaskPtr task) {
  if (mContent.removeOne(task)) emit objectRemoved(task);
}

TaskCollectionView::TaskCollectionView(TaskArrayController* tasks, kit::Weak<TaskActions> actions,
                                       QWidget* parent)
    : MVScrollView(parent), mActions(actions), mPlaceholder(new QWidget(viewport())) {
  setDocumentView(new QWidget);
  connect(tasks, &TaskArrayController::objectAdded, this, &TaskCollectionView::addCell);
  connect(tasks, &TaskArrayController::objectRemoved, this, &TaskCollectionView::removeCell);
}

void TaskCollectionView::setPlaceholder(const QString& text, const QString& hint) {
  fillEmptyPage(mPlaceholder, "emptyDownloads", text, hint);
}

void TaskCollectionView::addCell(const TaskPtr& task) {
  auto* cell = new TaskCollectionViewItem(widget());
  cell->delegate = mActions;
  cell->setRepresentedObject(task);
  mCells.append(cell);
  placeCells();
  cell->show();
}

void TaskCollectionView::removeCell(const TaskPtr& task) {
  const auto found = std::ranges::find(mCells, task, &TaskCollectionViewItem::representedObject);
  TaskCollectionViewItem* const cell = *found;
  mCells.erase(found);
  cell->setRepresentedObject(nullptr);
  cell->hide();
  cell->deleteLater();  // Its own button may have led here.
  placeCells();
}

void TaskCollectionView::resizeEvent(QResizeEvent* event) {
  MVScrollView::resizeEvent(event);
  placeCells();
}

void TaskCollectionView::placeCells() {
  constexpr QSize kStep = TaskCollectionViewItem::kSize + QSize(kGap, kGap);
  const int room = viewport()->width();
  const int columns = qMax(1, (room - 2 * kMargin + kGap) / kStep.width());
  int bottom = 0;
  for (int i = 0; i < mCells.size(); ++i) {
    mCells[i]->move(kMargin + i % columns * kStep.width(), kGap + i / columns * kStep.height());
    bottom = mCells[i]->y() + kStep.height();
  }
  widget()->resize(room, bottom);
  mPlaceholder->setGeometry(viewport()->rect());
  mPlaceholder->setVisible(mCells.isEmpty());
}
