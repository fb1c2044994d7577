#pragma once

#include <QHash>
#include <QList>
#include <QVariant>

#include <functional>
#include <memory>
#include <mutex>

// Settings that have no operation of their own travel to the native player by name. Beside each
// name stand the keys of its user information.
inline constexpr char MXMsgSetSubtitleStyle[] = "MXMsgSetSubtitleStyle";    // "style"
inline constexpr char MXMsgSwitchSubtitle[] = "MXMsgSwitchSubtitle";        // "enableSubtitle"
inline constexpr char MXMsgEndBufferPosition[] = "MXMsgEndBufferPosition";  // the name itself
inline constexpr char MXMsgSetColorBlind[] = "MXMsgSetColorBlind";          // "type", "level"
inline constexpr char MXMsgAppBgStatus[] = "MXMsgAppBgStatus";
inline constexpr char MXMsgPositionUpdateInterval[] = "MXMsgPositionUpdateInterval";  // the name
inline constexpr char MXMsgAddPostVipAd[] = "MXMsgAddPostVipAd";        // "items": MXCoreURLItems
inline constexpr char MXMsgSetTCBrightness[] = "MXMsgSetTCBrightness";  // "lux"
inline constexpr char MXMsgSetSubtitleOffset[] = "MXMsgSetSubtitleOffset";  // "offset"
inline constexpr char MXMsgFilmTracks[] = "MXMsgFilmTracks";  // answers a text, see film_tracks.h
inline constexpr char MXMsgSetFilmSubtitles[] = "MXMsgSetFilmSubtitles";  // "track"
inline constexpr char MXMsgSetFilmSound[] = "MXMsgSetFilmSound";          // "track"

struct MXResult {
  QVariant rcValue = {};  // what the sender gets
  bool stop = false;      // of a listed message: ends the dispatch; of a chained one: its chain
};

// A handler, and those that are chained behind it.
struct MXCoreMsg {
  using Handler = std::function<MXResult(const QVariantMap& userInfo, const void* sender)>;
  using Ptr = std::shared_ptr<const MXCoreMsg>;

  static Ptr newMsg(const QString& name, Handler handler, Ptr next = nullptr);

  QString name;
  Handler handler;
  Ptr next;
};

// Runs the handlers of a name on the sender's thread, one dispatch at a time. A handler may send.
class MXCoreMsgDispatcher {
 public:
  void registerMsg(MXCoreMsg::Ptr message);
  // The value of the last handler that ran.
  QVariant sendMsg(const QString& name, const QVariantMap& userInfo, const void* sender);

 private:
  std::recursive_mutex mLock;
  QHash<QString, QList<MXCoreMsg::Ptr>> msgPool;
};
