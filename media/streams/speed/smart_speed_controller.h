#pragma once

#include <memory>

#include "common/osal/osal.h"
#include "media/streams/interfaces/model_window.h"

class ZudGeneralConfig;

// Asks a model at which speed the next segment should come, and overrules it while the buffer is
// low or the line falls short. Any thread may call.
class SmartSpeedController {
 public:
  struct Request {
    std::array<int32_t, 10> sizes{};  // of the current segment and those after it
    double lastBitrate = 0;           // bytes per second, of the current segment
    double bitrate = 0;               // of the stream
    double bufferedSeconds = 0;
    double lastSpeed = 0;  // kbit/s; negative for a segment from the cache
  };
  static constexpr int32_t kNoAdvice = -1;

  // The configuration may be null.
  static std::unique_ptr<SmartSpeedController> create(ZudGeneralConfig* config);
  ~SmartSpeedController();

  void Reset();
  // Bytes per second, or kNoAdvice.
  int32_t PredictSpeed(const Request& request);

 private:
  using Series = ModelWindow<float>;
  struct Input {
    Series buffers, factualRatios, classes, sizeRatios, bufferDiffs, largestDrops, chunkCounts;
  };
  struct History {
    Series buffers{}, classes{}, largestDrops{}, chunkCounts{};
    Series speeds{}, bitrates{};  // kilobytes per second
    int32_t shortfalls = 0;
    int32_t unlimitedLeft = 0;
    int32_t chunks = 0;
    double largestDrop = 0;
  };
  static constexpr int32_t kUnlimitedClass = 13;

  SmartSpeedController() = default;
  void Construct(ZudGeneralConfig* config);
  void ClearHistory() { mHistory = {}; }
  Input Record(const Request& request);
  static int32_t RunModel(const Input& input);
  void CheckShortfall(double buffer, float factualRatio);
  // False when there is no class to be had.
  bool ChooseClass(const Request& request, int32_t modelClass, float factualRatio);

  float mInitPoint = 30.0f;  // seconds of buffer up to which nothing is limited
  int32_t mUnlimitedCount = 4;
  float mRatioLimit = 0.9f;
  int32_t mSwitchOutLimit = 20;

  CMutex mMutex;  // guards the rest
  History mHistory;
  int32_t mLastClass = kUnlimitedClass;
};
