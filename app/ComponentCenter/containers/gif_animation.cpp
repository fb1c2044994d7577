#include "app/ComponentCenter/containers/gif_animation.h"

#include <utility>

namespace {

// Files with shorter delays, or none, are made for players that slow them down.
constexpr int kShortestDelayMs = 11;
constexpr int kUsualDelayMs = 100;

}  // namespace

GifAnimation::GifAnimation(const QByteArray& file, FrameHandler showFrame)
    : mShowFrame(std::move(showFrame)) {
  mFile.setData(file);
  mFile.open(QIODevice::ReadOnly);
  mTimer.setSingleShot(true);
  mTimer.callOnTimeout([this] { showNextFrame(); });
  rewind();
  showNextFrame();
}

void GifAnimation::rewind() {
  mReader.reset();
  mFile.seek(0);
  mReader.emplace(&mFile, "gif");
  mFramesRead = 0;
}

void GifAnimation::showNextFrame() {
  QImage frame = mReader->read();
  if (frame.isNull() && mFramesRead > 1) {
    rewind();
    frame = mReader->read();
  }
  if (frame.isNull()) return;  // A single frame just stays.
  ++mFramesRead;
  const int delay = mReader->nextImageDelay();
  mTimer.start(delay < kShortestDelayMs ? kUsualDelayMs : delay);
  mShowFrame(frame);
}
