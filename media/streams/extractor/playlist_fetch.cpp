// From a URL to a parsed playlist.

#include <filesystem>
#include <fstream>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/whole_file.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_download_error.h"
#include "media/m3u/playlist_url.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/extractor/preload_context.h"

namespace {
constexpr int32_t kAttempts = 5;
constexpr size_t kChunkSize = 4096;
constexpr size_t kLargestPlaylist = 16 << 20;
constexpr std::chrono::milliseconds kPoll{1};

sp<Playlist> Parse(const char* base, const std::string& text) {
  return std::make_shared<Playlist>(base, text.data(), text.size());
}

std::string LocalPath(const std::string& url) {
  return hasLocalContentSentinel(url) ? localPathOf(url) : url;
}

// One of a playlist is read whole into memory, and a viewer's own may name a film of any size.
bool FitsIntoMemory(const std::string& url) {
  constexpr uintmax_t kLargest = 64 << 20;
  std::error_code error;
  const uintmax_t size = std::filesystem::file_size(LocalPath(url), error);
  return error || size <= kLargest;
}

// With its folder, as a list on disk mostly names the files beside it.
std::string LocalBase(const std::string& url) { return kLocalContentSentinel + LocalPath(url); }
}  // namespace

HlsExtractor::Fetched HlsExtractor::FetchWithRetries(const std::string& uri, Fetch kind,
                                                     const char* caller, bool isContent,
                                                     std::optional<int32_t> gear) {
  Fetched fetched;
  int32_t failures = 0;
  MVRetryPause pause;
  while (!(fetched = fetchPlaylist(uri, kind, isContent)).playlist) {
    // For a server that doesn't answer, the cache has waited.
    const bool givesUp =
        IsAbandoned() || fetched.error == HLS_NOT_FOR_US || fetched.error == MVERR_HTTP_TIMEOUT;
    const auto level = givesUp ? LOG_INFO : LOG_ERROR;
    if (gear)
      ZudLogReport(level, kHlsTag, "%s failed[%d],try again[%d]!", caller, *gear, failures);
    else
      ZudLogReport(level, kHlsTag, "%s failed!", caller);
    if (++failures == kAttempts || givesUp) break;
    if (!mv_is_passing_answer(fetched.error, false)) continue;
    for (pause.begin(); !pause.isOver() && !IsAbandoned();) CThread::Sleep(kPoll);
  }
  if (gear)
    ZudLogPrint(LOG_INFO, kHlsTag, "%s over[%d,retry%d]!", caller, *gear, failures);
  else
    ZudLogPrint(LOG_INFO, kHlsTag, "%s over[%d]!", caller, failures);
  return fetched;
}

HlsExtractor::Fetched HlsExtractor::fetchPlaylist(const std::string& uri, Fetch kind,
                                                  bool isContent) {
  const HlsTrace trace(this, __func__);
  const int64_t began = SteadyMs();
  const bool local = IsLocalUrl(uri);
  Fetched fetched;
  if (!local && isContent) {
    ZudLogPrint(LOG_INFO, kHlsTag, "use m3u8 content directly!");
    fetched = {Parse("m3u8://", uri), uri};
  } else if (const int32_t error = fetchDatasync(uri, kind, &fetched);
             error == HLS_NOT_FOR_US || (error != 0 && !local)) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "HlsExtractor::fetch and parse m3u8 data from %s failed!",
                LogText(uri).c_str());
    return {.error = error};
  } else if (error != 0) {
    ZudLogPrint(LOG_WARNING, kHlsTag,
                "HlsExtractor::fetch and parse local m3u8 data from %s failed! try read whole ",
                LogText(uri).c_str());
    fetched.text = readLocalUrl(LocalPath(uri));
    fetched.playlist = Parse(LocalBase(uri).c_str(), fetched.text);
  } else if (mTimes.firstPlaylistData == 0) {
    mTimes.firstPlaylistData = SteadyMs() - began;
  }
  if (fetched.playlist->size() == 0 || fetched.playlist->initCheck() != M3U_OK)
    return {.error = -1};
  // With the address: the variants' lists may read alike and name their segments relative to it.
  const std::string identity = uri + '\n' + fetched.text;
  fetched.hash = MurmurHash64B(identity.data(), identity.size());
  ZudLogPrint(LOG_DEBUG, kHlsTag, "fetchPlaylist data done:  hash:%lu,  buffer size:%zu",
              fetched.hash, fetched.text.size());
  return fetched;
}

std::string HlsExtractor::readLocalUrl(const std::string& path) {
  std::optional<std::string> text = ReadWholeFile(path);
  if (!text)
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::readLocalUrl from %s failed!",
                LogText(path).c_str());
  return text.value_or("");
}

int32_t HlsExtractor::fetchDatasync(const std::string& url, Fetch kind, Fetched* fetched) {
  if (kind == Fetch::kStart && !std::exchange(mbTriedPreload, true) &&
      attachPreloadSource(fetched) == ME_OK)
    return ME_OK;
  if (IsLocalUrl(url)) {
    ZudLogPrint(LOG_INFO, kHlsTag, "%s is local url", LogText(url).c_str());
    mConcurrencyTask = 1;
    std::ifstream file(LocalPath(url), std::ios::binary);
    if (!file) {
      ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::fetchDatasync() Open local m3u8 failed (%s)",
                  LogText(url).c_str());
      return HLS_PLAYLIST_NOT_OPENED;
    }
    fetched->playlist = std::make_shared<Playlist>(LocalBase(url).c_str());
    const auto read = [&](std::span<uint8_t> chunk) -> int32_t {
      const int32_t count = file.read(reinterpret_cast<char*>(chunk.data()), chunk.size()).gcount();
      if (file.eof())
        ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::fetchDatasync(),read data over%s!",
                    count > 0 ? " eof" : "");
      return count;
    };
    return ReadChunks(read, false, kind, fetched);
  }

  const sp<CPeriodSource> source = createPeriodSource(url, -1, {{"url_type", "1"}});
  if (!source) return -1;
  source->SetReaderInterruptCallback(
      {[](void* self) -> int { return static_cast<HlsExtractor*>(self)->IsAbandoned(); }, this});
  int32_t result = source->Open(false);
  if (result < 0) {
    // What the server has answered tells more.
    if (mv_error_to_player_code(result, HLS_PLAYLIST_NOT_OPENED) == 0)
      result = HLS_PLAYLIST_NOT_OPENED;
    ZudLogPrint(LOG_WARNING, kHlsTag,
                "HlsExtractor::fetchDatasync() Open peroidSource m3u8 failed (%s)",
                LogText(url).c_str());
  } else {
    const auto read = [&](std::span<uint8_t> chunk) {
      const int32_t count = source->ReadAt(0, chunk.data(), chunk.size());
      if (fetched->playlist || count == AVERROR(EAGAIN)) return count;
      // With the first bytes all redirects have been followed.
      AMessage info;
      AString base(url.c_str());
      source->GetReaderInfo(&info);
      info.findString("effective_url", &base);
      fetched->playlist = std::make_shared<Playlist>(base.c_str());
      return count;
    };
    result = ReadChunks(read, true, kind, fetched);
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "fetchDatasync():Close CPeriodSource[%p].", Address(source));
  RemovePeriodSource(source);
  return result;
}

int32_t HlsExtractor::ReadChunks(const std::function<int32_t(std::span<uint8_t>)>& read,
                                 bool remote, Fetch kind, Fetched* fetched) {
  const int64_t requested = SteadyMs();
  const bool mayStart = kind == Fetch::kStart && !mbLive;
  for (uint8_t chunk[kChunkSize]; !IsAbandoned();) {
    const int32_t count = read(chunk);
    if (count == 0 || count == AVERROR_EOF) {
      ZudLogPrint(LOG_DEBUG, kHlsTag, "%s, read list data end!", "fetchDatasync");
      if (const int32_t result = TakeChunk("\n", remote, fetched); result != M3U_NEED_MORE)
        return result;
      const int32_t result = fetched->playlist->parseLines("", 0, mbLive);
      // Segments without an end are a live list, of which nobody told.
      const bool live = result == M3U_NEED_MORE && fetched->playlist->size() > 0;
      return live && remote && mayStart ? int32_t{HLS_NOT_FOR_US} : result;
    }
    if (count == AVERROR(EAGAIN)) {
      CThread::Sleep(kPoll);
    } else if (count < 0) {
      ZudLogPrint(LOG_WARNING, kHlsTag, "read error when fetch playlist. error_code(%d)", count);
      return count;
    } else {
      const int32_t result =
          TakeChunk({reinterpret_cast<char*>(chunk), size_t(count)}, remote, fetched);
      if (result == HLS_NOT_FOR_US) return result;
      if (fetched->playlist->isVariantPlaylist() && result != HLS_PLAYLIST_MALFORMED) continue;
      if (result != M3U_NEED_MORE) return result;
      if (mayStart) TryPrePlay(*fetched->playlist, requested);
    }
    if (mayStart && fetched->playlist) updateURLDirect(*fetched->playlist);
  }
  return AVERROR_EXIT;
}

int32_t HlsExtractor::TakeChunk(std::string_view chunk, bool remote, Fetched* fetched) {
  ZudLogPrint(LOG_VERBOSE, kHlsTag, "fetchDatasync() read offset: %zu", fetched->text.size());
  Playlist& playlist = *fetched->playlist;
  const size_t known = playlist.size();
  fetched->text += chunk;
  const int32_t result = playlist.parseLines(chunk.data(), chunk.size(), false);
  bool sound =
      (result == M3U_OK || result == M3U_NEED_MORE) && fetched->text.size() <= kLargestPlaylist;
  bool isForUs = true;  // else the demuxer plays or refuses it
  AString uri;
  for (size_t i = known; sound && playlist.itemAt(i, &uri); ++i) {
    const bool isNetworkUrl = IsPlainNetworkUrl(uri);
    sound = !remote || isNetworkUrl;
    isForUs &= isNetworkUrl || (IsLocalUrl(uri) && FitsIntoMemory(uri.c_str()));
  }
  if (!sound) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "playlist parselines failed. error_code(%d)",
                HLS_PLAYLIST_MALFORMED);
    return HLS_PLAYLIST_MALFORMED;
  }
  if (!isForUs || (!playlist.isVariantPlaylist() && HoldsOtherThanFiles(playlist, known)))
    return HLS_NOT_FOR_US;
  if (result == M3U_OK)
    ZudLogPrint(LOG_DEBUG, kHlsTag, "%s, playlist parselines success!", "fetchDatasync");
  return result;
}

// Downloads go on in the old gear meanwhile; a later pass finds the playlist and switches.
void HlsExtractor::download_m3u8_thread(int32_t gear) {
  std::unique_lock lock(mPlaylistLock);
  if (gear < 0 || gear >= std::ssize(mMediaPlaylists)) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::download_m3u8_thread, bandindex is error.");
    mbPlaylistThreadRuns = false;
    return;
  }
  const std::string url = mMediaPlaylists[gear].uri;
  lock.unlock();
  const Fetched fetched =
      FetchWithRetries(url, Fetch::kPlain, "download_m3u8_thread fetchPlaylist", false, gear);
  if (mbStopping) {
    ZudLogPrint(LOG_INFO, kHlsTag,
                "HlsExtractor::download_m3u8_thread, hls_extractor in null or interrupted!.");
  } else if (!IsOtherMediaPlaylist(fetched)) {
    ZudLogPrint(LOG_WARNING, kHlsTag,
                "HlsExtractor::download_m3u8_thread, playlist is empty or no changed.");
  } else {
    lock.lock();
    mMediaPlaylists[gear].playlist = fetched.playlist;
  }
  mbPlaylistThreadRuns = false;
}

bool HlsExtractor::IsOtherMediaPlaylist(const Fetched& fetched) const {
  return fetched.playlist && !fetched.playlist->isVariantPlaylist() &&
         fetched.hash != mPlaylistHash;
}
