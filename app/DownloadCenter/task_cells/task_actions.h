#pragma once

#include "app/DownloadCenter/records/task_items.h"

// What the viewer can do with a task's cell.
class TaskActions {
 public:
  virtual void deleteTask(const TaskPtr& task) = 0;
  // Start, pause or retry.
  virtual void controlTask(const TaskPtr& task) = 0;
  virtual void clickTaskButton(const TaskPtr& task) = 0;

 protected:
  ~TaskActions() = default;
};
