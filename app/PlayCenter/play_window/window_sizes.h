#pragma once

#include <QSize>

#include "app/PlayCenter/play_window/title_bar.h"

// The video's size is not empty in either.

QSize minimumWindowSize(WindowType type, const QSizeF& video);

// The video's shape at about this height: no smaller than a window can be, no larger than the
// screen.
QSize sizeFittingVideo(const QSizeF& video, int height, const QSize& screen);
