// The table of tasks, and the tick that decides which of them may run.

#include <algorithm>

#include "daemon/config/config.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/sister/source_pn_resource.h"
#include "daemon/source/source_mv_resource.h"
#include "daemon/task/download_context.h"

namespace mxget {

std::shared_ptr<source> mxget_gctx::make_source(source_kind kind) {
  if (kind == source_kind::main_service) return std::make_shared<source_mv_resource>();
  return std::make_shared<source_pn_resource>();
}

void mxget_gctx::arm_timer(int64_t milliseconds) {
  mTimer->expires_after(std::chrono::milliseconds(milliseconds));
  mTimer->async_wait([this, milliseconds](const boost::system::error_code& cancelled) {
    if (!cancelled) handle_timeout(milliseconds);
  });
}

int mxget_gctx::handle_timeout(int64_t milliseconds) {
  if (mQuit) return 0;
  // First, so that a task that throws doesn't end the ticks of all others.
  if (milliseconds > 0) arm_timer(milliseconds);

  const config& settings = *xo::common::Singleton<config>::instance();
  const int slots = settings.maxConcurrentTasks;
  const std::scoped_lock lock(mTableLock);
  int running = 0;
  std::vector<task_ptr> done;
  for (const task_ptr& task : mSchedule) {
    task->run_slot(running < slots);
    task->timer(milliseconds);
    if (task->takes_slot()) ++running;
    if (task->should_terminate()) done.push_back(task);
  }
  for (const task_ptr& task : done) purge_download_context(task);
  if (mSchedule.empty() && !settings.idle) indicate_to_quit();
  return 0;
}

void mxget_gctx::insert(const task_ptr& task) {
  const std::scoped_lock lock(mTableLock);
  task->id(++mLastId);
  mTasks.emplace(mLastId, task);
  mSchedule.push_back(task);
}

void mxget_gctx::release_tasks() {
  const std::scoped_lock lock(mTableLock);
  mSchedule.clear();
  mTasks.clear();
}

int mxget_gctx::make_download_context(task_ptr& task) {
  task = download_context::create_download_context(*this);
  insert(task);
  return 0;
}

int mxget_gctx::schedule_download(task_ptr& task, const std::string& url, bool encrypt, bool keep) {
  if (url.empty()) return -1;
  const std::scoped_lock lock(mTableLock);
  task = download_context::create_download_context(*this, url, encrypt);
  if (!keep) mTasks.clear();
  insert(task);
  return 0;
}

int mxget_gctx::schedule_download(const std::string& url, bool keep) {
  task_ptr task;
  return schedule_download(task, url, /*encrypt=*/true, keep);
}

int mxget_gctx::schedule_download(const std::vector<std::string>& urls, int keep) {
  if (urls.empty()) return -1;
  const std::scoped_lock lock(mTableLock);
  if (!keep) mTasks.clear();
  for (const std::string& url : urls) schedule_download(url, /*keep=*/true);
  return 0;
}

int mxget_gctx::search_or_insert_download_context_by_resource_name(task_ptr& task,
                                                                   const std::string& url,
                                                                   bool encrypt, bool create) {
  const std::scoped_lock lock(mTableLock);
  for (const auto& [id, each] : mTasks) {
    if (!each->get_source() || each->get_source()->resource_name() != url) continue;
    task = each;
    return 1;
  }
  return create ? schedule_download(task, url, encrypt, /*keep=*/true) : -1;
}

int mxget_gctx::search_or_insert_download_context_by_id(task_ptr& task, uint64_t id, bool create) {
  const std::scoped_lock lock(mTableLock);
  const auto found = mTasks.find(id);
  if (found == mTasks.end()) return create ? make_download_context(task) : -1;
  task = found->second;
  return 0;
}

int mxget_gctx::purge_download_context(task_ptr task) {
  if (!task) return -1;
  const std::scoped_lock lock(mTableLock);
  mTasks.erase(task->id());
  mSchedule.remove(task);
  return 0;
}

int mxget_gctx::schedule_start(const task_ptr& task) {
  if (!task) return kInvalidArgument;
  const int result = task->start();
  // The next tick comes at once, unless it would cut short the second over which other tasks
  // measure their speed.
  if (result == 0 && get_download_context_count() == 1) {
    post_to_main([this] { handle_timeout(kTickMilliseconds); });
  }
  return result;
}

int mxget_gctx::schedule_pause(const task_ptr& task) {
  return task ? task->pause() : kInvalidArgument;
}

int mxget_gctx::schedule_delete(const task_ptr& task) {
  if (!task) return kInvalidArgument;
  const int result = task->stop();
  task->clear();
  purge_download_context(task);
  return result;
}

int mxget_gctx::order_tasks(const std::vector<uint64_t>& ids) {
  const std::scoped_lock lock(mTableLock);
  std::list<task_ptr> schedule;
  const auto isScheduled = [&](const task_ptr& task) {
    return std::ranges::find(schedule, task) != schedule.end();
  };
  for (const uint64_t id : ids) {
    const auto found = mTasks.find(id);
    if (found != mTasks.end() && !isScheduled(found->second)) schedule.push_back(found->second);
  }
  if (schedule.empty()) return kInvalidArgument;
  // With its slot, a task that is left out would fetch segment after segment beyond the limit.
  for (const task_ptr& task : mSchedule) {
    if (!isScheduled(task)) task->run_slot(false);
  }
  mSchedule = std::move(schedule);
  return 0;
}

int mxget_gctx::get_download_context_count() const {
  const std::scoped_lock lock(mTableLock);
  return static_cast<int>(std::ranges::count_if(mSchedule, [](const task_ptr& task) {
    const dl_status status = task->status();
    return status == DL_WAITING || status == DL_DOWNLOADING;
  }));
}

}  // namespace mxget
