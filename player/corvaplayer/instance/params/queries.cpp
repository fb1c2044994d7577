// GetParameter and invoke.

#include <algorithm>

#include "media/pipeline/engine/message_items.h"
#include "media/player_types/parameter_keys.h"
#include "media/player_types/parcel.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/item_list.h"
#include "player/corvaplayer/instance/log_fill.h"

using namespace corvaplayer;

namespace {
// Answers questions about the running playback from a table that pairs each key with the items to
// ask the engine for and the items to reply with. GetParameter finds the row, builds a request
// that already holds the fallbacks, lets the engine fill it in, and writes the answer items to the
// reply in the order of the row. A failed query ends the call only for rows marked as lists; the
// others answer with their defaults. invoke stands apart from the table and handles a few numbered
// commands. Both hold the instance's lock throughout.
constexpr int32_t kKeyAdaptationCounters = 1610;

// One row of the table. Request and answer may differ: a single item can ask for a whole set, and
// the answer then names each item to pick out of the filled message.
struct Question {
  int32_t key;
  ItemList request;  // the engine matches a question by name and type; empty: it isn't asked
  // The order here is the order in the reply, so moving an item changes what a reader of the
  // parcel gets. The second argument of an item is the value it falls back to.
  ItemList answer;
  // Null means that a successful answer isn't logged. Otherwise its conversions are filled with
  // the answer's values in their order.
  const char* answerText = nullptr;
  // It only adds a log line when the query fails; the result of the call doesn't depend on it.
  const char* failureText = nullptr;
  bool isList = false;  // no defaults when the query fails
};

// A question whose answer comes in the same item.
Question Plain(int32_t key, Item item, const char* answerText, const char* failureText = nullptr) {
  // The item is both asked and answered, so its default travels in the request and comes back when
  // the engine doesn't replace it.
  return {key, {item}, {item}, answerText, failureText};
}

Question List(int32_t key, const char* request, ItemList answer) {
  // The request is one integer whose name stands for the whole set, so it carries none of the
  // answer's defaults. These apply only to single items that a successful query left out.
  return {.key = key, .request = {I32(request)}, .answer = std::move(answer), .isList = true};
}

// Three keys share this request and differ in what they pick from its answer: the width, the
// height or both. When the query fails they still answer, with 16 and 9 as the defaults.
Question Aspect(int32_t key, ItemList answer) {
  return {key,
          {I32("display aspect ratio")},
          std::move(answer),
          nullptr,
          "DKeyDisplayAspectRatio return error, bitrate may be wrong"};
}

const Question* QuestionOf(int32_t key) {
  // Built once, on the first call, and kept until the program ends, so a pointer to a row stays
  // valid after the return.
  static const Question kQuestions[] = {
      {1200, {}, {I32("always two", 2)}},
      Plain(DKeyCurrentBitRate, I64("current bit rate"), nullptr,
            "DKeyCurrentBitRate return error, bitrate may be wrong"),
      {KEY_PARAMETER_NETSOURCE_URL,
       {I32("current netsource url")},
       {CountedText("current netsource url")},
       "DKeyCurrentNetUrl return :%s",
       "DKeyCurrentNetUrl return error, url may be wrong"},
      Aspect(1502, {I32("width", 16)}),
      Aspect(1503, {I32("height", 9)}),
      Aspect(DKeyDisplayAspectRatio, {I32("width", 16), I32("height", 9)}),
      {KEY_PARAMETER_NETSOURCE_URL_RESPHEADER,
       {I32("current url response header")},
       {CountedText("current url response header")},
       "DKeyCurrentUrlRespHeader return :%s",
       "DKeyCurrentUrlRespHeader return error, url may be wrong"},
      {KEY_PARAMETER_FILM_TRACKS, {I32("film tracks")}, {Text("film tracks")}},
      Plain(DKeyDecoderType, I32("decoder type"), "DKeyDecoderType return :%d",
            "Get decoder type return error!"),
      Plain(DKeySourceCodecType, I32("source codec type"), "DKeySourceCodecType return :%d",
            "Get source codec type return error!"),
      Plain(DKeyVideoFrameRate, F64("video frame rate", 15), "DKeyVideoFrameRate return :%lf",
            "Get video frame rate return error!"),
      Plain(DKeyVideoBitrate, I64("avg video bitrate"), "DKeyVideoBitrate return :%lld",
            "Get video avg bitrate return error!"),
      Plain(DKeyVideoKeyFrameSize, I64("video key frame size"),
            "DKeyVideoKeyFrameSize return :%lld", "Get video avg keyframe return error!"),
      List(kKeyAdaptationCounters, "BA count info",
           {I32("bwe_gear_count"),
            I32("bwe_upgear_count"),
            I32("bwe_downgear_count"),
            I32("bwe_adaptive_count"),
            I32("bwe_real_adaptive_count"),
            I32("bwe_adaptive_wrong_count"),
            I32("predict_wrong_count"),
            I32("gear0_playing_time"),
            I32("gear1_playing_time"),
            I32("gear2_playing_time"),
            I32("gear3_playing_time"),
            I32("gear4_playing_time"),
            I32("gear5_playing_time"),
            I32("gear6_playing_time"),
            I32("gear7_playing_time"),
            I32("gear8_playing_time"),
            I32("gear9_playing_time"),
            I32("abr_scheme"),
            I32("model_version"),
            I32("max_buffer_bytes"),
            I32("hd_up_time"),
            I32("hd2_up_time"),
            I32("hd3_up_time"),
            I32("hd_up_buffer"),
            I32("hd2_up_buffer"),
            I32("hd3_up_buffer"),
            I32("hd_up_ts"),
            I32("hd2_up_ts"),
            I32("hd3_up_ts"),
            I32("sd_down_time"),
            I32("hd_down_time"),
            I32("hd2_down_time"),
            I32("sd_down_buffer"),
            I32("hd_down_buffer"),
            I32("hd2_down_buffer"),
            I32("start_gear_method"),
            I32("start_gear_index"),
            I32("stream_type_code")}),
      List(1620, "Qoe calc info", {I32("occur skip ts")}),
      List(1707, "buffer state set",
           {I64("buffer size in ms", -1), I64("buffer max in ms", -1), I32("buffer min in ms", -1),
            I32("buffer size in bytes", -1), I32("buffer max in bytes", -1),
            I32("adaptive speed limit", -1), I32("current video bitrate", -1)}),
      {1709,
       {I64("source consumed size"), I64("play duration")},
       {I64("source consumed size"), I64("play duration")}},
      {2019,
       {I32("player_monitor_info")},
       {I32("player_monitor_msg_event_type"),
        I32("player_monitor_msg_is_265"),
        I32("player_monitor_msg_is_hw"),
        I32("player_monitor_msg_play_time"),
        I32("player_monitor_msg_current_unsync_count"),
        I32("player_monitor_msg_total_video_decode_drop"),
        I32("player_monitor_msg_total_video_render_drop"),
        I32("player_monitor_msg_total_audio_decode_drop"),
        I32("player_monitor_msg_total_audio_render_drop"),
        I32("player_monitor_msg_total_audio_decode_input"),
        I32("player_monitor_msg_total_audio_decode_output"),
        I32("player_monitor_msg_total_video_decode_input"),
        I32("player_monitor_msg_total_video_decode_output"),
        I32("player_monitor_msg_total_video_stuck"),
        I32("player_monitor_msg_total_audio_stuck"),
        I32("player_monitor_msg_total_videoy_audion"),
        I32("player_monitor_msg_total_videon_audion"),
        I32("player_monitor_msg_total_videon_audioy"),
        I32("player_monitor_msg_total_black_screen"),
        I32("player_monitor_msg_total_green_screen"),
        I32("player_monitor_msg_total_blurred_screen"),
        I32("player_monitor_msg_frame_rate"),
        I32("player_monitor_msg_sample_rate"),
        F32("player_monitor_msg_avg_video_decode_rate"),
        F32("player_monitor_msg_avg_video_render_rate"),
        F32("player_monitor_msg_avg_audio_decode_rate"),
        F32("player_monitor_msg_avg_audio_render_rate"),
        F32("player_monitor_msg_avg_video_render_cost")}},
      Plain(KEY_PARAMETER_ACCURATE_SEEK, I32("source enable accurate seek"),
            "getParameter KEY_PARAMETER_ACCURATE_SEEK:%d"),
      Plain(KEY_PARAMETER_AVG_SPEED_BEFORE_BUFFERING, I32("avg speed before buffering"),
            "getParameter KEY_PARAMETER_AVG_SPEED_BEFORE_BUFFERING:%d"),
      Plain(KEY_PARAMETER_AVG_BITRATE_BEFORE_BUFFERING, I32("avg bitrate before buffering"),
            "getParameter KEY_PARAMETER_AVG_BITRATE_BEFORE_BUFFERING:%d"),
      Plain(KEY_PARAMETER_IS_SUPPORT_CHANGE_DATASOURCE, I32("support change source"),
            "KEY_PARAMETER_IS_SUPPORT_CHANGE_DATASOURCE"),
      {DKeyGetAudioVolume,
       {I32("get audio volume")},
       {F32("get audio volume")},
       "getParameter DKeyGetAudioVolume: %f"},
      List(3604, "abr impairment info",
           {I32("impairment category"),
            I32("lowest gear ts count"),
            I32("avg download speed"),
            I32("lowest gear", -1),
            I32("current gear", -1),
            I32("avaiable lowest gear", -1),
            I64("full buffer bytes", -1),
            I32("full buffer duration", -1),
            I32("abr switch method", -1),
            I64("duration after start", -1),
            I64("duration after seek", -1),
            I32("is abr", -1),
            I32("trace route code", -1),
            I32("trace route ip", -1),
            I32("trace route sent", -1),
            I32("trace route ack", -1),
            F32("trace route maxrtt", -1),
            F32("trace route minrtt", -1),
            F32("trace route avgrtt", -1),
            I32("hist max buffer", -1),
            I32("frame list count", -1),
            I32("current buff bytes", -1),
            I32("nc mem queue size", -1),
            I32("nc ext size", -1),
            I32("nc incomplete", -1),
            I32("trace route delta secs", -1),
            I32("abr current gear ts number", 1),
            I32("abr timeout flag"),
            I32("abr pre ts download time"),
            I32("abr current ts download time"),
            I32("abr ts number from start", 1),
            I32("abr ts number from seek"),
            I32("abr pre download gear", -1),
            I32("abr start gear method", -1),
            I32("abr start gear index", -1),
            I32("abr pre switch method", -1),
            I32("abr seek gear index", -1)}),
  };
  // The search compares the key field alone and stops at the first match, so a second row with the
  // same key would never be reached.
  const auto* found = std::ranges::find(kQuestions, key, &Question::key);
  // Null tells the callers that the key is unknown; both of them check for it.
  return found == std::end(kQuestions) ? nullptr : found;
}

// It holds the fallbacks, so that an item which the engine leaves alone answers its own.
AMessage RequestOf(const Question& question) {
  // The defaults take a detour through a parcel: written from an empty message, each item yields
  // its fallback, and reading them back stores it under the item's name and type. For the video
  // frame rate the request thus starts out with 15.
  Parcel fallbacks;
  WriteItems(question.request, AMessage(), fallbacks);
  // Reading has to begin at the first item that was written.
  fallbacks.setDataPosition(0);
  AMessage request;
  ReadItems(question.request, fallbacks, request);
  return request;
}

// A counter that is missing repeats the one before it.
void WriteCounters(const ItemList& counters, const AMessage& answer, Parcel& reply) {
  // The value lives outside the loop so that it carries over, and -1 goes out until a first
  // counter is found. If the first is missing, the second is 3 and the third is missing, the reply
  // holds -1, 3, 3.
  int32_t value = -1;
  for (const Item& counter : counters) {
    answer.findInt32(counter.name, &value);
    // Each counter writes exactly one integer, found or not, so the positions in the reply stay
    // fixed.
    reply.writeInt32(value);
  }
}
}  // namespace

// Gives a copy of the items that GetParameter writes for the key, in the same order, so that a
// reply can be taken apart again. An unknown key gives an empty list.
ItemList corvaplayer::AnswerItems(int32_t key) {
  const Question* question = QuestionOf(key);
  return question ? question->answer : ItemList();
}

// Looks up the row, asks the engine and writes the answer. PLAYER_OK doesn't prove that the engine
// answered: for a row that isn't a list it may stand for defaults alone.
int32_t CorvaPlayerInterface::GetParameter(int32_t key, Parcel* reply) {
  const std::scoped_lock lock(mLock);
  log().verbose("GetParameter, key = %d", key);
  // An engine is needed even for key 1200, whose answer is the constant 2 and which asks nothing.
  if (!reply || !engine()) return PLAYER_INVALID_OPERATION;
  const Question* question = QuestionOf(key);
  if (!question) return PLAYER_INVALID_OPERATION;

  AMessage answer = RequestOf(*question);
  // An empty request skips the query, and the defaults of the answer items are then all there is.
  if (!question->request.empty() && !ask(answer)) {
    // A list leaves before anything is written, so the caller's reply stays as it was.
    if (question->isList) return PLAYER_INVALID_OPERATION;
    // The call goes on after this line. If the query for key 1502 fails, for example, the reply
    // still gets the width 16 and the result is PLAYER_OK.
    if (question->failureText) log().verbose("%s", question->failureText);
  }
  // The counters can't go through WriteItems, because a missing one has to repeat its predecessor
  // and not fall back to a default of its own.
  if (key == kKeyAdaptationCounters) {
    WriteCounters(question->answer, answer, *reply);
    return PLAYER_OK;
  }
  // Besides filling the reply this returns the written values as text, which the log line below
  // reuses.
  const std::vector<std::string> values = WriteItems(question->answer, answer, *reply);
  if (question->answerText) log().verbose("%s", FillLogText(question->answerText, values).c_str());
  return PLAYER_OK;
}

// Runs a command whose number is the first integer of the request. The reply must not be null,
// although none of the commands here writes to it.
int32_t CorvaPlayerInterface::invoke(Parcel& request, Parcel* reply) {
  const std::scoped_lock lock(mLock);
  // An engine alone isn't enough: the instance must also have left the idle state.
  if (!reply || !hasEngineIn(~INSTANCE_IDLE)) {
    log().error("INVOKE failed: wrong state %X", state());
    return PLAYER_INVALID_OPERATION;
  }
  log().verbose("INVOKE %d", static_cast<int>(request.dataSize()));
  // The caller may have left the position at the end of what it wrote.
  request.setDataPosition(0);
  int32_t id = 0;
  // A request too short to hold a number ends here with the parcel's own error, before any command
  // is chosen.
  if (const int32_t error = request.readInt32(&id)) return error;
  log().verbose(" INVOKE ID IS : %d", id);
  switch (id) {
    case INVOKE_ID_GET_TRACK_INFO:
    case 4:  // these are taken, without effect
    case 5:
    case 6:
      return PLAYER_OK;
    case INVOKE_ID_PRINT_DUMP_INFO:
      // The flag is read for the log only; the dump doesn't depend on it.
      log().verbose(" START--INVOKE_ID_PRINT_DUMP_INFO flag: %d", request.readInt32());
      engine()->Dump();
      return PLAYER_OK;
    // An unknown number gets PLAYER_UNKNOWN_ERROR, which sets it apart from the refusal for a
    // wrong state above.
    default:
      log().verbose(" ERROR INVOKE_ID_PRINT_DUMP_INFO ");
      return PLAYER_UNKNOWN_ERROR;
  }
}
