/*
 * Fills the reports that StatisticsMessages collects, with texts and counts under fixed keys. The
 * recording functions write through a Report, which keeps the lock while it lives, so another
 * thread takes a report before or after such a write but not in the middle. Stop values are asked
 * from the modules first and written afterwards.
 */
#include "media/rezav/config/statistics.h"

#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"

namespace {

AString Describe(const VideoTrackInfo& track) {
  return AString::format("width:%d,height:%d,codec:%s", track.codec.width, track.codec.height,
                         GetVideoCodecName(track.codec.codecType));
}

AString Describe(const AudioTrackInfo& track) {
  return AString::format("channel:%d,samplerate:%d,codec:%s", track.codec.channels,
                         track.codec.sampleRate, GetAudioCodecName(track.codec.codecType));
}

AString Describe(const SubtitleCodecInfo& track) {
  return AString::format("codec:%s", GetSubtitleCodecName(track.codecType));
}

// The kind becomes part of the keys, as in "statis audio track num", so the kinds share a report
// without clashing. Recording a kind again replaces its items; an empty list gives the count 0 and
// an empty text.
template <class Track>
void RecordTracks(AMessage& items, const char* kind, const std::deque<Track>& tracks) {
  AString text;
  for (int index = 0; const Track& track : tracks)
    text.append(AString::format("%s track(%d):%s. ", kind, index++, Describe(track).c_str()));
  items.setInt32(AString::format("statis %s track num", kind), static_cast<int32_t>(tracks.size()));
  items.setString(AString::format("statis %s track info", kind), text);
}

// A query answers one question only.
int64_t Ask(ZudGeneralConfig* config, std::string_view question) {
  const auto query = std::make_shared<AMessage>();
  int64_t answer = 0;
  // The entry names the question, and its 0 is the result if no handler changes it.
  query->setInt64(question, answer);
  Query<IParamGetHandler>(config)->GetParam(query);
  query->findInt64(question, &answer);
  return answer;
}

}  // namespace

SMsg StatisticsMessages::Take(SMsg& report) {
  const std::scoped_lock lock(mLock);
  SMsg copy = report;
  // Only the items go, after the copy was made; the rest of the message stays for the next round.
  report.param.clear();
  return copy;
}

int32_t RecordTrackStatistics(StatisticsMessages* statistics, const SMediaInfo& tracks) {
  // Held in a local so that one lock spans the three kinds.
  const auto report = statistics->GetPreparedReport();
  RecordTracks(report->param, "video", tracks.video);
  RecordTracks(report->param, "audio", tracks.audio);
  RecordTracks(report->param, "subtitle", tracks.subtitle);
  return ME_OK;
}

int32_t RecordSubtitleTrackStatistics(StatisticsMessages* statistics, const SMediaInfo& tracks) {
  const auto report = statistics->GetSubtitleReport();
  RecordTracks(report->param, "subtitle", tracks.subtitle);
  return ME_OK;
}

int32_t RecordStopStatistics(StatisticsMessages* statistics) {
  const int64_t position = Ask(statistics->GetOwner(), "current position");
  const int64_t duration = Ask(statistics->GetOwner(), "duration");
  const AString text =
      AString::format("stop statistics, stop position: %ldfile duration: %ld", position, duration);
  // The lock is taken only here, so the modules answer the questions above without it.
  statistics->GetStopReport()->param.setString("statis stop info", text);
  return ME_OK;
}

int32_t AppendStatisticString(StatisticsMessages* statistics, std::string_view key,
                              const AString& text) {
  const auto report = statistics->GetPreparedReport();
  AString whole;
  // "a" followed by "b" becomes "a + b". Finding and setting happen under one lock, so parallel
  // calls do not lose a text.
  if (report->param.findString(key, &whole)) whole.append(" + ");
  whole.append(text);
  report->param.setString(key, whole);
  return ME_OK;
}
