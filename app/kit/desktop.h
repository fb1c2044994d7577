#pragma once

class QWindow;

namespace kit {

// False on an X11 desktop without a compositor, where the clear parts of a window are black. Give
// such a window a mask there. For the main thread.
bool windowsCanBeTranslucent();

// Until its next frame, X11 fills the new part of a growing window with white. This makes it black.
void growInBlack(const QWindow& window);

}  // namespace kit
