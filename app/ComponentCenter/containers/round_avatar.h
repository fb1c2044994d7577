#pragma once

#include <QPixmap>

// The account's picture, cut to a circle of this size and sharp on any screen.
QPixmap roundAvatar(const QImage& picture, int size);
