#pragma once

#include <QString>

// Runs the window of the session's login type modally, and tells whether the viewer has signed in.
// After a passport login `jumpurl`, unless empty, opens in the built-in web view. While one such
// window runs, another is refused.
bool runLoginWindow(const QString& jumpurl = {});
