// From a command, as JSON or as words, to its handler, and from there to the reply line.

#include <algorithm>

#include "common/osal/number_text.h"
#include "common/xo/util/json.h"
#include "common/xo/util/text.h"
#include "daemon/control/mxget_gctx.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using Handler = int (mxget_gctx::*)(const command_parameters&, const cJSON*, cJSON**);

// What the second word of a text command stands for.
struct TextForm {
  // Puts the word into the request or the parameters, and returns what the handler is to read.
  const cJSON* (*take)(const std::string& word, cJSON* request, command_parameters& parameters);
  const char* usage;
};

constexpr TextForm kUrlForm{
    [](const std::string& word, cJSON* request, command_parameters&) -> const cJSON* {
      return npcommon::cjson_add_string_or_null_to_obj(request, "url", word.c_str());
    },
    "\tadd mvseg://xxxxxx [optional tag]\n\tadd pnseg://xxxxxx [optional tag]\n"};

constexpr TextForm kTaskForm{
    [](const std::string& word, cJSON* request, command_parameters& parameters) -> const cJSON* {
      parameters.tid = word;
      return request;
    },
    "\tstart/pause/delete tid [optional-tag]\n"};

constexpr TextForm kLimitForm{
    [](const std::string& word, cJSON* request, command_parameters&) -> const cJSON* {
      return npcommon::cjson_add_string_or_null_to_obj(request, "n", word.c_str());
    },
    "\tset_max_concurrent_tasks/set_max_dl_speed n [optional-tag]\n"};

constexpr TextForm kOrderForm{
    [](const std::string& word, cJSON* request, command_parameters&) -> const cJSON* {
      cJSON* const ids = cJSON_AddArrayToObject(request, "seq");
      std::vector<std::string> items;
      xo::utils::split(word, items, ",");
      for (const std::string& id : items) {
        cJSON_AddItemToArray(ids, cJSON_CreateNumber(xo::utils::from_string<int>(id)));
      }
      return ids;
    },
    "\te.g. order 3,2,1 [optional-tag]\n"};

// A handler runs once for each element of its command's value, but some read the value itself.
enum Reads { kElement, kValue };

constexpr struct Command {
  std::string_view word;
  Handler handler;
  Reads reads;
  const TextForm* text;  // null: as JSON only
} kCommands[] = {
    {"add", &mxget_gctx::handle_add_command, kElement, &kUrlForm},
    {"start", &mxget_gctx::handle_start_command, kElement, &kTaskForm},
    {"pause", &mxget_gctx::handle_pause_command, kElement, &kTaskForm},
    {"delete", &mxget_gctx::handle_delete_command, kElement, &kTaskForm},
    {"order", &mxget_gctx::handle_order_command, kElement, &kOrderForm},
    {"set_max_concurrent_tasks", &mxget_gctx::set_max_concurrent_tasks_n, kValue, &kLimitForm},
    {"set_max_dl_speed", &mxget_gctx::set_max_download_speed, kValue, &kLimitForm},
    {"set_max_concurrent_download_segs", &mxget_gctx::set_max_concurrent_download_segs_n, kValue,
     &kLimitForm},
    {"connect", &mxget_gctx::handle_connect_command, kValue, nullptr},
    {"refresh_auth_info", &mxget_gctx::set_auth_info, kElement, nullptr},
    {"addition_param", &mxget_gctx::set_addition_param, kElement, nullptr},
};

const Command* find_command(std::string_view word) {
  const Command* const found = std::ranges::find(kCommands, word, &Command::word);
  return found == std::end(kCommands) ? nullptr : found;
}

// The caller owns the reply. Null for a command that has none.
cJSON* run_element(mxget_gctx& context, const cJSON* value, const cJSON* element) {
  const command_parameters parameters{value->string,
                                      npcommon::get_cjson_item_string(element, "tid", ""),
                                      npcommon::get_cjson_item_string(element, "tag", "")};
  cJSON* reply = nullptr;
  if (const Command* const command = find_command(parameters.command)) {
    (context.*command->handler)(parameters, command->reads == kValue ? value : element, &reply);
    return reply;
  }
  return init_command_json_tree(&reply, value->string, parameters.tid.c_str(),
                                parameters.tag.c_str());
}

void run_words(mxget_gctx& context, const Command& command, const std::vector<std::string>& words,
               std::ostringstream& out) {
  if (words.size() < 2) {
    out << "usage: \n" << command.text->usage;
    return;
  }
  command_parameters parameters{words[0], "", words.size() > 2 ? words[2] : ""};
  const auto request = npcommon::createJsonObj();
  const cJSON* const argument = command.text->take(words[1], request.get(), parameters);
  cJSON* reply = nullptr;
  (context.*command.handler)(parameters, argument, &reply);

  const auto line = npcommon::createJsonObj();
  cJSON_AddItemToArray(cJSON_AddArrayToObject(line.get(), "resp"), reply);
  npcommon::json_tree_to_string_stream(line.get(), out, false);
}

void run_dump(mxget_gctx& context, const std::vector<std::string>& words, std::ostringstream& out) {
  const std::string subject = words.size() > 1 ? words[1] : "";
  if (subject == "shm") return;  // this platform has no shared peer block
  mxget_gctx::task_ptr task;
  const auto id = static_cast<uint64_t>(LeadingInt32(subject));
  if (context.search_or_insert_download_context_by_id(task, id, /*create=*/false) < 0) {
    out << "usage: \n\tdump [download_context_id]\n\tdump shm\n";
    return;
  }
  std::vector<std::string> rest(words.begin() + 2, words.end());
  task->dump(rest, out);
}

}  // namespace

int mxget_gctx::handle_command_in_json(const cJSON* request, cJSON** reply) {
  if (!request || !reply) return kInvalidArgument;
  if (!*reply) *reply = cJSON_CreateObject();
  cJSON* const replies = cJSON_AddArrayToObject(*reply, "resp");
  for (const cJSON* value = request->child; value; value = value->next) {
    if (!value->string) continue;
    for (const cJSON* element = value->child; element; element = element->next) {
      if (cJSON* const one = run_element(*this, value, element)) cJSON_AddItemToArray(replies, one);
    }
  }
  return 0;
}

int mxget_gctx::handle_command(std::vector<std::string>& words, std::ostringstream& out) {
  if (words.empty()) return 0;
  if (words[0] == "exit") {
    out << "Goodbye\n";
    indicate_to_quit();
  } else if (words[0] == "dump") {
    run_dump(*this, words, out);
  } else if (const Command* const command = find_command(words[0]); command && command->text) {
    run_words(*this, *command, words, out);
  }
  return 0;
}

}  // namespace mxget
