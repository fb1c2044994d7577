#pragma once

namespace kit {

// False on an X11 desktop without a compositor, where the clear parts of a window are black. Give
// such a window a mask there. For the main thread.
bool windowsCanBeTranslucent();

}  // namespace kit
