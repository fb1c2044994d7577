#pragma once

#include <cstdint>

#include "media/libnetcache/tools/mv_error.h"
#include "media/libnetcache/url/mv_url.h"

// The error tag for a result of the download library. `subCode` is the server's forbidden code.
int32_t mv_download_result_to_error(int32_t result, int32_t subCode, MVUrlType urlType);

// The server has answered, and trying the same again won't help.
bool mv_is_fatal_download_error(int32_t error);
// The way to the server has failed and not its answer, so that the same may soon succeed.
bool mv_is_passing_failure(int32_t error);
// The server has answered, but may soon do better. It may also announce a segment before it has it.
bool mv_is_passing_answer(int32_t error, bool toSegment);
// The server has refused the file, and won't soon give it: its address may have expired.
bool mv_is_lasting_refusal(int32_t error);
// False when the file was refused to us; true for all else, also for 0.
bool mv_is_non_download_error(int32_t error);
