#include "app/PlayCenter/play_window/window_sizes.h"

#include <cmath>

namespace {

constexpr int kLongSide = 400;
constexpr int kShortSide = 240;
constexpr int kScreenMargin = 70;
// However narrow the film, the bars need their room.
constexpr QSize kRoomForBars(160, 120);

}  // namespace

QSize minimumWindowSize(WindowType type, const QSizeF& video) {
  const bool landscape = int(video.width()) > int(video.height());
  if (type == WindowType::Standard)
    return landscape ? QSize(kLongSide, kShortSide) : QSize(kShortSide, kLongSide);
  const auto ratio = float(video.width() / video.height());
  const QSize least = landscape ? QSize(kLongSide, int(std::ceil(kLongSide / ratio)))
                                : QSize(int(std::ceil(ratio * kLongSide)), kLongSide);
  return least.expandedTo(kRoomForBars);
}

QSize sizeFittingVideo(const QSizeF& video, int height, const QSize& screen) {
  const auto withWidth = [&](double width) {
    return QSizeF(width, video.height() * width / video.width());
  };
  const auto withHeight = [&](double tall) {
    return QSizeF(video.width() * tall / video.height(), tall);
  };
  const bool landscape = video.width() >= video.height();
  const QSize least = landscape ? QSize(kLongSide, kShortSide) : QSize(kShortSide, kLongSide);

  QSizeF size = withHeight(height);
  if (size.width() < least.width()) size = withWidth(least.width());
  if (size.height() < least.height()) size = withHeight(least.height());
  if (landscape && size.width() > screen.width()) size = withWidth(screen.width() - kScreenMargin);
  if (!landscape && size.height() > screen.height())
    size = withHeight(screen.height() - kScreenMargin);
  return {int(size.width()), int(size.height())};
}
