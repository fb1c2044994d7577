#pragma once

#include "app/ComponentCenter/network/op_error.h"

// The play code of a play whose feature has started.
inline constexpr int kFeatureStarted = 200;

// For the view records: how far a play came that changes between these states of the engine.
int playCodeFromOldState(const QString& from, const QString& to, int64_t errorCode);

// What the error page is told of a play's end. The end of a trial is not the video's.
OPError endPlayCode(int64_t playerCode, int64_t level2ErrorCode, const QString& message,
                    bool hasTrial);
