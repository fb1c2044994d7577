#pragma once

#include <cstdint>
#include <string>

class AMessage;
class IPlayerNotify;

// Tells a player the items of a MSG_DATASOURCE_INFO, in the order that its "info_code" is read in.
// Nothing is sent for an unknown code, or when an item that the code needs is missing.
void RelayDataSourceInfo(IPlayerNotify& listener, int32_t playerId, const AMessage& info);

// The types of what comes with a code: i int32, l int64, s text.
std::string DataSourceInfoLayout(int32_t code);
