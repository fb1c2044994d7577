#pragma once

#include <QString>

// Our own message for a download's error code; the null text when there is none.
QString downloadErrorNote(const QString& code);
// What the viewer reads: the online configuration's message, else ours, else a general one.
QString errorMessageFor(const QString& code);
// Without its detail: "2001" of "2001-255", but all of "-1000".
QString shownErrorCode(const QString& code);
