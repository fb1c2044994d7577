#pragma once

class QWidget;

namespace kit {

// Posted when the size of a watched window has rested for a moment.
inline constexpr char kDidEndLiveResize[] = "kitDidEndLiveResize";

// Watching a window twice is the same as once.
void watchLiveResize(QWidget* window);

}  // namespace kit
