#pragma once

#include <QBuffer>
#include <QImageReader>
#include <QTimer>

#include <chrono>
#include <functional>
#include <optional>

// Plays a GIF file round and round for as long as it lives, whatever count the file names.
// It decodes one frame at a time, and leaves a very large picture still.
class GifAnimation {
 public:
  using FrameHandler = std::function<void(const QImage& frame)>;

  static bool isGif(const QByteArray& file) { return file.startsWith("GIF8"); }

  // Hands over the first frame at once, if the picture moves at all.
  GifAnimation(const QByteArray& file, FrameHandler showFrame);

  // How long the present frame stays.
  std::chrono::milliseconds frameDelay() const { return mTimer.intervalAsDuration(); }

 private:
  void rewind();
  void showNextFrame();

  const FrameHandler mShowFrame;
  QBuffer mFile;
  std::optional<QImageReader> mReader;
  int mFramesRead = 0;  // since the last rewind
  QTimer mTimer;
};
