#pragma once

class QString;
class QWidget;

// Lets a screen reader know our own views that Tab leads to as buttons, and press them. Call it
// before any view is made.
void describeViewsToScreenReaders();

// With the mouse's events, as that is what all of our views understand.
void clickMiddle(QWidget* view);

// For any text that may be long or come from outside: tool tips take it for markup if it looks like
// that, and wrap nothing but markup. Screen readers get it as it is.
void setPlainToolTip(QWidget* view, const QString& text);
