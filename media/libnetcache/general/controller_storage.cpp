// CMVGeneralLoadController: slices in the disk cache and in local files.

#include <utility>

#include "media/libnetcache/extcache/file_system.h"
#include "media/libnetcache/general/controller_log.h"
#include "media/libnetcache/general/local_slice.h"
#include "media/libnetcache/general/mv_general_load_controller.h"
#include "media/libnetcache/tools/mv_error.h"

namespace {
constexpr int32_t kImportance = 1;  // of a stored slice

bool LocalFailure(const char* reason, const std::string& url) {
  kSliceLog.log(LOG_ERROR, "CMVGeneralLoadController::loadDataFromExtCache() %s [%s]", reason,
                url.c_str());
  return false;
}
}  // namespace

// -1 when the slice must be downloaded; 0 when it is there now, or has failed for good.
int32_t CMVGeneralLoadController::loadDataFromExtCache(const MVSliceRef& unit) {
  if (!unit->isLocal && !loadStored(*unit)) return -1;
  const bool loaded = !unit->isLocal || loadLocal(unit);
  // Also one that has failed: the reader must meet the error, and not the next slice.
  if (unit->cacheFlag == MVSliceUnit::kMemory) queueParcel(unit);
  if (!loaded) {
    failSlice(*unit, MVERR_FILE_IO);
    return 0;
  }

  if (std::exchange(mReportExternalLoad, false)) {
    MVMessage entries;
    entries.setInt32("result", 1);
    notifyInfo(MV_INFO_PRELOAD_RESULT, std::move(entries));
    kSliceLog.log(LOG_INFO, "Report EXTLOAD MSG");
  }
  const int64_t size = unit->payload.progress().size;
  mContext->players->addBytesFrom(playerId(), MVPlayerStatistics::kStorage, size);
  if (unit->status == MVSliceUnit::kFinished) return 0;

  MVMessage sized(MV_NOTICE_SLICE_SIZE);
  sized.setInt64("chunk_file_size", size);
  sized.setInt32("load from external", 1);
  sized.setInt32("chunk_id", unit->sliceId);
  notify(sized.msgCode, sized);
  reportSliceStart(unit->sliceId, unit->url.get());
  onDownloadComplete(unit, sized);
  return 0;
}

bool CMVGeneralLoadController::loadStored(MVSliceUnit& unit) {
  // A slice that has begun over the network goes on there: the reader may be in it.
  if (mNoVid || unit.payload.progress().allocated) return false;
  std::vector<uint8_t> bytes;
  if (!mContext->storage.loadBuffer(unit.vidKey, unit.fileId, unit.sliceId, bytes)) {
    kSliceLog.log(LOG_INFO, "loadDataFromExtCache load failure");
    return false;
  }
  kSliceLog.log(LOG_INFO, "loadDataFromExtCache vid(%s), file_id(%s), chunk_id(%d), size(%zu)",
                unit.vidKey.c_str(), unit.fileId.c_str(), unit.sliceId, bytes.size());
  if (bytes.empty()) return false;
  unit.payload.adopt(std::move(bytes));
  return true;
}

bool CMVGeneralLoadController::loadLocal(const MVSliceRef& unit) {
  const std::string url = unit->url.get();
  SlicePayload& payload = unit->payload;
  payload.clear();
  const int64_t size = readLocalUrl(url, payload, [&] {
    if (unit->cacheFlag == MVSliceUnit::kMemory) queueParcel(unit);
  });
  if (size > 0 && !payload.progress().isWhole()) return LocalFailure("not read all data", url);
  if (size == 0) {
    LocalFailure("read data failed", url);
    std::vector<uint8_t> bytes = readLocalUrlAsStream(url);
    if (bytes.empty()) return LocalFailure("read data failed by old func", url);
    payload.adopt(std::move(bytes));
  }
  kSliceLog.log(LOG_INFO, "loadDataFromExtCache is local url(%" PRId64 ", %s, [%p])",
                payload.progress().size, url.c_str(), payload.address());
  return true;
}

// Its transfer must have ended.
void CMVGeneralLoadController::store(const MVSliceUnit& unit) {
  if (mNoVid || !unit.payload.progress().isWhole()) return;
  mContext->storage.saveBuffer(unit.vidKey, unit.fileId, unit.sliceId, unit.payload.bytes(),
                               kImportance);
}

void CMVGeneralLoadController::setStreamType(const std::string& type) {
  mStreamType.set(type);
  MVMessage entries;
  entries.setInt32("needDoScan", 1);
  entries.setString("streamtypecode", type);
  post(MV_SLICE_SCAN, std::move(entries));
}

// The folder is looked through once; later slices are only added to the list.
void CMVGeneralLoadController::requestScan(const MVSliceUnit& unit) {
  const std::string type = mStreamType.get();
  if (!type.empty() && type != unit.vidKey) return;
  MVMessage entries;
  entries.setInt32("needDoScan", type.empty() && mCachedFiles.empty());
  entries.setString("streamtypecode", unit.vidKey);
  entries.setInt32("sliceid", unit.sliceId);
  post(MV_SLICE_SCAN, std::move(entries));
}

void CMVGeneralLoadController::scanExternalStorage(const MVMessage& message) {
  if (message.int32Or("needDoScan", 1) != 0) {
    const std::string home = mContext->config.getString("external_cache_path");
    const std::string type = message.stringOr("streamtypecode");
    if (home.empty()) return;
    mCachedFiles = is_cache_name(type) ? mv_list_dir_files(home + "/using/" + type) : "";
  } else {
    mCachedFiles += "," + std::to_string(int64_t{message.int32Or("sliceid", 0)} + 1);
  }
  MVMessage entries;
  entries.setString("cached_files", mCachedFiles);
  notify(MV_NOTICE_CACHED_FILES, std::move(entries));
}
