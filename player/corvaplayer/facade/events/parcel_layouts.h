#pragma once

// A parcel holds no types: these know what the instances write, and make typed lists of it.
// A parcel that is too short gives zeros and null texts; an unknown layout gives an empty list.

#include <cstdint>

#include "media/player_types/param.h"

Param ParcelToParamNotify(int32_t msg, int32_t what, int32_t extra, Parcel& parcel);
Param ParcelToParamReply(int32_t key, Parcel& parcel);
Param ParcelToParamTracks(Parcel& parcel);
