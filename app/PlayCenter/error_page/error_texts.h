#pragma once

#include <QString>

// The built-in message for a play code, or else for the second-level code. That of an overloaded
// server comes first.
QString getDetailErrorMsg(int64_t playerCode, int64_t level2);

enum class ErrorPanel { WithRetry, WithoutRetry, Password };
ErrorPanel errorPanelFor(int64_t playerCode);
