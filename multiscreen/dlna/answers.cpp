/*
 * Turns the XML text of a renderer's answer into the plain structs of the header. Each parser
 * builds an AnswerReader, which parses the text once, and then copies one element after another
 * into the caller's struct. Without a parsed document each lookup comes back empty, so the struct
 * stays as the caller filled it. PositionSeconds works on a position struct that is already filled
 * and chooses between its two clocks.
 */
#include "multiscreen/dlna/answers.h"

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "common/osal/number_text.h"
#include "multiscreen/dlna/text.h"

namespace dlna {
namespace {

// Lives for one parser call and holds the parsed document, or nothing when the result has no
// answer text or the parse yields none.
class AnswerReader {
 public:
  explicit AnswerReader(const DmrActionResult& result)
      : mDocument(result.answerText ? upnp::XmlNode::parse(*result.answerText) : std::nullopt) {}

  bool isXml() const { return mDocument.has_value(); }

  std::optional<std::string> text(const char* tag) const {
    return mDocument ? GetFirstElementText(*mDocument, tag) : std::nullopt;
  }
  // The fallback is the field's own value, so a missing or empty element writes the field back
  // unchanged.
  void read(const char* tag, std::string& field) const { field = text(tag).value_or(field); }
  void read(const char* tag, int32_t& field) const {
    // Only a missing or empty element keeps the old number; other text is replaced by what
    // LeadingInt32 makes of it.
    if (const auto number = text(tag)) field = LeadingInt32(*number);
  }

 private:
  const std::optional<upnp::XmlNode> mDocument;
};

}  // namespace

std::optional<std::string> GetFirstElementText(const upnp::XmlNode& document, const char* tag) {
  const auto element = document.findFirst(tag);
  return element ? element->text() : std::nullopt;
}

void ParseTransportInfo(const DmrActionResult& result, DmrTransportInfo& info) {
  const AnswerReader answer(result);
  answer.read("CurrentTransportState", info.CurrentTransportState);
  answer.read("CurrentTransportStatus", info.CurrentTransportStatus);
  answer.read("CurrentSpeed", info.CurrentSpeed);
}

void ParseMediaInfo(const DmrActionResult& result, DmrMediaInfo& info) {
  const AnswerReader answer(result);
  answer.read("NrTracks", info.NrTracks);
  answer.read("MediaDuration", info.MediaDuration);
  answer.read("CurrentURI", info.CurrentURI);
  answer.read("CurrentURIMetaData", info.CurrentURIMetaData);
  answer.read("NextURI", info.NextURI);
  answer.read("NextURIMetaData", info.NextURIMetaData);
  answer.read("PlayMedium", info.PlayMedium);
  answer.read("RecordMedium", info.RecordMedium);
  answer.read("WriteStatus", info.WriteStatus);
}

void ParsePositionInfo(const DmrActionResult& result, DmrPositionInfo& info) {
  const AnswerReader answer(result);
  answer.read("Track", info.Track);
  answer.read("TrackDuration", info.TrackDuration);
  answer.read("TrackMetaData", info.TrackMetaData);
  answer.read("TrackURI", info.TrackURI);
  answer.read("RelTime", info.RelTime);
  answer.read("AbsTime", info.AbsTime);
  answer.read("RelCount", info.RelCount);
  answer.read("AbsCount", info.AbsCount);
}

// Some renderers fill only the absolute time, and others count it from elsewhere.
int64_t PositionSeconds(const DmrPositionInfo& answer, int64_t castDuration) {
  const int64_t relative = TimeTextToSeconds(answer.RelTime);
  const int64_t absolute = TimeTextToSeconds(answer.AbsTime);
  int64_t duration = TimeTextToSeconds(answer.TrackDuration);
  if (duration <= 0) duration = castDuration;
  // The relative time wins when it is positive, when both times agree (-1 and -1 included), or
  // when the absolute time lies at or past the end and so can't be a place in this media. With
  // relative 0 and duration 300, an absolute 75 falls through and is used, while an absolute 4000
  // is refused and gives 0.
  if (relative == absolute || relative > 0 || (duration > 0 && absolute >= duration)) {
    return relative;
  }
  // A relative 0 beside an absolute -1 ends here as 0, so a renderer that did tell a time isn't
  // reported as silent.
  return std::max<int64_t>(absolute, 0);
}

void ParseVolume(const DmrActionResult& result, DmrVolumeInfo& info) {
  const AnswerReader answer(result);
  // Depends on the document alone, so the channel can be set while the value is still the
  // caller's.
  if (answer.isXml()) info.channel = kMasterChannel;
  answer.read("CurrentVolume", info.value);
}

void ParseMute(const DmrActionResult& result, DmrVolumeInfo& info) {
  const AnswerReader answer(result);
  if (answer.isXml()) info.channel = kMasterChannel;
  const auto text = answer.text("CurrentMute");
  if (!text) return;
  // UPnP spells a boolean in three ways.
  const std::string word = LowerCase(Trimmed(*text));
  // " TRUE " and "Yes" give 1. Other words, "false" and "no" among them, go through LeadingInt32,
  // as do "1" and "0".
  info.value = word == "true" || word == "yes" ? 1 : LeadingInt32(word);
}

}  // namespace dlna
