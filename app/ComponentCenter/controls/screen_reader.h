#pragma once

class QWidget;

// Lets a screen reader know our own views that Tab leads to as buttons, and press them. Call it
// before any view is made.
void describeViewsToScreenReaders();

// With the mouse's events, as that is what all of our views understand.
void clickMiddle(QWidget* view);
