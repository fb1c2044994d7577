#pragma once

// The keys of SetParameter that do nothing but hand their items to the engine.

#include <cstdint>
#include <span>
#include <utility>

#include "player/corvaplayer/instance/item_list.h"

namespace corvaplayer {

enum KeyRule : uint32_t {
  kAnswersOk = 0,
  kEngineAnswers = 1,
  kAnswersInvalid = 2,  // even when it was sent
  kStored = 4,          // also kept for an engine that is prepared later
  kTraced = 8,          // the application sees its log lines
};

struct KeyLogLine {
  const char* text;
  size_t first = 0;             // the item of its first conversion; the others follow it,
  std::vector<size_t> picks{};  // unless they are named here
};

// One message. A key that sends several has a row for each, in the order of reading.
struct SentKey {
  int32_t key;
  uint32_t rules;
  ItemList items;
  std::vector<KeyLogLine> logLines{};
  std::vector<std::pair<const char*, int32_t>> constants{};  // sent besides
};

std::span<const SentKey> TuningKeys();
std::span<const SentKey> OutputKeys();

}  // namespace corvaplayer
