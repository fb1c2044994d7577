#include "daemon/control/command_render.h"

#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/json.h"
#include "common/xo/util/text.h"
#include "daemon/control/mxget_gctx.h"

namespace mxget {

using namespace xo::common;

int command_render::init(std::vector<std::string>&) {
  if (state() != FINISHED) return -1;
  state(INITIALIZING);
  name("command_render");
  state(INITIALIZED);
  return 0;
}

int command_render::start() {
  for (const char* word : {"help", "module"}) {
    register_command(word, std::bind_front(&command_render::handle_command, this));
  }
  for (const char* word :
       {"add", "delete", "start", "pause", "order", "set_max_concurrent_tasks", "set_max_dl_speed",
        "set_max_concurrent_download_segs", "exit", "dump"}) {
    register_command(
        word, std::bind_front(&mxget_gctx::handle_command, Singleton<mxget_gctx>::instance()));
  }
  if (state() != INITIALIZED) return -1;
  state(STARTED);
  return 0;
}

int command_render::stop() {
  if (state() == RUNNING) state(STOPPING);
  return 0;
}

int command_render::fini() {
  state(FINISHED);
  return 0;
}

void command_render::register_command(const std::string& word, handler action) {
  const std::scoped_lock lock(mLock);
  mHandlers.emplace(word, std::move(action));
}

command_render::handler command_render::find(const std::string& word) const {
  const std::scoped_lock lock(mLock);
  const auto found = mHandlers.find(word);
  return found == mHandlers.end() ? nullptr : found->second;
}

int command_render::handle(const std::string& line, std::ostringstream& out) {
  if (line.starts_with('{') || line.starts_with('[')) return handle_json(line, out);
  std::vector<std::string> words;
  xo::utils::split(line, words, " \t");
  if (const handler action = words.empty() ? nullptr : find(words.front())) {
    action(words, out);
    return 0;
  }
  out << "unkown command, type 'help' command for all supported now.\n";
  return words.empty() ? -1 : 0;
}

int command_render::handle_json(const std::string& line, std::ostringstream& out) {
  cJSON* reply = nullptr;
  handle_command_in_json(line, &reply);
  const std::unique_ptr<cJSON, void (*)(cJSON*)> owner(reply, cJSON_Delete);
  return npcommon::json_tree_to_string_stream(reply, out, false);
}

int command_render::handle_command_in_json(const std::string& line, cJSON** reply) {
  const auto request = npcommon::parseJson(line);
  if (!reply || !request) return -1;
  return Singleton<mxget_gctx>::instance()->handle_command_in_json(request.get(), reply);
}

// Not into the log file: a reply repeats its URL, password and all.
int command_render::handle_result(std::ostringstream& out) {
  logger().log(LM_RAW | LM_STDOUT_ONLY, "%s\n", out.str().c_str());
  return 0;
}

int command_render::handle_command(std::vector<std::string>& words, std::ostringstream& out) {
  if (words.size() == 1 && words[0] == "help") list_commands(out);
  if (!words.empty() && words[0] == "module") {
    const int level = words.size() > 2 ? xo::utils::from_string<int>(words[2]) : 0;
    Singleton<Module_Manager>::instance()->dump(out, words.size() > 1 ? words[1].c_str() : nullptr,
                                                level);
  }
  return -1;
}

void command_render::list_commands(std::ostringstream& out) const {
  const std::scoped_lock lock(mLock);
  out << "allowed commands:\n\n";
  for (const auto& [word, action] : mHandlers) out << word << '\n';
  out << '\n';
}

}  // namespace mxget
