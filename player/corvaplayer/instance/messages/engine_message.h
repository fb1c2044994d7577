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
  Values write(const corvaplayer::ItemList& items) { return WriteItems(items, mItems, mParcel); }
  // Many records begin with their own two codes.
  void beginRecord(int32_t what, int32_t extra);
  // Sends the parcel as an info-extend event.
  void report(int32_t what, int32_t extra = 0);
  void reportInfo(int32_t code) { report(TYPE_MSG_ZPLAYER_UP, code); }
  static void logValues(const char* format, const Values& values);

  void onPrepared();
  void onSubtitle();
  void onVideoSize();
  void onSeekDone();
  void onFirstFrame();
  void onFirstPtsAfterSeek();

  void onSourceState();
  void onSegment();
  void onSliceBegin();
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
  void onStopStatistics();
  void onBitrate();
  void onBitrateSwitch();
  void onMonitor();
  void onAvSync();
  void onMultiDownloadSwitch();
  void onBufferAdaptation();

  CorvaPlayerInterface& mInstance;
  const AMessage& mItems;
  Parcel mParcel;
};
