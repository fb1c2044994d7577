/*
 * Reads a URL through the media cache and hands the wanted bytes to a sink. ParseArguments turns
 * the command line into a request; ReadThroughCache sets the cache up, creates a source and lets
 * ReadSource open it, copy the range and collect the statistics. That has to be over before the
 * cache is finished, because the statistics are asked of the running cache. Given addresses travel
 * through a global, from which the client that the cache makes for itself reads them.
 */
#include "tools/cache_read/cache_read.h"

#include <algorithm>
#include <cstdio>

#include "common/osal/number_text.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/libnetcache/extcache/memory_block.h"
#include "media/libnetcache/tools/mv_actions_client.h"
#include "media/libnetcache/tools/mv_clock.h"
#include "media/libnetcache/url/file_id.h"

namespace {
constexpr int32_t kPlayer = 1;
constexpr int64_t kDiskMb = 256;
constexpr int64_t kMemoryMb = 16;
constexpr int32_t kSegmentUrl = 2;
constexpr int32_t kReadSize = 256 * 1024;
// The cache goes on trying for as long as a reader waits.
constexpr int64_t kPatienceUs = 30 * kUsPerSecond;

// The cache's callbacks take no context.
std::vector<std::string> gAddresses;

// Joins the addresses with semicolons: two become "a;b", and none give an empty text.
std::string AddressText() {
  std::string text;
  for (const std::string& address : gAddresses) text += (text.empty() ? "" : ";") + address;
  return text;
}

// Stands in for the player's address strategy.
class GivenAddresses : public MVEmptyActionsClient {
  std::string GetIpStrategyList(const std::string&, const std::string&, std::string*,
                                bool) override {
    return AddressText();
  }
  int32_t GetIpList(const std::string&, int32_t, int32_t, std::vector<std::string>* ips,
                    int32_t*) override {
    *ips = gAddresses;
    return 0;
  }
  void GetMultiDownloadInfo(const std::string&, int32_t, int32_t* connections) override {
    *connections = static_cast<int32_t>(gAddresses.size());
  }
};

// So that a URL without a file id of its own is found on disk again.
class HashUrlParser : public IMVUrlParser {
  bool parse(const std::string& url, std::string* fileId) override {
    *fileId = mv_file_id_from_hash(url);
    return true;
  }
  int32_t id() const override { return INT32_MAX; }
};

int32_t CreateSource(const ReadRequest& request) {
  // ReadSource asks for the statistics by the same player id, so the two must agree.
  MVSchemeParser::Attributes attributes = {{"playerid", std::to_string(kPlayer)}, {"ads", "0"}};
  MVMessage options;
  if (!request.addresses.empty()) {
    // Filled before the source is created, so that the addresses are there whenever the cache asks
    // its client for them.
    gAddresses = request.addresses;
    mv_set_actions_client_maker(
        []() -> std::unique_ptr<IMVActionsClient> { return std::make_unique<GivenAddresses>(); });
    attributes.emplace_back("singleslice", "1");
    options.setInt32("keep_alive", 1);
    options.setInt32("url_type", kSegmentUrl);
  }
  return mvcache_create_from_uri(MVSchemeParser::encode(request.url, attributes), &options);
}

// Tries at least once, and again while nothing comes or the cache reports a stall or asks for
// another try. A plain 0 is never returned: after 30 seconds without data it becomes MVERR_STALL,
// so Copy does not go round without moving on.
int32_t ReadPatiently(int32_t id, std::span<uint8_t> buffer) {
  const int64_t endUs = mv_steady_us() + kPatienceUs;
  int32_t result;
  do {
    result = mvcache_read(id, buffer.data(), static_cast<int32_t>(buffer.size()));
  } while ((result == 0 || result == MVERR_STALL || result == MVERR_AGAIN) &&
           mv_steady_us() < endUs);
  return result == 0 ? MVERR_STALL : result;
}

// Reads the blocks that hold the range, because only whole ones are kept. 0 or an error.
int32_t Copy(int32_t id, const ReadRequest& request, int64_t size, const ByteSink& sink) {
  // Subtracting keeps a huge length from overflowing a sum. Without a length the second comparison
  // is false, and a start exactly at the end is allowed and gives no bytes.
  if (request.start > size || request.length > size - request.start) return MVERR_EOF;
  const int64_t end = request.length ? request.start + *request.length : size;
  // Rounds the end up to a whole block, but not past the file. Were blocks 100 bytes long, a range
  // from 250 to 330 would be read from 200 to 400.
  const int64_t last = std::min(size, (end + MVBlock::kSize - 1) / MVBlock::kSize * MVBlock::kSize);
  // A segment is read from its beginning.
  int64_t at = request.addresses.empty() ? request.start / MVBlock::kSize * MVBlock::kSize : 0;
  if (at > 0 && mvcache_seek(id, at, SEEK_SET) != at) return MVERR_IO;

  std::vector<uint8_t> buffer(kReadSize);
  while (at < last) {
    const int32_t count =
        ReadPatiently(id, std::span(buffer).first(std::min<int64_t>(kReadSize, last - at)));
    if (count < 0) return count;
    // Cuts the wanted part out of what was read. For a range from 250 to 330 and 150 bytes read at
    // 200, this gives 50 to 130, which is 80 bytes. Past the range both ends meet, and the sink
    // gets an empty span while the block is read to its end.
    const int64_t from = std::clamp<int64_t>(request.start - at, 0, count);
    const int64_t to = std::clamp<int64_t>(end - at, from, count);
    if (!sink(std::span(buffer).subspan(from, to - from))) return MVERR_FILE_IO;
    at += count;
  }
  return 0;
}

// A negative id is already the error from creating the source. After a failed open the counters
// stay at their defaults, but a copy that fails halfway still gets its statistics.
ReadResult ReadSource(int32_t id, const ReadRequest& request, const ByteSink& sink) {
  ReadResult result;
  result.error = id < 0 ? id : mvcache_open(id, false);
  if (result.error < 0) return result;
  result.error = mvcache_get_source(id)->getSize(&result.size);
  if (result.error == 0) result.error = Copy(id, request, result.size, sink);

  MVDownloadStatInfo info;
  mvcache_get_download_stat_info(kPlayer, info);
  result.networkBytes = info.total;
  mvcache_get_info_by_player_id(kPlayer, MV_PLAYER_STORAGE_BYTES, &result.diskBytes);
  return result;
}

bool TakeOption(std::string_view name, const char* value, ReadRequest& request) {
  // Parsed for every option, though only two use it. An empty optional compares as less than 0, so
  // a missing number is refused just like a negative one.
  const std::optional<int64_t> number = ParseInteger(value);
  if (name == "--cache") {
    request.cacheFolder = value;
  } else if (name == "--out") {
    request.outFile = value;
  } else if (name == "--address") {
    request.addresses.push_back(value);
  } else if (name == "--start" && number >= 0) {
    request.start = *number;
  } else if (name == "--length" && number >= 0) {
    request.length = number;
  } else {
    return false;
  }
  return true;
}
}  // namespace

std::optional<ReadRequest> ParseArguments(std::span<char* const> arguments) {
  ReadRequest request;
  // Takes pairs of name and value while more than one argument is left, so the URL has to come
  // last. Nothing left, or a single word that begins with a dash, means that the URL is missing.
  for (; arguments.size() > 1; arguments = arguments.subspan(2)) {
    if (!TakeOption(arguments[0], arguments[1], request)) return std::nullopt;
  }
  if (arguments.empty() || arguments[0][0] == '-') return std::nullopt;
  request.url = arguments[0];
  return request;
}

ReadResult ReadThroughCache(const ReadRequest& request, const ByteSink& sink) {
  mvcache_init(request.cacheFolder, kDiskMb, kMemoryMb, nullptr, 0);
  mvcache_register_url_parser(std::make_shared<HashUrlParser>());
  MVMessage settings;
  settings.setInt64("total_timeout_ms", kPatienceUs / kUsPerMs);
  mvcache_set_config(MV_PLAYER_NONE, settings);

  const ReadResult result = ReadSource(CreateSource(request), request, sink);
  mvcache_finish();
  return result;
}
