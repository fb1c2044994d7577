#pragma once

#include <QRect>

class QDialog;
class QWidget;
class QWindow;

namespace kit {

// False on an X11 desktop without a compositor, where the clear parts of a window are black. Give
// such a window a mask there. For the main thread.
bool windowsCanBeTranslucent();

// Stops X11's own screen saver and power saving, or lets them go on, as they also do when the
// program ends. Each suspension needs an end of its own. False where there is none to stop.
bool suspendXScreenSaver(bool suspend);

// The frame on the screen that has its middle, or else on the main one, moved and shrunk until all
// of it can be seen. For frames that were saved on other screens or at another scale.
QRect fittedOntoScreen(const QRect& frame);
QRect fittedInto(QRect frame, const QRect& room);

// Whether one of our windows stays on top of the others. It hides each dialog that does not.
bool hasWindowOnTop();

// Whether it is one of the popovers of the window that the view lies in.
bool isPopoverOf(const QWindow* window, const QWidget* view);

// Opens a dialog that blocks its parent's window alone. When the viewer clicks that window or one
// of its popovers, the dialog takes the keyboard back: Qt cares for this only where all are
// blocked.
void openOverParent(QDialog* dialog);

// The viewer has called the application by other means than its windows, such as starting it again.
// Window managers let the next one come to the front only if they know that this was just now.
void noteCallFromOutside();

// As the viewer wishes it, so also from another virtual desktop. The window is shown already.
void bringToFront(QWidget* window);

// Until its next frame, X11 fills the new part of a growing window with white. This makes it black.
void growInBlack(const QWindow& window);

}  // namespace kit
