/*
 * Turns a model's answer into a download speed for the next segment. A request first adds one step
 * to the measured history, from which the model's inputs are derived; the model then names a
 * class, an index into kRatios, and that ratio times the stream's bitrate is the speed. The class
 * chosen last time is compared with what the line delivered before a new one is chosen, so those
 * two steps can't trade places. Too many shortfalls end the advice until Reset.
 */
#include "media/streams/speed/smart_speed_controller.h"

#include "common/osal/number_text.h"
#include "common/osal/truncated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/streams/speed/speed_model.h"

namespace {
constexpr const char* kTag = "SmartSpeedController";
// Of the speed to the bitrate, by class.
constexpr double kRatios[] = {0.1, 0.8, 1.0, 1.2, 1.4, 1.6, 1.8,
                              2.0, 2.2, 2.4, 2.6, 2.8, 3.0, 100.0};

std::string Text(const ModelWindow<float>& series) {
  std::string text;
  for (const float value : series) text += (text.empty() ? "" : ", ") + FixedText(value);
  return text;
}
}  // namespace

std::unique_ptr<SmartSpeedController> SmartSpeedController::create(ZudGeneralConfig* config) {
  ZudLogPrint(LOG_DEBUG, kTag, "SmartSpeedController Ruv Enter %s", "create");
  // The constructor is private, so std::make_unique could not call it.
  std::unique_ptr<SmartSpeedController> controller(new SmartSpeedController);
  controller->Construct(config);
  return controller;
}

SmartSpeedController::~SmartSpeedController() {
  ZudLogPrint(LOG_DEBUG, kTag, "SmartSpeedController Ruv Enter %s", "~SmartSpeedController");
  ZudLogPrint(LOG_DEBUG, kTag, "~SmartSpeedController done.");
}

void SmartSpeedController::Construct(ZudGeneralConfig* config) {
  if (!config) return;
  const auto* env = Query<IConfigEnvContext>(config);
  if (!env) return ZudLogPrint(LOG_ERROR, kTag, "SmartSpeedController::Construct, pEnv == NULL");
  const SpeedControlAiConfig given = env->GetSpeedControlAiConfig();
  // -1 stands for a value not given and keeps the default, so without a configuration the limits
  // stay at 30 seconds, 4 requests, 0.9 and 20.
  if (given.buffer != -1) mInitPoint = given.buffer;
  if (given.unlimit != -1) mUnlimitedCount = given.unlimit;
  if (given.ratio != -1) mRatioLimit = given.ratio;
  if (given.switchOut != -1) mSwitchOutLimit = given.switchOut;
}

void SmartSpeedController::Reset() {
  const std::scoped_lock lock(mMutex);
  // Setting shortfalls back to 0 also brings the advice back after a switch-out.
  ClearHistory();
}

int32_t SmartSpeedController::PredictSpeed(const Request& request) {
  const std::scoped_lock lock(mMutex);
  // With a limit of 20, the request that counts the 21st shortfall still gets its answer, and the
  // next one is refused. Nothing is recorded from then on, so the state lasts until Reset.
  if (mHistory.shortfalls > mSwitchOutLimit) {
    ZudLogPrint(LOG_INFO, kTag,
                "[AI Smart Speed Control] reached switch out limit, counter: %d, limit: %d",
                mHistory.shortfalls, mSwitchOutLimit);
    return kNoAdvice;
  }
  const Input input = Record(request);
  const int32_t modelClass = RunModel(input);
  CheckShortfall(request.bufferedSeconds, input.factualRatios.back());
  const bool chosen = ChooseClass(request, modelClass, input.factualRatios.back());
  // Recorded even when nothing was chosen; it is then the class of the time before.
  Append(mHistory.classes, mLastClass);
  ++mHistory.chunks;
  // Class 3 at 250000 bytes per second gives 1.2 * 250000 = 300000. The unlimited class gives a
  // hundred times the bitrate.
  const float speed = kRatios[mLastClass] * request.bitrate;
  return chosen && speed >= 0 ? Truncated(speed) : kNoAdvice;
}

SmartSpeedController::Input SmartSpeedController::Record(const Request& request) {
  History& h = mHistory;
  const Series buffersBefore = h.buffers;
  // Must precede the Append, while the last entry is still the buffer of the request before. From
  // 40 to 33 seconds is a drop of 7; a growing buffer gives a negative number, which can't replace
  // the initial 0.
  h.largestDrop = std::max(h.largestDrop, h.buffers.back() - request.bufferedSeconds);
  Append(h.buffers, request.bufferedSeconds);
  Append(h.largestDrops, h.largestDrop);
  Append(h.chunkCounts, h.chunks);
  // Bytes and kilobits per second both become kilobytes, so that their quotient is a plain ratio:
  // 250000 bytes give 250, 4000 kbit give 500, and the ratio is 2. The negative speed of a cached
  // segment keeps its sign for the test below.
  Append(h.bitrates, request.lastBitrate / 1000);
  Append(h.speeds, request.lastSpeed / 8);

  Input input{h.buffers, {}, h.classes, {}, {}, h.largestDrops, h.chunkCounts};
  Append(input.classes, mLastClass);
  for (int32_t i = 0; i < kModelSteps; ++i) {
    input.bufferDiffs[i] = h.buffers[i] - buffersBefore[i];
    // Reads up to sizes[kModelSteps], so kModelSteps must stay below the array's 10 entries.
    // Without a current size the ratios keep their initial value.
    if (request.sizes[0] != 0) input.sizeRatios[i] = float(request.sizes[i + 1]) / request.sizes[0];
    // A cached segment tells nothing about the line, so it counts as delivered at just the ratio
    // of its class.
    if (h.speeds[i] < 0)
      input.factualRatios[i] = kRatios[Truncated(h.classes[i])];
    else if (h.bitrates[i] > 0)
      input.factualRatios[i] = h.speeds[i] / h.bitrates[i];
  }
  return input;
}

int32_t SmartSpeedController::RunModel(const Input& in) {
  if (ZudLogLevel() >= LOG_DEBUG) {
    ZudLogPrint(
        LOG_DEBUG, kTag,
        "[AI Smart Speed Control]  last input, buffer(s): [%s], fact speed ratio: [ %s ], "
        "predicted speed ratio: [ %s ], size ratio: [ %s ], buffer diff: [ %s ],maxDecBuffer: "
        "[ %s ], chunkCount : [ %s ] ",
        Text(in.buffers).c_str(), Text(in.factualRatios).c_str(), Text(in.classes).c_str(),
        Text(in.sizeRatios).c_str(), Text(in.bufferDiffs).c_str(), Text(in.largestDrops).c_str(),
        Text(in.chunkCounts).c_str());
  }
  const bool ready = SMARTSPEED_isReady();
  int32_t answer = -1;
  if (ready) {
    answer = SMARTSPEED_predict(kModelSteps, in.buffers.data(), in.factualRatios.data(),
                                in.classes.data(), in.sizeRatios.data(), in.bufferDiffs.data(),
                                in.largestDrops.data(), in.chunkCounts.data());
    ZudLogPrint(LOG_DEBUG, kTag, "predictindex = %d", answer);
  }
  // A model that isn't ready leaves -1 and ends here too. What passes is 0 to 13, which fits the
  // 14 entries of kRatios that the callers index with it.
  if (answer < 0 || answer > kUnlimitedClass) {
    ZudLogPrint(LOG_DEBUG, kTag, "[AI Smart Speed Control] output index not valid: %d, %d", answer,
                ready);
    return -1;
  }
  ZudLogPrint(LOG_DEBUG, kTag, "[AI Smart Speed Control] output index: %d", answer);
  return answer;
}

void SmartSpeedController::CheckShortfall(double buffer, float factualRatio) {
  // During an unlimited run mLastClass is 13, so a run of several requests counts as one
  // shortfall.
  if (buffer <= mInitPoint || mLastClass == 0 || mLastClass == kUnlimitedClass) return;
  // Class 5 stands for 1.6; a measured 1.2 is 0.75 of that, below 0.9, and so a shortfall.
  if (factualRatio / kRatios[mLastClass] >= mRatioLimit) return;
  // ChooseClass uses up the first of these in the same request: a count of 4 covers this answer
  // and the next three.
  mHistory.unlimitedLeft = mUnlimitedCount;
  ++mHistory.shortfalls;
  ZudLogPrint(LOG_INFO, kTag,
              "[AI Smart Speed Control] reached speed ratio limit, buffer: %lf, buffer limit: %f, "
              "fact speedratio: %f, predict ratio = %f limit: %f",
              buffer, mInitPoint, factualRatio, kRatios[mLastClass], mRatioLimit);
}

bool SmartSpeedController::ChooseClass(const Request& request, int32_t modelClass,
                                       float factualRatio) {
  const double predicted = kRatios[mLastClass];
  // Comes before the buffer test, so the run counts down even while the buffer is low.
  if (mHistory.unlimitedLeft > 0) {
    mLastClass = kUnlimitedClass;
    --mHistory.unlimitedLeft;
    ZudLogPrint(LOG_DEBUG, kTag,
                "[AI Smart Speed Control] unlimited, counter: %d, predSpeedratio = %f, "
                "factualSpeedRatio = %f",
                mHistory.unlimitedLeft, predicted, factualRatio);
    return true;
  }
  if (request.bufferedSeconds <= mInitPoint) {
    mLastClass = kUnlimitedClass;
    ZudLogPrint(LOG_DEBUG, kTag,
                "[AI Smart Speed Control] buffer less than init point, buffer: %lf, init point: "
                "%f, predSpeedratio = %f, factualSpeedRatio = %f",
                request.bufferedSeconds, mInitPoint, predicted, factualRatio);
    return true;
  }
  // mLastClass stays as it was, and PredictSpeed turns the false into kNoAdvice.
  if (modelClass < 0) return false;
  mLastClass = modelClass;
  ZudLogPrint(
      LOG_DEBUG, kTag,
      "[AI Smart Speed Control] use model speed %f, predSpeedratio = %f, factualSpeedRatio = %f",
      kRatios[modelClass] * request.bitrate, predicted, factualRatio);
  return true;
}
