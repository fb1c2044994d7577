/*
 * Gathers helpers for clock readings, hashing, URL checks, number parsing and log output. Text
 * that holds numbers goes through LeadingInt32 or LeadingInteger, with the surrounding code
 * deciding which pieces count. The dump functions build readable text and hand it to ZudLogPrint.
 * What has to last between calls, as for CountStat, lives in a record that the caller owns and
 * passes in again.
 */
#include "media/rezav/utils/component_utils.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <cstring>
#include <fstream>
#include <numeric>
#include <sstream>

#include "common/osal/clock_time.h"
#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "common/osal/zud_types.h"

int64_t GetTimeUs() { return WallUs(); }

int64_t GetTimeMs() { return WallMs(); }

uint64_t MurmurHash64B(const void* bytes, size_t length) {
  constexpr uint32_t kMultiplier = 0x5bd1e995;
  const auto* data = static_cast<const uint8_t*>(bytes);
  // The halves start as the length and 0, so an empty input ends as hash 0.
  uint32_t half[2] = {static_cast<uint32_t>(length), 0};

  const size_t words = length / 4;
  // Words take turns: of 12 bytes, the first and third word go into half[0] and the second into
  // half[1]. AV_RL32 reads little-endian from any address, so neither the machine's byte order nor
  // alignment changes the hash.
  for (size_t i = 0; i < words; ++i) {
    uint32_t word = AV_RL32(data + i * 4) * kMultiplier;
    word = (word ^ word >> 24) * kMultiplier;
    half[i % 2] = half[i % 2] * kMultiplier ^ word;
  }
  // Up to three bytes remain, and they go into half[1] whichever half took the last word. With 15
  // bytes, bytes 12, 13 and 14 are shifted by 0, 8 and 16 bits.
  for (size_t i = words * 4; i < length; ++i) half[1] ^= uint32_t{data[i]} << i % 4 * 8;
  if (length % 4 != 0) half[1] *= kMultiplier;

  half[0] = (half[0] ^ half[1] >> 18) * kMultiplier;
  half[1] = (half[1] ^ half[0] >> 22) * kMultiplier;
  half[0] = (half[0] ^ half[1] >> 17) * kMultiplier;
  half[1] = (half[1] ^ half[0] >> 19) * kMultiplier;
  return uint64_t{half[0]} << 32 | half[1];
}

bool IsNetworkUrl(std::string_view url) {
  // Case matters here. The .m3u8 ending is enough by itself, so the path of a local playlist
  // counts as network too.
  constexpr std::string_view kSchemes[] = {"http://", "https://", "rtmp://", "rtmpe://", "rtsp://"};
  const auto begins = [url](std::string_view scheme) { return url.starts_with(scheme); };
  return std::ranges::any_of(kSchemes, begins) || url.ends_with(".m3u8");
}

bool IsDsUrl(std::string_view url) { return url.starts_with("DS://"); }

int32_t GetIntByStr(std::string_view text) {
  size_t digit = text.find_first_not_of(" \t\n\v\f\r");
  if (digit < text.size() && (text[digit] == '+' || text[digit] == '-')) ++digit;
  // LeadingInt32 gets the whole text, blanks and sign included. The scan before it settles whether
  // a digit follows, so a genuine 0 draws no warning.
  if (digit < text.size() && text[digit] >= '0' && text[digit] <= '9') return LeadingInt32(text);
  ZudLogPrint(LOG_WARNING, kNoTag, "GetIntByStr(%s) Failed!", std::string(text).c_str());
  return 0;
}

int32_t ParseIntList(const char* text, std::vector<int32_t>* values) {
  if (!text) return ME_BAD_PARAM;
  std::istringstream list(text);
  // Zeros, negative numbers and empty pieces are dropped without an error, and a list that yields
  // nothing still gives ME_OK.
  for (std::string piece; std::getline(list, piece, ',');)
    if (const int32_t value = LeadingInt32(piece); value > 0) values->push_back(value);
  return ME_OK;
}

const char* FindLastChar(const char* text, char character) { return strrchr(text, character); }

int64_t ComputeGcd(int64_t a, int64_t b) { return std::gcd(a, b); }

int64_t AudioFrameDuration90k(const AVFrame* frame) {
  if (!frame || frame->sample_rate == 0) return 0;
  // Multiplying before dividing loses the fraction just once. With 90000 ticks a second, 1024
  // samples at 48000 Hz last 1920 ticks.
  return frame->nb_samples * kTicksPerSecond / frame->sample_rate;
}

void DumpBytes(const uint8_t* bytes, size_t length) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string text;
  for (size_t i = 0; i < length; ++i) text += {kDigits[bytes[i] >> 4], kDigits[bytes[i] & 15], ' '};
  ZudLogPrint(LOG_INFO, kNoTag, "DumpBytes: %s", text.c_str());
}

static std::string DescribeCodec(const AVCodecParameters* parameters) {
  char text[256] = "";
  // avcodec_string needs a codec context, so a temporary one is filled from the parameters. If
  // that fails, the text stays empty; avcodec_free_context accepts a null pointer as well.
  AVCodecContext* codec = avcodec_alloc_context3(nullptr);
  if (codec && avcodec_parameters_to_context(codec, parameters) >= 0)
    avcodec_string(text, sizeof(text), codec, 0);
  avcodec_free_context(&codec);
  return text;
}

void DumpFFMpegFileInfo(const AVFormatContext* context) {
  const int streams = static_cast<int>(context->nb_streams);
  ZudLogPrint(LOG_ALWAYS, kNoTag, "FFMpeg File Info:[");
  // FFmpeg gives both times in microseconds, or as AV_NOPTS_VALUE when unknown.
  ZudLogPrint(LOG_ALWAYS, kNoTag, "    Duration:(%ld)", context->duration);
  ZudLogPrint(LOG_ALWAYS, kNoTag, "    Start Time:(%ld)", context->start_time);
  ZudLogPrint(LOG_ALWAYS, kNoTag, "    Stream Count:(%d)", streams);
  for (int i = 0; i < streams; ++i)
    ZudLogPrint(LOG_ALWAYS, kNoTag, "        Stream Index(%d): %s", i,
                DescribeCodec(context->streams[i]->codecpar).c_str());
  ZudLogPrint(LOG_ALWAYS, kNoTag, "]");
}

int64_t GetFreeMemoryKb() {
  std::ifstream file("/proc/meminfo");
  if (!file) return -1;
  int64_t sum = 0;
  // A key has to begin the line, so "SwapCached:" does not count as "Cached:".
  for (std::string line; std::getline(file, line);)
    for (const std::string_view key : {"MemFree:", "Buffers:", "Cached:"})
      if (line.starts_with(key)) sum += LeadingInteger(line.substr(key.size()));
  return sum;
}

void CountStat(CountStatRecord* record) {
  const int64_t now = GetTimeMs();
  ++record->sinceReport;
  // The first event starts the interval and reports nothing, but it is already in sinceReport and
  // so appears in the first report.
  if (++record->total == 1) {
    ZudLogPrint(LOG_INFO, kNoTag, "CountStat firtst count.");
    record->firstTime = record->lastReportTime = now;
    return;
  }
  const int64_t elapsed = now - record->lastReportTime;
  // With an interval of 1000 and events at 0, 400 and 1100 ms, the third one reports 3 events in
  // 1100 ms. An interval of 0 reports at each event after the first, unless the clock went back.
  if (elapsed < record->interval) return;
  CountStatReport(record, elapsed);
  record->lastReportTime = now;
}

void CountStatReport(CountStatRecord* record, int64_t elapsedMs) {
  ZudLogPrint(LOG_INFO, kNoTag,
              "%s Count report in last %ldmsec, stat %d count:", record->name.c_str(), elapsedMs,
              record->sinceReport);
  record->sinceReport = 0;
}
