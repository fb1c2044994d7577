#pragma once

#include <cstdint>

class AMessage;
class IPlayerNotify;

// Tells a player the items of a MSG_DATASOURCE_INFO, in the order that its "info_code" is read in.
// Nothing is sent for an unknown code, or when an item that the code needs is missing.
void RelayDataSourceInfo(IPlayerNotify& listener, int32_t playerId, const AMessage& info);
