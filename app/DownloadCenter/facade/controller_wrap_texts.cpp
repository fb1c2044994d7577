// Replies and events as the page gets them.

#include "app/DownloadCenter/dlcontroller/json_members.h"
#include "app/DownloadCenter/facade/controller_wrap.h"
#include "app/DownloadCenter/facade/download_events.h"

using namespace xo::svc::dlcontroller;

namespace {

// The constructors turn a number into text, so numbers reach the page quoted: a tid of 7 becomes
// "7". The key is kept as a bare pointer, which is fine for the literals used here but would
// dangle for a temporary.
struct Member {
  Member(const char* key, std::string value) : name(key), text(std::move(value)) {}
  Member(const char* key, int64_t value) : name(key), text(std::to_string(value)) {}

  const char* name;
  std::string text;
};
using Members = std::initializer_list<Member>;

void fill(cJSON* object, Members members) {
  for (const Member& member : members) addText(object, member.name, member.text);
}

QString textOfTree(const cJSON* tree) {
  std::string text;
  npcommon::json_tree_to_string(tree, text, true);
  return QString::fromStdString(text);
}

QString json(Members members) {
  const auto root = npcommon::createJsonObj();
  fill(root.get(), members);
  return textOfTree(root.get());
}

// Task entries are built inside the tree itself, since a Member can hold no array.
QString taskListJson(const std::vector<dlctask>& tasks) {
  // An empty list gives "tasks" a text value where a filled one gives an array, so a reader of
  // this member has to accept both forms.
  if (tasks.empty()) return json({{"tasks", ""}});
  const auto root = npcommon::createJsonObj();
  cJSON* const array = cJSON_AddArrayToObject(root.get(), "tasks");
  for (const dlctask& task : tasks) {
    fill(appendObject(array), {{"tid", task.tid},
                               {"duration", task.fileinfo.duration},
                               {"url", task.url},
                               {"format", task.fileinfo.suffix},
                               {"date", task.fileinfo.starttime},
                               {"filesize", task.progress.filesize},
                               {"finish_filesize", task.progress.downloaded}});
  }
  return textOfTree(root.get());
}

// The tell overloads pair a record type with its page callback, and onDLNotify picks one by the
// type that the variant holds. A new kind of record needs its own overload, placed above
// onDLNotify so that the lambda finds it.
void tell(DownloadEvents& page, const dlcfileinfo& info) {
  page.callBackFileInfoReady(json({{"tid", info.tid},
                                   {"sn", info.sn},
                                   {"duration", info.duration},
                                   {"filesize", info.filesize},
                                   {"format", info.suffix}}));
}

void tell(DownloadEvents& page, const dlcstatus& status) {
  page.callBackStateChanged(json({{"tid", status.tid}, {"state", status.state}}));
}

// The two sizes go out as they came; working out a percentage is left to the receiver.
void tell(DownloadEvents& page, const dlcprogress& progress) {
  page.callBackProgressChanged(json({{"tid", progress.tid},
                                     {"filesize", progress.filesize},
                                     {"finish_filesize", progress.downloaded}}));
}

void tell(DownloadEvents& page, const dlcerror& error) {
  page.callBackErrInfo(
      json({{"tid", error.tid}, {"err", error.desc}, {"echi", error.echi}, {"eclo", error.eclo}}));
}

void tell(DownloadEvents& page, const dlcconnect& step) {
  page.callBackConnectInfo(json({{"tid", step.tid},
                                 {"itype", step.itype},
                                 {"addr", step.addr},
                                 {"bconnect", step.bconnect},
                                 {"refused", step.refused},
                                 {"status", step.status}}));
}

}  // namespace

// The kind decides which fields mean something to the page. A load is answered by its task list, a
// connect is matched by its time stamp, and the rest carry the tag and the tid. The tid is read
// from `value`, the same field in which onStart, onPause and onDelete send it.
void DlControllerWrap::onDLResponse(const dlcrequest& reply) {
  if (reply.kind == dlcrequest::kLoad) {
    mEvents.callBackLoadTaskResponse(taskListJson(reply.loaded.tasks));
  } else if (reply.kind == dlcrequest::kConnect) {
    mEvents.callBackResponse(
        json({{"ec", reply.ec}, {"cmd", reply.kind}, {"time_stamp", reply.time_stamp}}));
  } else {
    mEvents.callBackResponse(json({{"ec", reply.ec},
                                   {"cmd", reply.kind},
                                   {"tag", reply.tag},
                                   {"tid", reply.value},
                                   {"em", reply.em},
                                   {"download_context_count", reply.count}}));
  }
}

// The JSON is built on the calling thread, so the page receives a finished text and no reference
// to the record, which it could not rely on after the return.
void DlControllerWrap::onDLNotify(const dlcnotification& event) {
  std::visit([this](const auto& record) { tell(mEvents, record); }, event);
}
