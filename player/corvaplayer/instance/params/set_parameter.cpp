// SetParameter: the keys of the tables, and those with steps of their own.

#include <algorithm>

#include "common/osal/log_text.h"
#include "common/osal/saturated.h"
#include "media/libnetcache/api/mvcache.h"
#include "media/player_types/parameter_keys.h"
#include "media/player_types/parcel.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/log_fill.h"
#include "player/corvaplayer/instance/params/sent_keys.h"

using namespace corvaplayer;

// Takes a key and a parcel of items and applies them to the instance, its stored settings or the
// running engine. Under the lock, SetParameter rewinds the parcel and passes it to a short-lived
// ParameterRequest, whose apply first picks the keys with an answer of their own, then those of
// keep, and last the rows of the two tables. Items are taken from the parcel one after another, so
// the order of the reads in each method is the format that callers must write.
struct SubtitleStyle;

// One call of SetParameter, with the instance's lock held.
class ParameterRequest {
 public:
  // Holds references only, so it must not outlive the call that created it.
  ParameterRequest(CorvaPlayerInterface& instance, Parcel& items)
      : mInstance(instance), mItems(items) {}

  int32_t apply(int32_t key);

 private:
  PlayerLog log() const { return mInstance.log(); }
  // The stored parameters of the instance, as opposed to a message for the engine that runs now.
  AMessage& settings() const { return *mInstance.mpEngineParam; }
  // Tells whether there is an engine at all, not whether it accepted what was sent.
  int32_t okWithEngine() const { return mInstance.engine() ? PLAYER_OK : PLAYER_INVALID_OPERATION; }
  std::string readText();
  std::string readCountedText();

  int32_t sendRows(int32_t key);
  int32_t send(const SentKey& row);
  int32_t send(const AMessage& message);
  // False for a key of another kind.
  bool keep(int32_t key);

  int32_t setNetworkTimeout();
  int32_t setHttpDns();
  void setNetAdaption();
  void setHdmiTransparent();
  void setPackageName();
  void setSubtitleOffset();
  void switchDomain();
  int32_t setCutMode();
  int32_t setVisionIndex();
  int32_t setBluetoothMode();
  int32_t switchSubtitles();
  int32_t setSubtitleStyle();
  int32_t setSubtitleFiles(std::initializer_list<const char*> itemOfKind);
  int32_t changeDataSource();

  CorvaPlayerInterface& mInstance;
  Parcel& mItems;
};

int32_t CorvaPlayerInterface::SetParameter(int32_t key, Parcel& items) {
  const std::scoped_lock lock(mLock);
  log().verbose("SetParameter, key = %d", key);
  renewSpentEngine();  // what is set after a stop is meant for the next prepare
  // Each method reads from the current position on, so the parcel has to stand at its first item.
  items.setDataPosition(0);
  return ParameterRequest(*this, items).apply(key);
}

int32_t ParameterRequest::apply(int32_t key) {
  switch (key) {
    case 1505:
      return setNetworkTimeout();
    case 1508:
      return setHttpDns();
    case 2011:
      return setCutMode();
    case 2014:
      return setVisionIndex();
    case 2018:
      return setBluetoothMode();
    case KEY_PARAMETER_CHANGE_DATASOURCE:
      return changeDataSource();
    case KEY_PARAMETER_SUBTITLE_SWITCH:
      return switchSubtitles();
    case KEY_PARAMETER_SUBTITLE_STYLE:
      return setSubtitleStyle();
    case 3302:
      return setSubtitleFiles({"source subtitle path1", "source subtitle path2"});
    case 3303:
      return setSubtitleFiles({"source subtitle load path"});
    default:
      // A key that keep handles answers PLAYER_INVALID_OPERATION although its value was taken.
      // Only a key that keep doesn't know goes on to the tables.
      return keep(key) ? PLAYER_INVALID_OPERATION : sendRows(key);
  }
}

bool ParameterRequest::keep(int32_t key) {
  switch (key) {
    case KEY_PARAMETER_NETADAPTION:
      setNetAdaption();
      break;
    case KEY_PARAMETER_AUDIO_HDMI_TRANSPARENT:
      setHdmiTransparent();
      break;
    case KEY_PARAMETER_SUBTITLE_OFFSET:
      setSubtitleOffset();
      break;
    case 1992:
      setPackageName();
      break;
    case 2300:  // there is no list of tracks, so none can be disabled
      log().verbose("Disable Video Track Failed. (%d,%d)", 0, 0);
      break;
    case 2320:
      ZudLogSetCallback(reinterpret_cast<ZudLogCallback>(mItems.readPointer()));
      break;
    case 2330:
      mInstance.mCurrentPTSMode = mItems.readInt32();
      log().verbose("CorvaPlayerInterface::setParameter, mCurrentPTSMode = %d",
                    mInstance.mCurrentPTSMode);
      break;
    case 2340:
      mInstance.mLiveType = mItems.readInt32();
      break;
    case 2930:
      mItems.readInt32() != 0 ? ZudLogApplyConfig() : ZudLogSetOutput(0);
      break;
    case 3800:
      switchDomain();
      break;
    default:
      return false;
  }
  return true;
}

// Goes through both tables to the end, since a key may have several rows. Each row reads on where
// the one before stopped, and the result of the last one is returned. A key without a row keeps
// the initial PLAYER_INVALID_OPERATION.
int32_t ParameterRequest::sendRows(int32_t key) {
  int32_t result = PLAYER_INVALID_OPERATION;
  for (const std::span<const SentKey> table : {TuningKeys(), OutputKeys()}) {
    for (const SentKey& row : table) {
      if (row.key == key) result = send(row);
    }
  }
  return result;
}

int32_t ParameterRequest::send(const SentKey& row) {
  AMessage message;
  for (const auto& [name, value] : row.constants) message.setInt32(name, value);
  // Fills the message and returns the same values as text, one for each item, so that an index
  // into the row's items also fits this list.
  const std::vector<std::string> values = ReadItems(row.items, mItems, message);
  for (const auto& [text, first, picks] : row.logLines) {
    // Without picks the range runs from first to the end; with picks it starts out empty and the
    // loop fills it. For the values 5, 640, 360, a first of 1 shows 640 and 360, while the picks 2
    // and 0 show 360 and 5. Neither first nor a pick may point beyond the row's items.
    std::vector<std::string> shown(values.begin() + first,
                                   picks.empty() ? values.end() : values.begin() + first);
    for (const size_t pick : picks) shown.push_back(values[pick]);
    const std::string line = FillLogText(text, shown);
    row.rules& kTraced ? log().trace("%s", line.c_str()) : log().verbose("%s", line.c_str());
  }
  if (row.rules & kStored) {
    // The items were consumed above, so they are read a second time for the settings. The rewind
    // goes to the start of the parcel, which fits only the first row of a key.
    mItems.setDataPosition(0);
    ReadItems(row.items, mItems, settings());
  }
  // The message goes out after the settings are stored, so a stored value is kept even when no
  // engine is there to take it.
  const int32_t result = mInstance.sendToEngine(message);
  // This rule is tested first and therefore wins when a row also asks for the engine's answer.
  if (row.rules & kAnswersInvalid) return PLAYER_INVALID_OPERATION;
  return row.rules & kEngineAnswers ? result : okWithEngine();
}

// The engine's own answer is dropped; the result depends only on whether there is an engine.
int32_t ParameterRequest::send(const AMessage& message) {
  mInstance.sendToEngine(message);
  return okWithEngine();
}

// A null from the parcel becomes an empty text, because a string can't be built from null.
std::string ParameterRequest::readText() {
  const char* text = mItems.readCString();
  return text ? text : "";
}

std::string ParameterRequest::readCountedText() {
  const int32_t length = mItems.readInt32();
  // The whole text is consumed whatever the length says, so the next read starts behind it. A
  // length of 3 turns "abcdef" into "abc", and one beyond the end changes nothing.
  return readText().substr(0, static_cast<size_t>(length));  // a negative one takes all
}

int32_t ParameterRequest::setNetworkTimeout() {
  // The timeout is the second integer; the first has to be read to get past it.
  mItems.readInt32();
  const int32_t timeoutMs = mItems.readInt32();
  mInstance.mSourceParam.setInt32("param_datasource_network_timeout_ms", timeoutMs);
  // The same value is kept twice, as a number among the source parameters and as text among the
  // source options, so a change has to reach both. Nothing is sent to the engine, hence PLAYER_OK
  // even without one.
  mInstance.mSourceOptions["datasource_network_timeout_ms"] = std::to_string(timeoutMs);
  log().verbose("Playback SetParameter: network timeout value:(%d)", timeoutMs);
  return PLAYER_OK;
}

int32_t ParameterRequest::setHttpDns() {
  const std::string text = readText();
  mInstance.mSourceParam.setString("param_datasource_http_dns", text.c_str());
  mInstance.mSourceOptions["datasource_http_dns"] = text;
  log().verbose("Playback SetParameter: httpdns param:(%s)", LogText(text).c_str());
  return PLAYER_OK;
}

void ParameterRequest::setNetAdaption() {
  constexpr int32_t kPolicyDisabled = 4;
  // Any other text leaves the settings untouched.
  if (readText() != "disable") return log().error("we use auto policy default !");
  log().verbose(" KEY_PARAMETER_NETADAPTION netadaption policy :%d", kPolicyDisabled);
  settings().setInt32("net adaption policy", kPolicyDisabled);
}

void ParameterRequest::setHdmiTransparent() {
  // Both integers go straight into the settings, in this order; a running engine isn't told.
  const auto values =
      ReadItems({I32("audio hdmi transparent"), I32("audio hdmi transparent capability")}, mItems,
                settings());
  log().verbose(
      "%s",
      FillLogText(" KEY_PARAMETER_AUDIO_HDMI_TRANSPARENT transparent :%d, capability:%d", values)
          .c_str());
}

void ParameterRequest::setPackageName() {
  const std::string name = readText();
  log().verbose("App package name = %s", name.c_str());
  // Only the exact name "local" sets the item. Any other name is logged and leaves the settings as
  // they were.
  if (name != "local") return log().verbose("***Not local video player package name");
  log().verbose("Local video player app package name");
  settings().setInt32("app package name", 1);
}

// Milliseconds among the settings, ticks for the running engine.
void ParameterRequest::setSubtitleOffset() {
  const int32_t offsetMs = mItems.readInt32();
  log().verbose("subtitleOffsetTime:%d", offsetMs);
  settings().setInt32("subtitle offset time", offsetMs);
  // The product is formed in 64 bits, since a large offset could overflow an int32 before
  // Saturated sees it.
  mInstance.sendInt32("subtitle offset time", Saturated(int64_t{offsetMs} * kTicksPerMs));
}

void ParameterRequest::switchDomain() {
  const std::string domain = readText();
  const int32_t id = mInstance.mListenerId;
  mvcache_config_by_player_id(id, MV_SET_SWITCH_DOMAIN, domain.c_str());
  log().verbose("setDomainAfterNetChanged, mListenerId: %d, domain_name: %s", id,
                LogText(domain).c_str());
}

int32_t ParameterRequest::setCutMode() {
  const int32_t mode = mItems.readInt32();
  const float x = mItems.readFloat();
  const float y = mItems.readFloat();
  log().verbose("SetVideoRendRect, mode:%d, xoffset:%f, yoffset:%f", mode, x, y);
  // This is a direct call, not a message, and the values aren't stored: without an engine they are
  // lost and the call answers PLAYER_INVALID_OPERATION.
  if (mInstance.engine()) mInstance.engine()->SetVideoRendCutMode(mode, x, y);
  return okWithEngine();
}

int32_t ParameterRequest::setVisionIndex() {
  const int32_t index = mItems.readInt32();
  log().verbose("SetVideoVisionIndex, index:%d", index);
  if (mInstance.engine()) mInstance.engine()->SetVideoVisionIndex(index);
  return okWithEngine();
}

int32_t ParameterRequest::setBluetoothMode() {
  const int32_t mode = mItems.readInt32();
  log().verbose("[REZURE]:interface setBlueToothMode mode:%d ", mode);
  mInstance.sendInt32("set bluetooth mode", mode);
  // The mode is also stored in the instance, so it is kept without an engine even though the
  // answer is then PLAYER_INVALID_OPERATION.
  mInstance.mRenderSettings.bluetoothMode = mode;
  return okWithEngine();
}

int32_t ParameterRequest::switchSubtitles() {
  const int32_t on = mItems.readInt32();
  log().verbose("switch subtitle :%s", on != 0 ? "on" : "off");
  mInstance.sendInt32("subtitle switch onoff", on);
  return okWithEngine();
}

int32_t ParameterRequest::setSubtitleStyle() {
  AMessage message;
  // The first integer chooses between a reset and a new style; for any other number nothing is
  // sent.
  switch (mItems.readInt32()) {
    case 0:
      message.setInt32("subtitle reset style", 0);
      return send(message);
    case 1:
      // Only the pointer goes into the message; the style it points to isn't copied here.
      message.setPointer("subtitle set style",
                         static_cast<const SubtitleStyle*>(mItems.readPointer()));
      return send(message);
    default:
      log().error("invalud subtitle style set, ignore it");
      return PLAYER_INVALID_OPERATION;
  }
}

// Kinds count from 1; an entry of any other kind has no text.
int32_t ParameterRequest::setSubtitleFiles(std::initializer_list<const char*> itemOfKind) {
  AMessage message;
  // The count comes from the caller, so the loop also stops when the data runs out before the
  // count is used up.
  for (int32_t left = mItems.readInt32(); left > 0 && mItems.dataAvail() > 0; --left) {
    const int32_t kind = mItems.readInt32();
    // Skipping still uses up one of the count. With two names, kinds 1 and 2 are accepted, and
    // kind - 1 is the index of the name.
    if (kind < 1 || kind > std::ssize(itemOfKind)) continue;
    const std::string path = readText();
    if (!path.empty()) message.setString(itemOfKind.begin()[kind - 1], path.c_str());
  }
  // The message goes out even if no entry gave a path.
  return send(message);
}

int32_t ParameterRequest::changeDataSource() {
  log().verbose("KEY_PARAMETER_CHANGE_DATASOURCE");
  const std::string url = readCountedText();
  AMessage options;
  for (int32_t left = mItems.readInt32(); left > 0 && mItems.dataAvail() > 0; --left) {
    // The name is read in a statement of its own. As two arguments of one call, name and value
    // could be read in either order and end up swapped.
    const std::string name = readCountedText();
    options.setString(name, readCountedText().c_str());
  }
  IPlaybackEngine* const engine = mInstance.engine();
  // Any engine result other than ME_OK, like a missing engine, becomes PLAYER_INVALID_OPERATION.
  return engine && engine->ChangeDataSource(url.c_str(), options) == ME_OK
             ? PLAYER_OK
             : PLAYER_INVALID_OPERATION;
}
