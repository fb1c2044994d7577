/*
 * Turns a command into the JSON text for the daemon, and a command's name back into its kind.
 * Apart from an order, which is written out directly, a line is a tree with one member named after
 * the command, holding an object or an array of one object that the fill functions or addText
 * complete. Both directions go by kCommandNames, where a name's position is the number of its
 * kind.
 */
#include "app/DownloadCenter/dlcontroller/command_lines.h"

#include <algorithm>
#include <array>

#include "app/DownloadCenter/dlcontroller/json_members.h"

namespace xo::svc::dlcontroller {
namespace {

// In the order of dlcrequest::Kind.
constexpr std::array kCommandNames{"add",
                                   "delete",
                                   "start",
                                   "pause",
                                   "order",
                                   "set_max_concurrent_tasks",
                                   "set_max_dl_speed",
                                   "load",
                                   "save",
                                   "connect",
                                   "refresh_auth_info",
                                   "addition_param"};

// Optional parts are left out rather than sent empty: an empty url, kNoFlags or an empty cache
// gives no member.
void fillAdd(cJSON* object, const dlcrequest& command) {
  addText(object, "tag", command.tag);
  if (!command.url.empty()) addText(object, "url", command.url);
  if (command.value != dlcrequest::kNoFlags)
    cJSON_AddNumberToObject(object, "flags", command.value);
  if (command.encrypt) cJSON_AddTrueToObject(object, "encrypt");
  if (command.cache.empty()) return;
  cJSON* const files = cJSON_AddArrayToObject(object, "cache");
  for (const std::string& file : command.cache) {
    cJSON_AddItemToArray(files, cJSON_CreateString(file.c_str()));
  }
}

void fillTaskCommand(cJSON* object, const dlcrequest& command) {
  addText(object, "tid", command.value);
  addText(object, "tag", command.tag);
}

// A token that isn't set is left out, while one set to an empty text is still sent.
void fillTokens(cJSON* object, const dlcrequest& command) {
  if (command.auth_mvtk) addText(object, "auth_mvtk", *command.auth_mvtk);
  if (command.auth_stoken) addText(object, "auth_stoken", *command.auth_stoken);
  if (command.auth_ptoken) addText(object, "auth_ptoken", *command.auth_ptoken);
}

}  // namespace

std::optional<std::string> commandLine(const dlcrequest& command) {
  const auto root = npcommon::createJsonObj();
  // Called only from cases of the switch that have a name, so kUnknown, which is -1, never serves
  // as an index.
  const auto object = [&] {
    return cJSON_AddObjectToObject(root.get(), kCommandNames[command.kind]);
  };
  const auto arrayOfOne = [&] {
    return appendObject(cJSON_AddArrayToObject(root.get(), kCommandNames[command.kind]));
  };

  switch (command.kind) {
    case dlcrequest::kAdd:
      fillAdd(arrayOfOne(), command);
      break;
    case dlcrequest::kDelete:
    case dlcrequest::kStart:
    case dlcrequest::kPause:
      fillTaskCommand(arrayOfOne(), command);
      break;
    case dlcrequest::kOrder:
      // The ids go in as they are: 3,1,2 becomes [3,1,2]. Nothing here checks them;
      // dlcimpl::request drops the line when reorder refuses the list.
      return R"({"order":{"seq" : [)" + command.url + "]}}";
    case dlcrequest::kSetMaxConcurrentTasks:
    case dlcrequest::kSetMaxDlSpeed:
      addText(object(), "n", command.value);
      break;
    case dlcrequest::kConnect:
      addText(object(), "time_stamp", command.time_stamp);
      break;
    case dlcrequest::kRefreshAuthInfo:
      fillTokens(arrayOfOne(), command);
      break;
    case dlcrequest::kAdditionParam:
      addText(object(), "addition_param", command.addition_param);
      break;
    default:
      return {};
  }
  std::string line;
  npcommon::json_tree_to_string(root.get(), line, false);
  return line;
}

dlcrequest::Kind kindOfCommand(const std::string& name) {
  const auto found = std::ranges::find(kCommandNames, name);
  // Without this check an unknown name would give the position past the end, 12, which is no kind.
  if (found == kCommandNames.end()) return dlcrequest::kUnknown;
  return static_cast<dlcrequest::Kind>(found - kCommandNames.begin());
}

}  // namespace xo::svc::dlcontroller
