#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct ReadRequest {
  std::string url;
  std::string cacheFolder = {};  // empty: nothing is kept
  int64_t start = 0;
  std::optional<int64_t> length = {};  // nothing: to the end
  // With any, the URL is one segment, fetched over a connection to each.
  std::vector<std::string> addresses = {};
  std::string outFile = {};  // empty: the bytes are dropped
};

struct ReadResult {
  int32_t error = 0;  // of the cache; 0 when all bytes came
  int64_t size = -1;  // of the whole file
  int64_t networkBytes = 0;
  int64_t diskBytes = 0;
};

// Nothing when the arguments make no sense.
std::optional<ReadRequest> ParseArguments(std::span<char* const> arguments);

// False ends the reading.
using ByteSink = std::function<bool(std::span<const uint8_t>)>;
// Starts the cache, reads as a player would, and finishes the cache.
ReadResult ReadThroughCache(const ReadRequest& request, const ByteSink& sink);
