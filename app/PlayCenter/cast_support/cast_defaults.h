#pragma once

#include <QVariant>

// What casting keeps from one launch to the next, in a file of its own. Any thread may call.
namespace cast_defaults {

inline constexpr char kDevHistory[] = "devHistory";
inline constexpr char kLastProjInfo[] = "mxWirelessLastProjInfo";
inline constexpr char kMXCoreWirelessHistoryDevInfoDic[] = "kMXCoreWirelessHistoryDevInfoDic";

// Invalid when nothing is stored.
QVariant read(const QString& key);
// read() sees it at once, the disk a little later.
void write(const QString& key, const QVariant& value);

}  // namespace cast_defaults
