#include "app/DownloadCenter/dlcontroller/dlcimpl.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "app/DownloadCenter/dlcontroller/command_lines.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/files.h"
#include "common/xo/util/paths.h"
#include "common/xo/util/text.h"

namespace xo::svc::dlcontroller {
namespace {

constexpr int kExitMilliseconds = 1000;

// On a full disk the file goes: an earlier run's would name a process that has ended.
void noteProcess(const std::string& file, pid_t process) {
  if (!WriteShortLivedFile(file, std::to_string(process))) utils::filesystem_remove(file);
}

}  // namespace

dlcimpl::dlcimpl(std::string workingPath)
    : mWorkingPath(std::move(workingPath)), mRunner(std::make_shared<dlcprocess>(mWorkingPath)) {
  mRunner->setCallBack(this);
  mRunner->addArgument(get_daemon_path());
  mRunner->addArgument(L"--edbg=0");
  mRunner->addArgument(L"--idle");
  // Anew for each daemon, which ends when the process of this file is gone.
  noteProcess(pathOf(kPidFile), getpid());
  mRunner->startProcess();
  // Until the daemon gets to write the file, it would name the one before, which is gone.
  if (const pid_t child = mRunner->childId(); child > 0) {
    noteProcess(pathOf(kChildPidFile), child);
  }
}

dlcimpl::~dlcimpl() {
  mRunner->setCallBack(nullptr);
  mRunner->writeToStdin("exit");
  if (!mRunner->waitExit(kExitMilliseconds)) {
    dlc_print("dlcimpl::~dlcimpl(): mxget didn't finish. Killing it...");
    mRunner->killProcess();
  }
  mRunner->cleanProcessResource();
  mWriter.sync([] {});  // The next controller reads the file.
}

void dlcimpl::onExit(int code) { dlc_print("mxget quit with exitcode: %d", code); }

int dlcimpl::request(const dlcrequest& command) {
  const std::scoped_lock lock(mLock);
  if (command.kind == dlcrequest::kLoad) return load(command);
  if (command.kind == dlcrequest::kSave) {
    save();
    return 0;
  }
  const std::optional<std::string> line = commandLine(command);
  if (!line) return kInvalid;
  if (command.kind == dlcrequest::kOrder) {
    if (const int refusal = reorder(command.url)) return refusal;
  }
  // The daemon deletes only the files that the task has opened in this run. All go first, before it
  // can take the next add of the same video and open them again.
  if (dlctask* const task = findTask(command.value); task && command.kind == dlcrequest::kDelete) {
    std::vector<std::string> files = std::exchange(task->cache, {});
    std::ranges::move(std::exchange(task->earlierCache, {}), std::back_inserter(files));
    removeFiles(files);
  }
  mRunner->writeToStdin(*line);
  return 0;
}

int dlcimpl::reorder(const std::string& ids) {
  std::vector<std::string> pieces;
  utils::split(ids, pieces, ",");
  if (pieces.empty() || pieces.size() != mTasks.size()) {
    dlc_print("order 参数非法: %s, orders_size=%zu, tasks_size=%zu", ids.c_str(), pieces.size(),
              mTasks.size());
    return kInvalid;
  }
  std::vector<dlctask> ordered;
  for (const std::string& piece : pieces) {
    const auto tid = utils::from_string<int32_t>(piece);
    const dlctask* const task = findTask(tid);
    if (!task) {
      dlc_print("order %s, 未找到tid %d", ids.c_str(), tid);
      return kUnknownTask;
    }
    // An id named twice would push another task out of the list.
    if (std::ranges::count(ordered, tid, &dlctask::tid) > 0) return kInvalid;
    ordered.push_back(*task);
  }
  mTasks = std::move(ordered);
  return 0;
}

std::vector<std::string> outdatedFiles(const dlctask& task) {
  std::vector<std::string> files = task.earlierCache;
  std::erase_if(files, [&](const auto& file) { return std::ranges::count(task.cache, file) > 0; });
  return files;
}

void dlcimpl::removeFiles(const std::vector<std::string>& files) const {
  // Of these, as a list of hundreds of films names tens of thousands of files.
  std::unordered_set<std::string_view> unneeded(files.begin(), files.end());
  unneeded.erase("");
  const auto keepFilesOf = [&](const dlctask& task) {
    for (const std::string& file : task.cache) unneeded.erase(file);
    for (const std::string& file : task.earlierCache) unneeded.erase(file);
  };
  std::ranges::for_each(mTasks, keepFilesOf);
  std::ranges::for_each(mPending, keepFilesOf);
  for (const std::string_view file : unneeded) utils::filesystem_remove(pathOf(std::string(file)));
}

std::string dlcimpl::pathOf(const std::string& name) const {
  return utils::combine_path_name(mWorkingPath, name);
}

std::string dlcimpl::nameOf(const std::string& path) const {
  const std::string folder = pathOf("");
  if (path.starts_with(folder)) return path.substr(folder.size());
  if (!path.starts_with('/')) return path;
  // From an older version's store, which has moved or was copied with its folders.
  const std::filesystem::path file(path);
  return file.parent_path().filename() / file.filename();
}

dlctask* dlcimpl::findTask(int32_t tid) {
  const auto found = std::ranges::find(mTasks, tid, &dlctask::tid);
  return found == mTasks.end() ? nullptr : &*found;
}

void dlcimpl::forgetTask(int32_t tid) {
  std::erase_if(mTasks, [tid](const dlctask& task) { return task.tid == tid; });
}

}  // namespace xo::svc::dlcontroller
