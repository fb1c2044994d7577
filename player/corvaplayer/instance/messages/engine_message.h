#pragma once

#include <optional>

#include "media/pipeline/engine/message_items.h"
#include "media/player_types/parcel.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/item_list.h"
#include "player/corvaplayer/instance/report_codes.h"

// One message of the engine on its way to becoming events. It lives for one call of ProcessZudMsg.
class EngineMessage {
 public:
  EngineMessage(CorvaPlayerInterface& instance, const AMessage& items)
      : mInstance(instance), mItems(items) {}

  static PlayerLog log() { return PlayerLog::OfThread("interface_instance"); }
  void dispatch(int32_t code);

 private:
  using Values = std::vector<std::string>;

  bool has(const char* name) const { return FindInt32(mItems, name).has_value(); }
  int32_t int32(const char* name, int32_t fallback = 0) const {
    return FindInt32(mItems, name).value_or(fallback);
  }
  int64_t int64(const char* name) const { return FindInt64(mItems, name).value_or(0); }
  // What the event holds goes to the end of the parcel.
  Values write(int32_t event, int32_t what = 0, int32_t extra = 0) {
    return WriteItems(corvaplayer::EventItems(event, what, extra), mItems, mParcel);
  }
  // Sends the parcel as an info-extend event.
  void send(int32_t what, int32_t extra);
  // Both, with the values filled into a line of the log.
  void report(int32_t what, int32_t extra = 0, const char* logText = nullptr);
  void reportInfo(int32_t code, const char* logText = nullptr) {
    report(TYPE_MSG_ZPLAYER_UP, code, logText);
  }
  // Makes the item the value that an info code tells; false when it is missing.
  bool takeValue(const corvaplayer::Item& item);
  static void logValues(const char* format, const Values& values);

  void onPrepared();
  void onSubtitle();
  void onVideoSize();
  void onSeekDone();
  void onFirstFrame();
  void onFirstPtsAfterSeek();

  void onSourceState();
  void onSegment();
  void noteSlice(int32_t index);
  void onBufferState();
  void onUnderflow();
  void onBufferDone();
  void onNetwork();

  void onError();
  static void resetDecoderReleaseRule();
  void onInfo();
  bool reportFailure(int32_t code, int32_t cause);
  bool reportFeature(int32_t code);

  void onPreparedStatistics();
  void onBitrate();
  void onBitrateSwitch();
  void onAvSync();

  CorvaPlayerInterface& mInstance;
  AMessage mItems;  // the engine's, and what the instance adds
  Parcel mParcel;
};
