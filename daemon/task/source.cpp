#include "daemon/task/source.h"

#include <unistd.h>

#include <filesystem>
#include <optional>

#include "common/osal/product_folders.h"
#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/files.h"
#include "common/xo/util/paths.h"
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

// A destination that begins with "./" keeps its segments beside it. Those of others lie beside the
// program, or in the cache folder when it is installed where users can't write.
std::string temp_base(const std::string& destinationFolder) {
  std::error_code ignored;
  if (std::filesystem::is_directory(destinationFolder.substr(0, 2), ignored)) {
    return destinationFolder;
  }
  const std::string beside = xo::utils::get_executable_image_path();
  return access(beside.c_str(), W_OK) == 0 ? beside : FolderPath(ProductFolder::kCache).string();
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
  if (temp_folder().empty() && choose_temp_folder(path) < 0) return -1;
  replace_store_name(path);
  return 0;
}

void source::replace_store_name(const std::string& path) {
  std::lock_guard lock(mTextLock);
  mStoreName = path;
}

int source::choose_temp_folder(const std::string& storeName) {
  size_t separator = storeName.rfind('/');
  if (separator == std::string::npos) separator = storeName.rfind('\\');
  if (separator == std::string::npos) return 0;
  if (separator == 0) return -1;

  const std::string folder =
      xo::utils::combine_path_name(temp_base(storeName.substr(0, separator + 1)), "temp");
  temp_folder(folder);
  xo::utils::ensure_directory_path(folder);
  logger().log(LM_INFO, "[INFO][source::store_name] temp_folder_ = %s\n", folder.c_str());
  return 0;
}

void source::timestamp(int selector, int64_t seconds) {
  if (selector == 0) mStartTime = seconds;
}

}  // namespace mxget
