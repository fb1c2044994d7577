#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "multiscreen/dlna/action_context.h"
#include "multiscreen/upnp/xml.h"

// What renderers answer. A reader leaves alone each field that the answer does not hold.
namespace dlna {

constexpr char kMasterChannel[] = "Master";

struct DmrTransportInfo {
  std::string CurrentTransportState;
  std::string CurrentTransportStatus;
  std::string CurrentSpeed;
};

struct DmrMediaInfo {
  int32_t NrTracks = 0;
  std::string MediaDuration;
  std::string CurrentURI;
  std::string CurrentURIMetaData;
  std::string NextURI;
  std::string NextURIMetaData;
  std::string PlayMedium;
  std::string RecordMedium;
  std::string WriteStatus;
};

struct DmrPositionInfo {
  int32_t Track = 0;
  std::string TrackDuration;
  std::string TrackMetaData;
  std::string TrackURI;
  std::string RelTime;
  std::string AbsTime;
  int32_t RelCount = 0;
  int32_t AbsCount = 0;
};

// Of volume and mute alike.
struct DmrVolumeInfo {
  std::string channel;  // "Master" whenever the answer is XML
  int32_t value = 0;
};

void ParseTransportInfo(const DmrActionResult& result, DmrTransportInfo& info);
void ParseMediaInfo(const DmrActionResult& result, DmrMediaInfo& info);
void ParsePositionInfo(const DmrActionResult& result, DmrPositionInfo& info);
void ParseVolume(const DmrActionResult& result, DmrVolumeInfo& info);
void ParseMute(const DmrActionResult& result, DmrVolumeInfo& info);

// Where the renderer plays, in seconds; -1 when it doesn't tell. The duration of the cast, if
// known, stands in for one that the answer lacks.
int64_t PositionSeconds(const DmrPositionInfo& answer, int64_t castDuration);

// None for an empty element too.
std::optional<std::string> GetFirstElementText(const upnp::XmlNode& document, const char* tag);

}  // namespace dlna
