#pragma once

#include <QString>

#include <ostream>

// How a failed comparison shows it.
inline void PrintTo(const QString& text, std::ostream* out) {
  *out << '"' << text.toStdString() << '"';
}
