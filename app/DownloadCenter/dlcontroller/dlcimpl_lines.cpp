// What the controller makes of the daemon's replies and notifications.

#include <algorithm>
#include <utility>

#include "app/DownloadCenter/dlcontroller/command_lines.h"
#include "app/DownloadCenter/dlcontroller/dlcimpl.h"
#include "app/DownloadCenter/dlcontroller/json_members.h"

namespace xo::svc::dlcontroller {

void dlcimpl::parseLine(std::string& line) {
  dlc_print("[dlcimpl::parseLine]<<<<<< %s", line.c_str());
  if (!line.starts_with('{')) return;  // the daemon's log shares the stream
  dlc_print("[dlcimpl::parseLine] in");
  const auto root = npcommon::parseJson(line);
  if (!root) return dlc_print("dlcimpl::parseLine: 非法json格式");
  if (!cJSON_IsObject(root.get())) return dlc_print("dlcimpl::parseLine: json非object");

  // For the whole line: the save that its first event brings about must hold its cache list.
  const std::scoped_lock lock(mLock);
  for (const cJSON* member = root->child; member; member = member->next) {
    const std::string_view name = member->string;
    if (!cJSON_IsArray(member)) {
      handleMember(name, member);
    } else if (name == "cache") {
      handleCache(member);
    } else {
      for (const cJSON* each = member->child; each; each = each->next) handleMember(name, each);
    }
  }
}

void dlcimpl::handleMember(std::string_view name, const cJSON* element) {
  static constexpr std::pair<std::string_view, void (dlcimpl::*)(const cJSON*)> kHandlers[] = {
      {"resp", &dlcimpl::handleReply},   {"stn", &dlcimpl::handleStatus},
      {"pgn", &dlcimpl::handleProgress}, {"info", &dlcimpl::handleFileInfo},
      {"err", &dlcimpl::handleError},    {"connect", &dlcimpl::handleConnect},
  };
  if (!cJSON_IsObject(element)) return;
  for (const auto& [known, handle] : kHandlers) {
    if (name == known) (this->*handle)(element);
  }
}

void dlcimpl::handleReply(const cJSON* element) {
  dlcrequest reply{.kind = kindOfCommand(textOf(element, "cmd")),
                   .tag = numberOf(element, "tag"),
                   .value = numberOf(element, "tid"),
                   .count = numberOf(element, "download_context_count"),
                   .ec = numberOf(element, "ec"),
                   .em = textOf(element, "em")};
  const bool isReplay = reply.tag == dlcrequest::kReplayTag;
  switch (reply.kind) {
    case dlcrequest::kAdd:
      if (isReplay) return takeReplayReply(reply, numberOf(element, "flags"));
      if (reply.ec != 0) break;
      mTasks.emplace_back().tid = reply.value;
      mTasks.back().flags = numberOf(element, "flags");
      mTasks.back().url = textOf(element, "url");
      break;
    case dlcrequest::kDelete:
      forgetTask(reply.value);
      break;
    case dlcrequest::kSetMaxConcurrentTasks:
      max_concurrent_tasks = numberOf(element, "n");
      break;
    case dlcrequest::kSetMaxDlSpeed:
      max_dl_speed = numberOf(element, "n");
      break;
    case dlcrequest::kConnect:
      reply.time_stamp = textOf(element, "time_stamp");
      break;
    default:
      break;
  }
  if (auto* const listener = callback(); listener && !isReplay) listener->onDLResponse(reply);
}

void dlcimpl::handleStatus(const cJSON* element) {
  const dlcstatus status{numberOf(element, "tid"), textOf(element, "st")};
  if (const dlctask* const task = findTask(status.tid); task && status.state == "DL_SUCCEEDED") {
    const std::vector<std::string> files = outdatedFiles(*task);
    forgetTask(status.tid);
    removeFiles(files);
  }
  if (dlctask* const task = findTask(status.tid)) task->status = status;
  notify(status);
}

void dlcimpl::handleProgress(const cJSON* element) {
  const dlcprogress progress{numberOf(element, "tid"), numberOf<int64_t>(element, "ds"),
                             numberOf<int64_t>(element, "ts"), numberOf(element, "dlspeed")};
  if (dlctask* const task = findTask(progress.tid)) task->progress = progress;
  notify(progress);
}

void dlcimpl::handleFileInfo(const cJSON* element) {
  const double seconds = std::clamp<double>(numberOf<float>(element, "td"), INT32_MIN, INT32_MAX);
  const dlcfileinfo info{.tid = numberOf(element, "tid"),
                         .sn = textOf(element, "sn"),
                         .suffix = textOf(element, "suffix"),
                         .filesize = numberOf<int64_t>(element, "ts"),
                         .duration = static_cast<int32_t>(seconds),
                         .starttime = numberOf<int64_t>(element, "starttime")};
  if (dlctask* const task = findTask(info.tid)) {
    const int64_t firstStart = task->fileinfo.starttime;
    task->fileinfo = info;
    if (firstStart != 0) task->fileinfo.starttime = firstStart;
  }
  notify(info);
}

void dlcimpl::handleCache(const cJSON* array) {
  int32_t current = 0;
  for (const cJSON* element = array->child; element; element = element->next) {
    dlctask* const task = findTask(numberOf(element, "cacheid"));
    if (!task) continue;
    if (std::exchange(current, task->tid) != task->tid) task->cache.clear();
    std::string file = nameOf(textOf(element, "cache"));
    if (std::ranges::count(task->cache, file) == 0) task->cache.push_back(std::move(file));
  }
}

void dlcimpl::handleError(const cJSON* element) {
  notify(dlcerror{numberOf(element, "tid"), textOf(element, "desc"), textOf(element, "echi"),
                  textOf(element, "eclo")});
}

void dlcimpl::handleConnect(const cJSON* element) {
  notify(dlcconnect{numberOf(element, "tid"), numberOf(element, "itype"), textOf(element, "addr"),
                    numberOf(element, "bconnect"), numberOf(element, "refused"),
                    numberOf(element, "status")});
}

IDLControllerCallback* dlcimpl::callback() const {
  IDLControllerCallback* const first = mCallback;
  return first ? first : mCallback2.load();
}

void dlcimpl::notify(const dlcnotification& event) const {
  if (auto* const listener = callback()) listener->onDLNotify(event);
}

}  // namespace xo::svc::dlcontroller
