#pragma once

#include "media/streams/interfaces/bitrate_controller.h"

// For the controllers' tests: three gears with segments of six seconds, and a sourcer's buffer.
struct TestLadder : IBufferQuery {
  static SourceDescription Source(int32_t gear) {
    SourceDescription source{
        {0, 1, 3, {300000, 800000, 1500000}, {"mp4sd", "mp4hd", "mp4hd2"}}, false, gear};
    source.segments.assign(50, {source.bandwidth[gear] / 8 * 6, 6000000});
    return source;
  }

  int32_t GetBufferInfo(AMessage* query) override {
    query->setInt32("buffer duration", bufferSeconds * 1000);
    query->setInt32("buffer high duration", 10000);
    query->setInt32("buffer full duration", 200000);
    return 0;
  }

  int32_t bufferSeconds = 20;
};
