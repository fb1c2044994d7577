// "dlc.json": the limits and the unfinished tasks, which a load hands to the daemon again.

#include <unistd.h>

#include "app/DownloadCenter/dlcontroller/dlcimpl.h"
#include "app/DownloadCenter/dlcontroller/json_members.h"
#include "common/osal/whole_file.h"
#include "common/xo/util/files.h"

namespace xo::svc::dlcontroller {
namespace {

constexpr char kStoreFile[] = "dlc.json";

void writeTask(cJSON* object, const dlctask& task) {
  addText(object, "url", task.url);
  cJSON_AddNumberToObject(object, "flags", task.flags);

  cJSON* const info = cJSON_AddObjectToObject(object, "fi");
  addText(info, "sn", task.fileinfo.sn);
  addText(info, "suffix", task.fileinfo.suffix);
  addText(info, "filesize", task.fileinfo.filesize);
  addText(info, "starttime", task.fileinfo.starttime);
  cJSON_AddNumberToObject(info, "duration", task.fileinfo.duration);

  cJSON* const progress = cJSON_AddObjectToObject(object, "pi");
  addText(progress, "downloaded", task.progress.downloaded);
  addText(progress, "filesize", task.progress.filesize);

  cJSON* const cache = cJSON_AddArrayToObject(object, "cache");
  for (const std::string& file : task.cache) addText(appendObject(cache), "cache", file);
  for (const std::string& file : outdatedFiles(task)) addText(appendObject(cache), "cache", file);
}

const cJSON* firstElement(const cJSON* object, const char* name) {
  const cJSON* const array = cJSON_GetObjectItem(object, name);
  return cJSON_IsArray(array) ? array->child : nullptr;
}

dlctask readTask(const cJSON* object) {
  dlctask task;
  task.url = textOf(object, "url");
  task.flags = numberOf(object, "flags");

  const cJSON* const info = cJSON_GetObjectItem(object, "fi");
  task.fileinfo = {.sn = textOf(info, "sn"),
                   .suffix = textOf(info, "suffix"),
                   .filesize = numberOf<int64_t>(info, "filesize"),
                   .duration = numberOf(info, "duration"),
                   .starttime = numberOf<int64_t>(info, "starttime")};

  const cJSON* const progress = cJSON_GetObjectItem(object, "pi");
  task.progress = {.downloaded = numberOf<int64_t>(progress, "downloaded"),
                   .filesize = numberOf<int64_t>(progress, "filesize"),
                   .speed = numberOf(progress, "speed")};

  task.status.state = textOf(cJSON_GetObjectItem(object, "si"), "state");
  for (const cJSON* file = firstElement(object, "cache"); file; file = file->next) {
    task.cache.push_back(textOf(file, "cache"));
  }
  return task;
}

}  // namespace

void dlcimpl::save() {
  const auto root = npcommon::createJsonObj();
  cJSON_AddNumberToObject(root.get(), "max_concurrent_tasks", max_concurrent_tasks);
  cJSON_AddNumberToObject(root.get(), "max_dl_speed", max_dl_speed);
  cJSON* const tasks = cJSON_AddArrayToObject(root.get(), "tasks");
  for (const dlctask& task : mTasks) writeTask(appendObject(tasks), task);
  for (const dlctask& task : mPending) writeTask(appendObject(tasks), task);

  std::string text;
  if (npcommon::json_tree_to_string(root.get(), text, true) != 0) return;
  mWriter.async([path = pathOf(kStoreFile), text = std::move(text), saved = mSavedText] {
    if (text != *saved && WriteWholeFile(path, text)) *saved = text;
  });
}

int dlcimpl::load(const dlcrequest& command) {
  if (!mTasks.empty() || !mPending.empty()) return kNotEmpty;
  mLoadRequest = command;
  const int result = readStore();
  if (result == 0) replay();
  if (mPending.empty()) reportLoadResult();
  return result;
}

int dlcimpl::readStore() {
  mWriter.sync([] {});
  const std::string path = pathOf(kStoreFile);
  if (!utils::filesystem_exists(path)) {
    dlc_print("dlcimpl::load: %s not exist", path.c_str());
    return kStoreMissing;
  }
  if (access(path.c_str(), R_OK) != 0) return kStoreUnreadable;
  const std::optional<std::string> text = ReadWholeFile(path);
  if (!text) return kStoreCutShort;
  const auto root = npcommon::parseJson(*text);
  if (!root) return kStoreMalformed;

  max_dl_speed = numberOf(root.get(), "max_dl_speed");
  max_concurrent_tasks = numberOf(root.get(), "max_concurrent_tasks");
  for (const cJSON* task = firstElement(root.get(), "tasks"); task; task = task->next) {
    dlctask& stored = mPending.emplace_back(readTask(task));
    for (std::string& file : stored.cache) file = nameOf(file);
    stored.earlierCache = stored.cache;
  }
  return 0;
}

void dlcimpl::replay() {
  constexpr int32_t kTag = dlcrequest::kReplayTag;
  if (max_concurrent_tasks != 0) {
    request(
        {.kind = dlcrequest::kSetMaxConcurrentTasks, .tag = kTag, .value = max_concurrent_tasks});
  }
  if (max_dl_speed != 0) {
    request({.kind = dlcrequest::kSetMaxDlSpeed, .tag = kTag, .value = max_dl_speed});
  }
  for (const dlctask& task : mPending) {
    request({.kind = dlcrequest::kAdd,
             .tag = kTag,
             .value = task.flags,
             .cache = task.cache,
             .url = task.url});
  }
}

// A refusal uses up its task too, or all later ones would get their neighbours' ids.
void dlcimpl::takeReplayReply(const dlcrequest& reply, int32_t flags) {
  if (mPending.empty()) return dlc_print("内部状态冲突，tag为-1");
  dlctask task = std::move(mPending.front());
  mPending.pop_front();
  if (reply.ec == 0) {
    task.tid = task.progress.tid = task.fileinfo.tid = task.status.tid = reply.value;
    task.flags = flags;
    mTasks.push_back(std::move(task));
  }
  if (mPending.empty()) reportLoadResult();
}

void dlcimpl::reportLoadResult() {
  dlcrequest result = mLoadRequest;
  result.ec = 0;
  result.em.clear();
  result.loaded = {mTasks, max_concurrent_tasks, max_dl_speed};
  dlc_print("load done");
  if (auto* const listener = callback()) listener->onDLResponse(result);
}

}  // namespace xo::svc::dlcontroller
