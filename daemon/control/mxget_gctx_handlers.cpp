// What each command does, and its element of the reply. Members keep the order in which they are
// added.

#include <system_error>

#include "common/xo/util/json.h"
#include "common/xo/util/text.h"
#include "daemon/config/config.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/source/json_members.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using npcommon::cjson_add_string_or_null_to_obj;

constexpr const char* kCount = "download_context_count";

config& settings() { return *xo::common::Singleton<config>::instance(); }

std::string text_of(const cJSON* request, const char* name) {
  return npcommon::get_cjson_item_string(request, name, "");
}

std::vector<std::string> texts_of(const cJSON* request, const char* name) {
  std::vector<std::string> texts;
  for (const cJSON* each : json::elements(json::member(request, name))) {
    texts.push_back(json::text(each));
  }
  return texts;
}

int32_t limit_of(const cJSON* request) {
  return static_cast<int32_t>(npcommon::get_cjson_item_integer(request, "n", -1));
}

// The application knows one number for all refusals.
void add_result(cJSON* reply, int code) {
  cJSON_AddNumberToObject(reply, "ec", code < 0 ? kInvalidArgument : code);
  const std::string text = code < 0 ? "Unknown error" : std::generic_category().message(code);
  cJSON_AddStringToObject(reply, "em", text.c_str());
}

cJSON* reply_without_task(cJSON** reply, const command_parameters& parameters, int code) {
  add_result(init_command_json_tree(reply, parameters.command.c_str(), parameters.tag.c_str()),
             code);
  return *reply;
}

int reply_with_limit(cJSON** reply, const command_parameters& parameters, int asked, int shown) {
  reply_without_task(reply, parameters, asked > 0 ? 0 : kInvalidArgument);
  cJSON_AddNumberToObject(*reply, "n", shown);
  return 0;
}

cJSON* begin_reply(cJSON** reply, const char* command) {
  if (!*reply) *reply = cJSON_CreateObject();
  return cjson_add_string_or_null_to_obj(*reply, "cmd", command);
}

}  // namespace

cJSON* init_command_json_tree(cJSON** reply, const char* command, const char* tid,
                              const char* tag) {
  cjson_add_string_or_null_to_obj(begin_reply(reply, command), "tid", tid);
  return cjson_add_string_or_null_to_obj(*reply, "tag", tag);
}

cJSON* init_command_json_tree(cJSON** reply, const char* command, const char* tag) {
  return cjson_add_string_or_null_to_obj(begin_reply(reply, command), "tag", tag);
}

int mxget_gctx::handle_add_command(const command_parameters& parameters, const cJSON* request,
                                   cJSON** reply) {
  const std::string url = text_of(request, "url");
  const bool encrypt = npcommon::get_cjson_item_bool(request, "encrypt", false);
  task_ptr task;
  const int code =
      url.empty() ? kInvalidArgument
                  : search_or_insert_download_context_by_resource_name(task, url, encrypt, true);
  if (task && task->get_source()) {
    task->get_source()->overwrite_existing_destfile(text_of(request, "flags"));
    if (code == 0) task->get_source()->keep_files(texts_of(request, "cache"));
  }

  const std::string tid = task ? std::to_string(task->id()) : "";
  init_command_json_tree(reply, parameters.command.c_str(), tid.c_str(), parameters.tag.c_str());
  cJSON_AddStringToObject(*reply, "url", url.c_str());
  add_result(*reply, code);
  cJSON_AddNumberToObject(*reply, kCount, get_download_context_count());
  return code;
}

int mxget_gctx::handle_task_command(const command_parameters& parameters, task_action action,
                                    cJSON** reply) {
  task_ptr task;
  const auto id = xo::utils::from_string<uint64_t>(parameters.tid);
  search_or_insert_download_context_by_id(task, id, /*create=*/false);
  const int code = (this->*action)(task);

  init_command_json_tree(reply, parameters.command.c_str(), parameters.tid.c_str(),
                         parameters.tag.c_str());
  add_result(*reply, code);
  cJSON_AddNumberToObject(*reply, kCount, get_download_context_count());
  return 0;
}

int mxget_gctx::handle_start_command(const command_parameters& parameters, const cJSON*,
                                     cJSON** reply) {
  return handle_task_command(parameters, &mxget_gctx::schedule_start, reply);
}

int mxget_gctx::handle_pause_command(const command_parameters& parameters, const cJSON*,
                                     cJSON** reply) {
  return handle_task_command(parameters, &mxget_gctx::schedule_pause, reply);
}

int mxget_gctx::handle_delete_command(const command_parameters& parameters, const cJSON*,
                                      cJSON** reply) {
  return handle_task_command(parameters, &mxget_gctx::schedule_delete, reply);
}

int mxget_gctx::handle_order_command(const command_parameters& parameters, const cJSON* request,
                                     cJSON** reply) {
  std::vector<uint64_t> ids;
  if (request->string && std::string_view(request->string) == "seq") {
    for (const cJSON* id = request->child; id; id = id->next) {
      if (cJSON_IsNumber(id) && id->valueint > 0) ids.push_back(id->valueint);
    }
  }
  reply_without_task(reply, parameters, order_tasks(ids));
  return 0;
}

int mxget_gctx::set_max_concurrent_tasks_n(const command_parameters& parameters,
                                           const cJSON* request, cJSON** reply) {
  const int limit = limit_of(request);
  if (limit > 0) settings().maxConcurrentTasks = limit;
  return reply_with_limit(reply, parameters, limit, settings().maxConcurrentTasks);
}

// Only acknowledged: the daemon doesn't throttle.
int mxget_gctx::set_max_download_speed(const command_parameters& parameters, const cJSON* request,
                                       cJSON** reply) {
  const int limit = limit_of(request);
  return reply_with_limit(reply, parameters, limit, limit);
}

int mxget_gctx::set_max_concurrent_download_segs_n(const command_parameters& parameters,
                                                   const cJSON* request, cJSON** reply) {
  const int limit = limit_of(request);
  if (limit > 0) settings().maxConcurrentSegments = limit;
  return reply_with_limit(reply, parameters, limit, limit);
}

int mxget_gctx::handle_connect_command(const command_parameters& parameters, const cJSON* request,
                                       cJSON** reply) {
  reply_without_task(reply, parameters, 0);
  cJSON_AddStringToObject(*reply, "time_stamp", text_of(request, "time_stamp").c_str());
  return 0;
}

int mxget_gctx::set_auth_info(const command_parameters&, const cJSON* request, cJSON**) {
  const std::scoped_lock lock(mValuesLock);
  mTokens = {text_of(request, "auth_mvtk"), text_of(request, "auth_stoken"),
             text_of(request, "auth_ptoken")};
  return 0;
}

int mxget_gctx::set_addition_param(const command_parameters&, const cJSON* request, cJSON**) {
  if (!cJSON_IsString(request)) return 0;
  std::vector<std::string> values;
  xo::utils::split(request->valuestring, values, "|");
  if (values.size() < mAdditions.size()) return 0;
  const std::scoped_lock lock(mValuesLock);
  std::copy_n(values.begin(), mAdditions.size(), mAdditions.begin());
  return 0;
}

}  // namespace mxget
