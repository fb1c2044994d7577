#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace MirvoPlayerNS {

// What the viewer has set, for the players that come on screen later. It outlives a viewing.
struct RenderConfig {
  int renderMode = 0;
  int vrType = 0;
  int colorBlindType = 0;
  int colorBlindLevel = 0;
  int blueToothMode = 0;
  int nightLevel = 0;
  std::array<float, 16> rotationMatrix{};
  int cutMode = -1;
  float cutX = 0;
  float cutY = 0;
  std::optional<float> volume;
};

// Of one viewing. A value of 0 was not asked for yet.
struct StreamMembers {
  bool mbBrakkaTimestampMode = false;
  double frameRate = 0;
  int64_t avgBitrate = 0;
  int64_t avgKeyFrameSize = 0;
};

enum SnapshotMode : int { kSnapshotClip = 1, kSnapshotShownFrames = 2, kSnapshotPicture = 5 };
enum SnapshotEnd : int { kSnapshotAbort, kSnapshotFinish, kSnapshotTakePicture };

struct SnapshotArea {
  int left = 0;
  int top = 0;
  int width = 0;
  int height = 0;
};

// One job of the snapshot player. Times are ms of the movie.
struct SnapshotContext {
  bool imageShotFinished = false;
  int state = 0;  // a SessionState
  int fmt = 3;
  int mode = kSnapshotClip;
  int outWidth = 0;
  int outHeight = 0;
  SnapshotArea logo{};
  int64_t startTime = 0;
  int64_t endTime = 0;
  int64_t lastShotImageTime = 0;
  int accurateSeek = 0;  // the movie's setting before the job
  std::string outPath{};
  std::string logoPath{};
};

}  // namespace MirvoPlayerNS
