#include "daemon/task/source.h"

#include <optional>

#include "common/xo/runtime/log_manager.h"
#include "daemon/task/download_context.h"
#include "daemon/task/task_codes.h"

namespace mxget {
namespace {

using namespace xo::common;

std::optional<task_host::source_kind> kind_of(const std::string& url) {
  if (url.find(mv_resource_protocol_scheme) != std::string::npos) {
    return task_host::source_kind::main_service;
  }
  if (url.find(pn_resource_protcol_scheme) != std::string::npos) {
    return task_host::source_kind::sister_service;
  }
  return std::nullopt;
}

}  // namespace

const std::map<std::string, int> definition_lut = {{"flv", 0}, {"mp4", 1}, {"hd2", 2}, {"hd3", 3},
                                                   {"5", 2},   {"4", 1},   {"3", 1}};

int stream_type_to_mv_definition(const std::string& streamType) {
  const auto found = definition_lut.find(streamType);
  return found == definition_lut.end() ? 0 : found->second;
}

source* source::create_source(const std::shared_ptr<download_context>& task, const std::string& url,
                              bool encrypt, std::shared_ptr<source>& out) {
  const auto kind = kind_of(url);
  if (!kind) return nullptr;
  out = task->host().make_source(*kind);
  out->mEncrypt = encrypt;
  out->mResourceName = url;
  out->mTask = task;
  out->mHost = &task->host();
  return out.get();
}

int source::read(char*, int, int& got) {
  got = 0;
  return 0;
}

int source::fsize(int64_t& size) const {
  size = 0;
  return 0;
}

int source::ftell(int64_t& position) const {
  position = 0;
  return 0;
}

void source::overwrite_existing_destfile(const std::string& text) {
  if (text == "true" || text == "1" || text == "t") mOverwrite = true;
  if (text == "false" || text == "0" || text == "f") mOverwrite = false;
}

void source::desired_quality(const std::string& quality) {
  std::lock_guard lock(mTextLock);
  mDesiredQuality = quality;
}

std::string source::desired_quality() const {
  std::lock_guard lock(mTextLock);
  return mDesiredQuality;
}

std::string source::temp_folder() const {
  std::lock_guard lock(mTextLock);
  return mTempFolder;
}

void source::temp_folder(const std::string& path) {
  std::lock_guard lock(mTextLock);
  mTempFolder = path;
}

std::string source::store_name() const {
  std::lock_guard lock(mTextLock);
  return mStoreName;
}

int source::store_name(const std::string& path) {
  logger().log(LM_INFO, "[INFO][source::store_name] filepath s = %s\n", path.c_str());
  if (path.empty()) return kInvalidArgument;
  replace_store_name(path);
  return 0;
}

void source::replace_store_name(const std::string& path) {
  std::lock_guard lock(mTextLock);
  mStoreName = path;
}

void source::timestamp(int selector, int64_t seconds) {
  if (selector == 0) mStartTime = seconds;
}

}  // namespace mxget
