#pragma once

#include "media/modules/sourcer/route_trace.h"
#include "media/rezav/config/bitrate_tuning.h"
#include "media/streams/interfaces/bitrate_controller.h"

class CExtractor;

enum ImpairmentCategory : int32_t {
  IMPAIRMENT_UNKNOWN,
  IMPAIRMENT_AFTER_START,
  IMPAIRMENT_AFTER_SEEK,
  IMPAIRMENT_SUDDEN,  // the buffer was ample until lately
  IMPAIRMENT_GEAR_TOO_HIGH,
  IMPAIRMENT_LOWEST_GEAR,
  IMPAIRMENT_OTHER,
};

// Why an adaptive stream ran dry, and how all stood at that moment. -1 for what is not known.
struct AbrImpairment {
  struct Witnesses {
    IBufferQuery& queue;
    CExtractor& extractor;
    IBitrateController* controller;  // may be null
    int32_t playerId;
    // Milliseconds; nothing when it has not happened.
    std::optional<int64_t> sinceStart;
    std::optional<int64_t> sinceSeek;
  };

  // Asks them all: hold no lock.
  static AbrImpairment Analyse(const ABRImpairmentConfig& config, const Witnesses& witnesses);
  void Answer(AMessage* query) const;

  ImpairmentCategory category = IMPAIRMENT_UNKNOWN;
  int64_t secondsAfterStart = -1;
  int64_t secondsAfterSeek = -1;
  AbrImpairmentInfo controller{};
  RouteReport route{};

  int64_t fullBufferBytes = -1;
  int32_t fullBufferDuration = -1;
  int32_t historyMaxBuffer = -1;
  int32_t bufferBytes = -1;
  int32_t isAbr = -1;
  int32_t frameListCount = -1;
  int32_t cacheMemoryQueue = -1;
  int64_t cacheExternalSize = -1;
  int32_t cacheIncomplete = -1;
};
