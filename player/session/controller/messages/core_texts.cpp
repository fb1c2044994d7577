/*
 * Turns positional parameter lists into report texts made of keys and values. Each public function
 * describes its list as a constexpr table of keys, value types and, where needed, explicit
 * indices, and fieldsText walks that table to fetch and append the values. Text order follows the
 * tables, while the indices follow the list, so the two can differ. Nothing is shared between
 * calls. Only prepareStageText has further effects: it logs the stages and hands one value back
 * through a reference.
 */
#include "player/session/controller/messages/core_texts.h"

#include <span>

#include "player/session/base/report_text.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// Names one item of a list. Without an index it is the one after the field before.
struct Field {
  // Holds the separator too, "=" included, because the key goes to the report exactly as written
  // here.
  const char* key;
  Param::Type type = Param::kInt32;
  // A negative value asks for the running position. Position 0 therefore still works as an
  // explicit index.
  int index = -1;
};
constexpr auto kLong = Param::kInt64;
constexpr auto kReal = Param::kFloat;
constexpr auto kInt = Param::kInt32;

// Reads one value per table entry with the getter that fits its type. The entry's type has to
// match what the list holds at that position, since nothing here checks or converts it.
ReportText fieldsText(const Param& param, std::span<const Field> fields) {
  ReportText report;
  // Starting one below zero makes a first field without an index read position 0.
  int index = -1;
  for (const Field& field : fields) {
    // An explicit index also moves the running position. With fields {none, 4, none, 7, none} the
    // positions read are 0, 4, 5, 7 and 8.
    index = field.index >= 0 ? field.index : index + 1;
    // The four tests exclude one another. A field of some further type would add nothing to the
    // report and still use up its position.
    if (field.type == kInt) report.add(field.key, param.getInt32(index));
    if (field.type == kLong) report.add(field.key, param.getInt64(index));
    if (field.type == kReal) report.add(field.key, param.getFloat(index));
    if (field.type == Param::kString) report.add(field.key, orEmpty(param.getString(index)));
  }
  return report;
}

}  // namespace

std::string prepareStageText(const Param& param, bool withPlaylistTimes, int& extras) {
  // The positions come out as 0, 4, 5, 7, 8, 9, 10, 11 and 12. Inserting an entry without an index
  // shifts those after it up to the next explicit one.
  constexpr Field kStages[] = {{"D_CDN_ONPrepare=", kLong},
                               {"D_CDN_ONPrepare_open=", kLong, 4},
                               {"D_CND_OPEN_AVIO=", kLong},
                               {"D_CND_OPEN_Header=", kLong, 7},
                               {"D_CDN_Find_StreamInfo=", kLong},
                               {"D_PIPE_Create=", kLong},
                               {"D_CDN_READ_First_Frame=", kLong},
                               {"D_Decode_First_Frame=", kLong},
                               {"extras="}};
  // These read positions 2 and 3, which kStages jumps over between its first two entries.
  constexpr Field kPlaylistTimes[] = {{"D_CDN_M3U8_Download=", kLong, 2},
                                      {"D_CDN_M3U8_Parser=", kLong}};
  // The caller needs this value as a number besides its place in the text. Position 12 is also
  // where the running count puts "extras=", so a change to one must be made to the other.
  extras = param.getInt32(12);
  logDebug("MirvoPlayer::onInfoExtend, prepareTotalTime = %" PRId64 ", ffmpegOpenTime = %" PRId64
           ", findStreamInfoTime = %" PRId64 ", ffReadTime = %" PRId64 ", ffDecodeTime = %" PRId64
           ", badNetNoSpeedLimit = %d",
           param.getInt64(0), param.getInt64(4), param.getInt64(8), param.getInt64(10),
           param.getInt64(11), extras);
  ReportText report = fieldsText(param, kStages);
  // The playlist times land behind "extras=" in the text, although they stand before it in the
  // list.
  if (withPlaylistTimes) report.append(fieldsText(param, kPlaylistTimes).str());
  logVerbose("MirvoPlayer::onInfoExtend, para.str = %s", report.str().c_str());
  return report.str();
}

std::string bufferAdaptText(const Param& param) {
  // No explicit index is needed: the fields read positions 0 to 4 in order, and only the last is
  // 64 bits wide.
  constexpr Field kFields[] = {{"beforeTargetBuffer="},
                               {"afterTargetBuffer="},
                               {"currentBuffer="},
                               {"currentBitrate="},
                               {"playDuration=", kLong}};
  return fieldsText(param, kFields).str();
}

std::string abrSwitchText(const Param& param) {
  // The 31 entries read positions 0 to 30 without a gap, so the table's order is the list's order.
  // The two factors at 16 and 17 are floats, and the durations at 23 and 26 are 64-bit. A new
  // field belongs at the end unless the entry after it gets an explicit index.
  constexpr Field kFields[] = {{"isSuccess="},
                               {"curDownloadChunkIndex="},
                               {"curPlayingChunkIndex="},
                               {"gearBeforeSwitch="},
                               {"gearAfterSwitch="},
                               {"curChunkSpeed="},
                               {"curChunkAvgSpeed="},
                               {"curChunkVariance="},
                               {"speedShakeLevel="},
                               {"currentBufferInMs="},
                               {"safeHoldBufferInMs="},
                               {"predictChunkBitrate="},
                               {"predictChunkSpeed="},
                               {"timeAfterPlay="},
                               {"timeAfterSeek="},
                               {"abrDownLoadM3u8Time="},
                               {"abrGearSwitchUpFactor=", kReal},
                               {"abrGearSwitchDwonFactor=", kReal},
                               {"abrGearImpairmentCount="},
                               {"maxBufferInMs="},
                               {"minBufferInMs="},
                               {"abrSwitchID="},
                               {"abrSwitchMethod="},
                               {"abrDurationFromStart=", kLong},
                               {"abrTimeoutIndex="},
                               {"abrTimeoutCount="},
                               {"abrTimeoutDurationFromStart=", kLong},
                               {"abrTimeoutCurrentSetting="},
                               {"abrChangeGearNumber="},
                               {"abrChangeGearOnSeekNumber="},
                               {"abrScheme="}};
  // This pair is constant and does not come from the list, so it is written with its own closing
  // ";".
  return fieldsText(param, kFields).append("isAuto=1;").str();
}

std::string jitterText(const Param& param) {
  // Positions 0 and 1 are strings, 2 and 3 are 64-bit numbers.
  constexpr Field kFields[] = {{"jitevent_ip=", Param::kString},
                               {"jitevent_url=", Param::kString},
                               {"jitevent_duration=", kLong},
                               {"jitevent_income=", kLong}};
  return fieldsText(param, kFields).str();
}

std::string playerMonitorText(const Param& param, int64_t position, int fileFormat) {
  // Positions 5, 6 and 7 are written in reverse, as 7, 6, 5. The explicit 8 then takes the count
  // past them; without it the next field would read 6 again.
  constexpr Field kEvent[] = {{"currentIndex="},
                              {"eventType="},
                              {"errorCode="},
                              {"currentDropFrames="},
                              {"currentUnsyncCount="},
                              {"currentPlaytime=", kInt, 7},
                              {"decodingType=", kInt, 6},
                              {"videoCodec=", kInt, 5},
                              {"videoDecodeDroppedFramesTotal=", kInt, 8},
                              {"videoRenderDroppedFramesTotal="},
                              {"audioDecodeDroppedFramesTotal="},
                              {"audioRenderDroppedFramesTotal="}};
  // Each fieldsText call counts from the start, so the first index has to be given. From 12 the
  // fields run to 18, then read 20, 19, 21 and finally 22.
  constexpr Field kTotals[] = {{"audioDecodeInputTotal=", kInt, 12},
                               {"audioDecodeOutputTotal="},
                               {"videoDecodeInputTotal="},
                               {"videoDecodeOutputTotal="},
                               {"frameRate="},
                               {"sampleRate="},
                               {"avgVideoDecodeFrameRate=", kReal},
                               {"avgAuidoDecodeFrameRate=", kReal, 20},
                               {"avgVideoRenderFrameRate=", kReal, 19},
                               {"avgAudioRenderFrameRate=", kReal, 21},
                               {"avgVideoRenderCost=", kReal}};
  // The list is split over two tables so that the position and the file format, which are not in
  // it, can stand between them.
  return fieldsText(param, kEvent)
      .add("currentPosition=", position)
      .add("fileFormat=", fileFormat)
      .append(fieldsText(param, kTotals).str())
      .str();
}

}  // namespace MirvoPlayerNS
