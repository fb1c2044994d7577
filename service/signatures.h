#pragma once

#include "service/interface.h"

// Whether a request is signed with the secret that the client's settings hold.
namespace service {

bool isSignedForOpenApi(const Question& question);
// The pay information has a signature of its own besides.
bool isSignedForPayInfo(const Question& question);
bool isSignedForPlayLog(const Question& question);
bool isSignedForComments(const Question& question);

}  // namespace service
