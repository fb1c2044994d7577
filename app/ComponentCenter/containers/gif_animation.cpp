#include "app/ComponentCenter/containers/gif_animation.h"

#include <QtEndian>

#include <utility>

namespace {

// Files with shorter delays, or none, are made for players that slow them down.
constexpr int kShortestDelayMs = 11;
constexpr int kUsualDelayMs = 100;
// Decoding a larger one for each frame would hold the windows up.
constexpr qint64 kMostPixels = 1 << 20;
constexpr int kScreenSizeAt = 6;

// Of the whole picture: a frame may be smaller.
QSize screenSize(const QByteArray& file) {
  if (file.size() < kScreenSizeAt + 4) return {};
  const char* place = file.constData() + kScreenSizeAt;
  return {qFromLittleEndian<quint16>(place), qFromLittleEndian<quint16>(place + 2)};
}

}  // namespace

GifAnimation::GifAnimation(const QByteArray& file, FrameHandler showFrame)
    : mShowFrame(std::move(showFrame)) {
  mFile.setData(file);
  mFile.open(QIODevice::ReadOnly);
  mTimer.setSingleShot(true);
  mTimer.callOnTimeout([this] { showNextFrame(); });
  rewind();
  const QSize size = mReader->size().expandedTo(screenSize(file));
  if (qint64(size.width()) * size.height() <= kMostPixels) showNextFrame();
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
