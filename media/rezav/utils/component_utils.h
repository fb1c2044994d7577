#pragma once

// Small functions without state that the framework and its modules share.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct AVFormatContext;
struct AVFrame;

// The wall clock, for what people or servers read. It may jump: measure with the steady clock.
int64_t GetTimeUs();
int64_t GetTimeMs();

// Keys preload contexts and the addresses of segments.
uint64_t MurmurHash64B(const void* bytes, size_t length);

bool IsNetworkUrl(std::string_view url);
// Whether it names a data source.
bool IsDsUrl(std::string_view url);

// The integer that the text starts with; 0 and a warning when there is none.
int32_t GetIntByStr(std::string_view text);
// Appends the numbers above 0 of a list such as "500,1500". ME_BAD_PARAM without a text.
int32_t ParseIntList(const char* text, std::vector<int32_t>* values);
// Null when the text does not hold the character.
const char* FindLastChar(const char* text, char character);

int64_t ComputeGcd(int64_t a, int64_t b);
// 0 without a frame or a sample rate.
int64_t AudioFrameDuration90k(const AVFrame* frame);

void DumpBytes(const uint8_t* bytes, size_t length);
void DumpFFMpegFileInfo(const AVFormatContext* context);
// Free memory with buffers and cache; -1 when the system does not tell.
int64_t GetFreeMemoryKb();

// Counts events for the log. Times are milliseconds.
struct CountStatRecord {
  int64_t firstTime = 0;
  int64_t lastReportTime = 0;
  int64_t interval = 0;
  int32_t total = 0;
  int32_t sinceReport = 0;
  std::string name{};
};
// Counts one event, and reports when the interval has passed.
void CountStat(CountStatRecord* record);
void CountStatReport(CountStatRecord* record, int64_t elapsedMs);
