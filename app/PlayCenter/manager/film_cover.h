#pragma once

#include <QImage>

// The picture that a file of music brings along. Null without one. Reads the file's beginning, so
// not for the main thread.
QImage coverOf(const QString& path);
