#include "media/streams/extractor/preload_context.h"

#include <fstream>
#include <map>
#include <utility>

#include "media/m3u/playlist_url.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/extractor/hls_extractor.h"

namespace {
constexpr size_t kMostContexts = 11;
constexpr std::chrono::milliseconds kLongestWait{3500};

struct Contexts {
  CMutex lock;
  std::map<uint64_t, sp<HlsPreloadContext>> byHash;
};

// Never destroyed: a context may still be at work when the process ends.
Contexts& AllContexts() {
  static auto* const contexts = new Contexts;
  return *contexts;
}

uint64_t HashOf(const std::string& path) { return MurmurHash64B(path.data(), path.size()); }

int32_t Failed(const char* operation, int32_t result = ME_FAILED,
               std::source_location at = std::source_location::current()) {
  ZudLogPrint(LOG_WARNING, kHlsTag, " %s failed! LINE:%d", operation, static_cast<int>(at.line()));
  return result;
}

std::optional<HlsPreloadContext::Prepared> ReadPlaylist(const std::string& path, int64_t startMs) {
  const std::string base = kLocalContentSentinel + path;
  HlsPreloadContext::Prepared read{.playlist = std::make_shared<Playlist>(base.c_str())};
  std::ifstream file(path, std::ios::binary);
  int32_t result = M3U_NEED_MORE;
  for (char block[4096]; result == M3U_NEED_MORE && file.read(block, sizeof block).gcount() > 0;) {
    ZudLogPrint(LOG_VERBOSE, kHlsTag, " addPreloadContext, read:%ld, offset:%zu", file.gcount(),
                read.text.size());
    read.text.append(block, file.gcount());
    result = read.playlist->parseLines(block, file.gcount(), false);
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, " addPreloadContext, read data over%s!",
              file.eof() ? " eof" : "");
  if (result != M3U_OK || read.playlist->isVariantPlaylist()) return std::nullopt;

  const int64_t startUs = MillisToMicros(startMs);
  const int32_t index = findStartSegment(startUs, SEEK_HOLDING_SEGMENT, *read.playlist);
  ZudLogPrint(LOG_INFO, kHlsTag, " preFindStartSegment, startUs:%ld, index:%d, mode:%d", startUs,
              index, SEEK_HOLDING_SEGMENT);
  const std::optional<Segment> start = SegmentAt(*read.playlist, index);
  if (!start) return std::nullopt;
  ZudLogPrint(LOG_INFO, kHlsTag, " addPreloadContext, index:%d, uri:%s. dur:%ld", index,
              LogText(start->uri).c_str(), start->durationUs);
  read.start = *start;
  return read;
}
}  // namespace

sp<CPeriodSource> AddPeriodSource(const SourceOptions& options) {
  CDataSourceManager* const manager = CDataSourceManager::GetInstance();
  return std::dynamic_pointer_cast<CPeriodSource>(
      manager->GetDataSource(manager->AddDataSource(CPeriodSource::kUrl, &options)));
}

void RemovePeriodSource(const sp<CPeriodSource>& source) {
  if (!source) return;
  source->Close();
  CDataSourceManager::GetInstance()->DelDataSource(source->GetId());
}

int32_t HlsExtractor::addPreloadContext(const char* path, int64_t startMs) {
  if (!path) return Failed("addPreloadContext", ME_BAD_PARAM);
  ZudLogPrint(LOG_INFO, kHlsTag, " addPreloadContext start. %ld,%s", startMs,
              LogText(path).c_str());
  const int32_t result = HlsPreloadContext::Add(path, startMs);
  ZudLogPrint(LOG_INFO, kHlsTag, " addPreloadContext done. ret:%d", result);
  return result;
}

int32_t HlsExtractor::closePreloadContext(const char* path) {
  if (!path) return Failed("closePreloadContext", ME_BAD_PARAM);
  ZudLogPrint(LOG_INFO, kHlsTag, " closePreloadContext start. source:%s", LogText(path).c_str());
  if (const sp<HlsPreloadContext> context = HlsPreloadContext::Find(path);
      context && context->takenOver)
    ZudLogPrint(LOG_INFO, kHlsTag, " closePreloadContext alreay start, close by player.");
  else
    HlsPreloadContext::Remove(path);
  ZudLogPrint(LOG_INFO, kHlsTag, " closePreloadContext done. ");
  return ME_OK;
}

int32_t HlsExtractor::closeAllPreloadContext() {
  HlsPreloadContext::RemoveAll();
  ZudLogPrint(LOG_INFO, kHlsTag, " closeAllPreloadContext done.");
  return ME_OK;
}

bool HlsExtractor::IsPreloadedUrl(const std::string& path) {
  return IsLocalUrl(path) && HlsPreloadContext::Find(path);
}

int32_t HlsPreloadContext::Add(const std::string& path, int64_t startMs) {
  constexpr const char* kOperation = "addPreloadContext";
  if (path.find("m3u8") == path.npos || !IsLocalUrl(path) || Find(path)) return Failed(kOperation);
  std::optional<Prepared> read = ReadPlaylist(path, startMs);
  if (!read) return Failed(kOperation);

  const auto context = std::make_shared<HlsPreloadContext>(std::move(*read));
  Contexts& all = AllContexts();
  const std::scoped_lock lock(all.lock);
  if (all.byHash.size() >= kMostContexts || all.byHash.contains(HashOf(path)))
    return Failed(kOperation);
  ZudLogPrint(LOG_INFO, kHlsTag, " preLoadSourceContext, hash:%lu,%p,%s", HashOf(path),
              Address(context), LogText(path).c_str());
  if (CLightThread::Create("preLoadSourceContext",
                           [context] { context->preRunDownloadingWork(); }) != ME_OK)
    return Failed(kOperation);
  all.byHash[HashOf(path)] = context;
  return ME_OK;
}

sp<HlsPreloadContext> HlsPreloadContext::Find(const std::string& path) {
  Contexts& all = AllContexts();
  const std::scoped_lock lock(all.lock);
  const auto found = all.byHash.find(HashOf(path));
  return found == all.byHash.end() ? nullptr : found->second;
}

void HlsPreloadContext::Remove(const std::string& path) {
  std::unique_lock lock(AllContexts().lock);
  const auto entry = AllContexts().byHash.extract(HashOf(path));
  lock.unlock();
  if (entry) entry.mapped()->Destroy();
}

void HlsPreloadContext::RemoveAll() {
  std::unique_lock lock(AllContexts().lock);
  const auto removed = std::exchange(AllContexts().byHash, {});
  lock.unlock();
  ZudLogPrint(LOG_INFO, kHlsTag, " closeAllPreloadContext start. size:%zu", removed.size());
  for (const auto& [hash, context] : removed) context->Destroy();
}

void HlsPreloadContext::preRunDownloadingWork() {
  const std::scoped_lock work(mWorkLock);
  if (!mbCancelled) mPrepared.source = preCreatePeriodSource();
  const bool ready = mPrepared.source && !mbCancelled && preStartPeriodSource();
  if (!ready) {
    Failed("preRunDownloadingWork");
    Release();
  }
  ZudLogPrint(LOG_INFO, kHlsTag, " preRunDownloadingWork done. %p,%p", Address(mPrepared.source),
              Address(mPrepared.parser));
  const std::scoped_lock wait(mWaitLock);
  mState = ready ? State::kReady : State::kFailed;
  mReady.SignalAll();
}

sp<CPeriodSource> HlsPreloadContext::preCreatePeriodSource() const {
  const Segment& start = mPrepared.start;
  ZudLogPrint(LOG_INFO, kHlsTag, " preCreatePeriodSource start, %s", LogText(start.uri).c_str());
  // Nobody appends to it, so it ends with its segment: else the demuxer would wait for more.
  const sp<CPeriodSource> source =
      AddPeriodSource({{"max_segment_no", std::to_string(start.number)},
                       {"msg_process_async", "1"},
                       {"is_live", "0"},
                       {"PeroidSource Index", std::to_string(start.period)},
                       {"start Ms", std::to_string(start.startMs)},
                       {"url_type", "2"},
                       {"playlist_id", "-1"}});
  if (source) {
    source->SetUrl(EncodeMvsScheme(AddPcdnFlag(start.uri, PCDN_START), start.number, 0, false),
                   start.number);
    source->SetEosType(1);
  }
  if (!source || source->Open(false) < 0) {
    Failed("preCreatePeriodSource");
    RemovePeriodSource(source);
    return nullptr;
  }
  ZudLogPrint(LOG_INFO, kHlsTag, " preCreatePeriodSource done! source:%p", Address(source));
  return source;
}

bool HlsPreloadContext::preStartPeriodSource() {
  ZudLogPrint(LOG_INFO, kHlsTag, " preStartPeriodSource start");
  mPrepared.parser = CFFmpegStreamParser::Create(mPrepared.source, nullptr, PARSER_PRELOAD);
  const int32_t result = mPrepared.parser->Open(true);
  ZudLogPrint(LOG_INFO, kHlsTag, " preStartPeriodSource ret:%d, sourceId:%d, source:%p, parser:%p",
              result, mPrepared.source->GetId(), Address(mPrepared.source),
              Address(mPrepared.parser));
  if (result != ME_OK) return Failed("preStartPeriodSource") == ME_OK;
  ZudLogPrint(LOG_INFO, kHlsTag, " preStartPeriodSource done.");
  return true;
}

std::optional<HlsPreloadContext::Prepared> HlsPreloadContext::Take() {
  std::unique_lock wait(mWaitLock);
  mReady.WaitRelative(wait, kLongestWait, [this] { return mState != State::kPreparing; });
  if (mState != State::kReady) return std::nullopt;
  wait.unlock();
  const std::scoped_lock work(mWorkLock);
  if (!mPrepared.parser) return std::nullopt;
  return std::exchange(mPrepared, {});
}

void HlsPreloadContext::Destroy() {
  const CThread::NoExit cleanUp;
  mbCancelled = true;
  const std::scoped_lock work(mWorkLock);
  Release();
}

void HlsPreloadContext::Release() {
  if (mPrepared.parser) mPrepared.parser->Close();
  RemovePeriodSource(mPrepared.source);
  mPrepared = {};
}
