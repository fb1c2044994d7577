// The lines that a task writes for the application: daemon_lines.h describes them. Members keep the
// order in which they are added.

#include <utility>

#include "common/osal/number_text.h"
#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/json.h"
#include "daemon/task/download_context.h"

namespace mxget {
namespace {

using namespace xo::common;

using Json = std::shared_ptr<cJSON>;

void add(cJSON* object, const char* name, const std::string& text) {
  cJSON_AddStringToObject(object, name, text.c_str());
}

void add(cJSON* object, const char* name, double number) {
  cJSON_AddNumberToObject(object, name, number);
}

cJSON* object_of_task(cJSON** node, uint64_t id) {
  if (!*node) *node = cJSON_CreateObject();
  add(*node, "tid", std::to_string(id));
  return *node;
}

// Adds an array of one object to the line, and returns the object for a builder to fill.
cJSON* add_entry(const Json& line, const char* name) {
  cJSON* const entry = cJSON_CreateObject();
  cJSON_AddItemToArray(cJSON_AddArrayToObject(line.get(), name), entry);
  return entry;
}

void write(const Json& line, Log_Priority priority) {
  std::string text;
  npcommon::json_tree_to_string(line.get(), text, false);
  logger().log(priority, "%s\n", text.c_str());
}

}  // namespace

int download_context::status_info(cJSON** node) const {
  add(object_of_task(node, mId), "st", status_string());
  return 0;
}

int download_context::progress_info(cJSON** node) {
  std::lock_guard lock(mLock);
  const int64_t offset = mSource ? mSource->get_download_offset() : 0;
  cJSON* const object = object_of_task(node, mId);
  add(object, "ts", std::to_string(mSource ? mSource->get_total_bytes() : 0));
  add(object, "ds", std::to_string(offset));
  add(object, "dlspeed", static_cast<int32_t>(offset - std::exchange(mLastOffset, offset)));
  return 0;
}

int download_context::simple_info(cJSON** node) const {
  const source* const from = mSource.get();
  cJSON* const object = object_of_task(node, mId);
  add(object, "ts", std::to_string(from ? from->get_total_bytes() : 0));
  add(object, "suffix", from ? from->desired_quality() : "unknown");
  add(object, "td", GeneralText(from ? from->get_seg_info().duration : 0, 9));
  add(object, "sn", from ? xo::utils::urlencode(from->store_name(), false) : "");
  add(object, "starttime", static_cast<double>(from ? from->timestamp(0) : 0));
  return 0;
}

int download_context::cache_info(cJSON** node) const {
  if (!*node) *node = cJSON_CreateArray();
  std::lock_guard lock(mLock);
  std::vector<std::string> files;
  if (mSource) mSource->get_cache_name(files);
  for (const std::string& file : files) {
    cJSON* const object = cJSON_CreateObject();
    add(object, "cache", file);
    add(object, "cacheid", std::to_string(mId));
    cJSON_AddItemToArray(*node, object);
  }
  return 0;
}

int download_context::error_info(cJSON** node, const std::string& description) const {
  cJSON* const object = object_of_task(node, mId);
  add(object, "eclo", mErrorCode);
  add(object, "desc", description);
  return 0;
}

int download_context::connect_info(cJSON** node, int itype, const std::string& address,
                                   const step_result& result) const {
  cJSON* const object = object_of_task(node, mId);
  add(object, "itype", itype);
  add(object, "addr", address);
  add(object, "bconnect", result.bconnect);
  if (result.refused) add(object, "refused", 1);
  if (result.status != 0) add(object, "status", result.status);
  return 0;
}

void download_context::print_info() {
  std::lock_guard lock(mLock);
  const Json line = npcommon::createJsonObj();
  cJSON* node = add_entry(line, "stn");
  status_info(&node);
  node = add_entry(line, "pgn");
  progress_info(&node);
  node = add_entry(line, "info");
  simple_info(&node);
  node = cJSON_AddArrayToObject(line.get(), "cache");
  cache_info(&node);
  write(line, LM_STDOUT_ONLY | LM_RAW | LM_INFO);
}

void download_context::notify_error(const std::string& description) {
  mErrorReported = true;
  const Json line = npcommon::createJsonObj();
  cJSON* node = add_entry(line, "err");
  error_info(&node, description);
  write(line, LM_RAW);
}

void download_context::notify_connect(int itype, const std::string& address,
                                      const step_result& result) {
  {
    std::lock_guard lock(mConnectionLock);
    const std::tuple step(itype, address, result);
    if (std::exchange(mLastConnect, step) == step) return;
  }
  const Json line = npcommon::createJsonObj();
  cJSON* node = add_entry(line, "connect");
  connect_info(&node, itype, address, result);
  write(line, LM_RAW);
}

}  // namespace mxget
