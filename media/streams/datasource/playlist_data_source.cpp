/*
 * Rewrites the playlist text in mDSUrl into mRewritten, where each slice URL gives way to the URL
 * of a source registered for it. Open goes through the text line by line; a header is read before
 * its slice is registered, and StartFinder adds up the durations on the way. After the last line
 * the slice that playback starts in is configured and opened ahead. ReadAt and GetSize serve
 * mRewritten, which is empty before Open. The destructor unregisters the sources.
 */
#include "media/streams/datasource/playlist_data_source.h"

extern "C" {
#include <libavutil/error.h>
}

#include <algorithm>
#include <cinttypes>
#include <sstream>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "PlaylistDataSource";
constexpr int32_t kResolutionClasses = 6;

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// The tag may stand anywhere in the line, so longer tags that contain one of these are kept as
// well.
bool IsKeptTag(std::string_view line) {
  return std::ranges::any_of(std::array{"#PLSEXTM3U", "#EXT-X-VERSION", "#EXT-X-DISCONTINUITY",
                                        "#EXT-X-TARGETDURATION", "#EXT-X-ENDLIST"},
                             [line](const char* tag) { return Contains(line, tag); });
}
}  // namespace

// Follows the slices' headers to the slice that playback starts in. Durations count whole seconds.
class PlaylistDataSource::StartFinder {
 public:
  void ReadHeader(const std::string& line, SourceOptions& childOptions) {
    // Only the first START_TIME counts, as startMs is no longer negative afterwards. Without an HD
    // value 3 is used, and larger ones wrap: 8 becomes 2. The option reaches this slice and those
    // after it, since parseList passes the same options on.
    if (const size_t at = line.find("START_TIME"); startMs < 0 && at != line.npos) {
      int hd = 3;
      sscanf(line.c_str() + at, "START_TIME %18" SCNd64 " HD %9d", &startMs, &hd);
      childOptions.add("res_hd", std::to_string(hd % kResolutionClasses));
    }
    // Reads whole seconds only, so 9.6 counts as 9. AddSlice uses the value, so the header must be
    // read first.
    sscanf(line.c_str(), "#EXTINF:%9d ", &mDuration);
  }

  // Three slices of 10 s and a start of 15000 ms: the first is taken as 15 >= 0, the second
  // replaces it as 15 >= 10, and the third is not as 15 < 20. leftMs is then 20000 - 15000 = 5000.
  // Without a start time the first slice stays and leftMs is 0.
  void AddSlice(int32_t sliceId) {
    if (id < 0) {
      id = sliceId;
      ZudLogPrint(LOG_INFO, kTag, "PlaylistDataSource::parseList mvstream first id: %d", id);
    }
    // A start beyond the end falls to the last slice.
    if (startMs >= 0 && startMs / 1000 >= sum) {
      id = sliceId;
      if (startMs / 1000 < sum + mDuration) leftMs = (sum + mDuration) * 1000 - startMs;
    }
    sum += mDuration;
  }

  int64_t startMs = -1;
  int32_t id = -1;
  int64_t leftMs = 0;  // from the start to that slice's end
  int64_t sum = 0;

 private:
  int mDuration = 0;
};

sp<CDataSource> PlaylistDataSource::create(const char* text, const SourceOptions* options) {
  if (text) return std::make_shared<PlaylistDataSource>(text, options);
  ZudLogPrint(LOG_ERROR, kTag, "PlaylistDataSource::create url is NULL");
  return nullptr;
}

int32_t PlaylistDataSource::guess(const char* text) {
  if (!text || !Contains(text, "#PLSEXTM3U")) return 0;
  ZudLogPrint(LOG_INFO, kTag, "PlaylistDataSource::guess match");
  return DataSourceFactory::kTakes;
}

PlaylistDataSource::~PlaylistDataSource() {
  ZudLogPrint(LOG_INFO, kTag, "~PlaylistDataSource");
  // Includes the slices of a parse that failed halfway, because AddSlice records each id at once.
  for (const int32_t id : mSliceIds) CDataSourceManager::GetInstance()->DelDataSource(id);
  ZudLogPrint(LOG_INFO, kTag, "~PlaylistDataSource Done");
}

int32_t PlaylistDataSource::Open(bool) {
  if (mDSUrl.empty()) {
    ZudLogPrint(LOG_WARNING, kTag, "Warning: ****** URL is empty *******");
    return -1;
  }
  ZudLogPrint(LOG_INFO, kTag, "PlaylistDataSource::Open parse url(%s)", LogText(mDSUrl).c_str());
  return parseList();
}

// A negative offset reads from the beginning, and a negative size gives 0 bytes. With 100 bytes in
// the list, a read of 32 at offset 90 returns 10, and one at offset 100 returns AVERROR_EOF.
int32_t PlaylistDataSource::ReadAt(int64_t offset, uint8_t* buffer, int32_t size) {
  offset = std::max<int64_t>(offset, 0);
  if (!buffer || offset >= GetSize()) return AVERROR_EOF;
  const auto count = static_cast<int32_t>(std::clamp<int64_t>(size, 0, GetSize() - offset));
  std::copy_n(mRewritten.begin() + offset, count, buffer);
  return count;
}

int32_t PlaylistDataSource::parseList() {
  const std::scoped_lock lock(mParseLock);
  // Set only after a full pass, so opening again is free after success and parses afresh after a
  // failure.
  if (mParsed) return 0;
  mRewritten.clear();
  SourceOptions options = ChildOptions();
  StartFinder start;
  std::istringstream lines(mDSUrl);
  for (std::string line; std::getline(lines, line);) {
    if (IsKeptTag(line)) {
      mRewritten += line + '\n';
    } else if (Contains(line, "#EXTINF")) {
      start.ReadHeader(line, options);
      ZudLogPrint(LOG_INFO, kTag, "PlaylistDataSource::parseList element 2 %s",
                  LogText(line).c_str());
      mRewritten += line + '\n';
      // The line right after the header is taken as the slice's URL, whatever it holds. If it is
      // missing or can't be registered, the whole parse fails.
      const int32_t id = std::getline(lines, line) ? AddSlice(line, options) : -1;
      if (id < 0) return -1;
      start.AddSlice(id);
    } else {
      ZudLogPrint(LOG_INFO, kTag, "PlaylistDataSource::parseList element 3 %s",
                  LogText(line).c_str());
    }
  }
  PreloadStart(start);
  mParsed = true;
  return 0;
}

SourceOptions PlaylistDataSource::ChildOptions() const {
  const std::string id = std::to_string(GetId());
  ZudLogPrint(LOG_INFO, kTag, "mId = %d, idbuf = %s", GetId(), id.c_str());
  SourceOptions options{{"playlist_id", id}};
  // Handed down only if the playlist's own header has a value that isn't empty.
  if (const char* const size = mHeader.valueOf("preload_size"); size && *size)
    options.add("preload_size", size);
  return options;
}

int32_t PlaylistDataSource::AddSlice(const std::string& url, const SourceOptions& options) {
  CDataSourceManager& manager = *CDataSourceManager::GetInstance();
  const int32_t id = manager.AddDataSource(url.c_str(), &options);
  if (id < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "PlaylistDataSource::parseList add %s failed",
                LogText(url).c_str());
    return -1;
  }
  mSliceIds.push_back(id);
  mRewritten += manager.GetDataSourceUrl(id) + '\n';
  return id;
}

void PlaylistDataSource::PreloadStart(const StartFinder& start) const {
  // A list without slices is logged, but Open still succeeds.
  if (start.id < 0)
    return ZudLogPrint(LOG_ERROR, kTag, "PlaylistDataSource::parseList AddDataSource error!!!");
  ZudLogPrint(LOG_INFO, kTag,
              "PlaylistDataSource::parseList firstId: %d, startTime: %ld, durationSum: %ld",
              start.id, start.startMs, start.sum);
  const sp<CDataSource> source = CDataSourceManager::GetInstance()->GetDataSource(start.id);
  if (!source) return;
  AMessage settings;
  settings.setInt32("first slice", 1);
  // Carries the time from the start to the end of the slice, not the start itself: 5000 for a
  // start at 15 s in a slice that ends at 20 s.
  settings.setInt64("start_time", start.leftMs);
  source->Config(settings);
  // Config comes first so that the settings are there when loading begins. The result is ignored;
  // a failed preload doesn't fail the playlist.
  source->Open(true);
}
