#pragma once

#include <QSet>

#include <atomic>
#include <chrono>
#include <optional>

#include "app/PlayCenter/cast_support/base_wireless_player.h"
#include "app/PlayCenter/cast_support/multi_screen_object.h"
#include "sdk/kit/serial_queue.h"

class MXWirelessVantorManager;
class ReachabilityMonitor;

// The casting engine. It keeps the list of renderers through changes of the network, casts a video
// to one of them, and learns what happens there by asking once a second. Making it starts the UPnP
// stack; the file server starts with the first file. Main thread only; it is never destroyed.
class MXCoreMultiScreevIzudirInternal : public MXCoreBaseWirelessPlayer,
                                        public MultiScreenDeviceListener,
                                        public MultiScreenStateListener {
 public:
  using Clock = std::chrono::steady_clock;
  enum State : int32_t { kPreparing = 0, kPlaying = 1, kPaused = 2, kStopped = 3 };

  static MXCoreMultiScreevIzudirInternal* shardeInstance();

  // The renderers.
  void startSearchDevice() override;
  void cancelSearchDevice() { mSearchTimer.stop(); }
  QStringList deviceList() override;
  // With the remembered renderers of this network that are not there now.
  QVariantList deviceInfoList() override;
  QVariantList rcsDeviceInfoList() override;
  QString currentDevice() const override;
  QVariantMap currentDeviceInfo() const override;
  uint64_t getTotalDevCount() const override { return dlnaList.size(); }
  uint64_t getDlnaDevCount() const override { return dlnaList.size(); }
  // Null when it is not listed. Good until the list changes.
  MXCoreMultiScreenDevice* getMultiScreenDevByUuid(const QString& uuid);
  void checkWifiChange();
  void updateDlnaDevList(const QString& addedUuid);

  // On the core's threads.
  void onDeviceAdded(const ClientObject& client) override;
  void onDeviceRemoved(const QString& uuid, uint64_t protocolType) override;
  void onStringVariableChanged(const QString& name, const QString& value) override;

  // The cast.
  QString getHttpFileUrl(const QString& path) override;
  bool startPlayWithURL(const QString& url, const QVariantMap& deviceInfo,
                        const QVariantMap& videoInfo, double start, double length) override;
  void retryPlay() override;
  void play() override;
  void pause() override;
  void seekTo(double seconds) override;
  void changeVolume(double fraction) override;
  void stop() override;
  void stopEx(bool stopRenderer) override;
  void quit() override;
  void deInit() override;

  double duration() const override { return mCast.total; }
  double played() const override { return std::max(mCast.position, 0.0); }
  bool isPlaying() const override { return mCast.airPlaying; }
  bool isPausing() const override { return mCast.state == kPaused; }
  int64_t playerType() const override { return curPlayerType; }

  // The last cast, which is looked for again when its renderer is listed.
  void saveLastDlnaProjInfo(const QString& uuid, const QString& mirvoVid, bool isRcs);
  void checkAndSyncProjInfo(const QString& uuid);
  void checkProjingUrl(const QString& uri, const QString& uuid);

  bool isNeedCheckProjInfo = false;
  bool isHasInitStack = false;
  int32_t httpServerPort = 0;  // 0 until a file is cast, and when none was free
  QList<MXCoreMultiScreenDevice> dlnaList;
  // The one that the viewer chose, until he leaves it. It may be away.
  std::optional<MXCoreMultiScreenDevice> playingDevice;
  QString currentWifiSsid;
  QString lastAddedWifiSsid;
  // The renderers that were reported as new: those of origin 1, and the others.
  QSet<QString> historyKgateDevUUIDDic;
  QSet<QString> historyDevUUIDDic;

  // Tests shorten the timer's interval, and move the clock on.
  QTimer positionTimer;
  std::function<Clock::time_point()> now = Clock::now;

 private:
  using Message = MXCoreWirelessPlayerDelegate::Message;

  struct Turn {
    QString uuid;                     // of the renderer that has yet to answer
    uint64_t holder = 0;              // the projection whose request is under way
    std::function<void()> next = {};  // starts the latest projection
  };

  // What the polling asks each second, unless its last request is still under way. Also a command.
  struct Question {
    std::weak_ptr<void> request = {};  // expires with it, also when no answer comes
    Clock::time_point askedAt = {};
  };

  // What belongs to one cast, so that none of it outlives that.
  struct Cast {
    State state = kStopped;
    bool airPlaying = false;
    double position = 0;  // seconds
    double total = 0;
    double startPlayPosition = 0;  // milliseconds
    bool isRetryProj = false;
    bool isGetSetAVUrlResult = false;
    bool isStartSeekInDoubt = false;
    bool mayTellOldPosition = false;  // the renderer had another video of ours just before
    std::optional<int64_t> oldPosition = {};
    int32_t stoppedCount = 0;  // answers in a row
    Question positionQuestion = {};
    Question stateQuestion = {};
    Question addressQuestion = {};
    Question command = {};
    // Empty until the renderer has told one; the present time while it doesn't play.
    std::optional<Clock::time_point> lastPositionTime = {};
    QString toldAddress = {};  // the renderer's spelling of ours, or where that has led it
    Clock::time_point lastGetStateTime = {};
    Clock::time_point firstPlayingStateTime = {};
    Clock::time_point lastTimeUnderWay = {};  // or still followed at its end
    std::chrono::seconds projAliveTime{30};
  };

  explicit MXCoreMultiScreevIzudirInternal(ReachabilityMonitor* network);

  static const MXWirelessVantorManager& switches();
  static void postEvent(const QVariantMap& event);

  void loadLastProjInfo();
  void startFileServer();
  // "" without a network or a free port.
  QString fileServerAddress() const;
  bool isFromHere(const QString& url) const;
  void p_configVantor();
  void initStack();
  void stopStack();
  void watchNetwork(ReachabilityMonitor* network);
  void networkChanged(bool isReachable);
  void p_multiScreenSearch();
  void followListedRenderer(const MXCoreMultiScreenDevice& renderer, bool isAdded);
  void reportIfNew(const MXCoreMultiScreenDevice& renderer);

  void choose(const QVariantMap& deviceInfo);
  void leaveRenderer();
  void endCast();
  bool startProjection(const Cast& next);
  void sendStopAndStart();
  void sendStart();
  void startAccepted();
  void startRejected(int code);
  void beginPlayEvent();

  void p_startTimer() { positionTimer.start(); }
  void p_keepConnect();
  bool hasMovedAway() const;
  bool mayAsk(const Question& question) const;
  bool isObeying() const;
  void positionAnswered(int64_t milliseconds);
  void transportStateAnswered(const QString& transportState);
  void playingAnswered();
  void askAddress();
  void addressAnswered(const QString& url);
  void stoppedAnswered();
  bool isOldPosition(int64_t milliseconds);
  void repeatDroppedStartSeek();
  void firstSignOfPlay(const QString& reason);
  void wirelessPlayerPlayEvent();
  void wirelessPlayerPauseEvent();
  void wirelessPlayerStopEvent();
  void p_sendWirelessPlayerErrorEvent();

  bool delegateAnswers(Message message) const { return delegate && delegate->answers(message); }
  void sendError(MXCoreWirelessPlayerDelegate::ErrorCode code);

  // A completion for the facade. It does its work on the main thread, and only while no later
  // projection has begun and this one has not ended.
  template <class... Value>
  std::function<void(Value...)> onMain(auto work) {
    return [this, asked = mProjection.load(), work](Value... value) {
      kit::postToMain([=, this] {
        if (asked == mProjection) work(value...);
      });
    };
  }

  // The same for a question of the polling.
  template <class... Value>
  std::function<void(Value...)> asking(Question& question, auto work) {
    const auto request = std::make_shared<bool>();
    question = {request, now()};
    return [request, answered = onMain<Value...>(work)](Value... value) { answered(value...); };
  }

  // And for the "Stop" and the address that begin a projection. Requests travel side by side and
  // could overtake each other, so the next projection to this renderer waits for the answer.
  template <class... Value>
  std::function<void(Value...)> holdingTurn(const QString& uuid, auto work) {
    mTurn = {uuid, mProjection};
    return [this, asked = mTurn.holder, work](Value... value) {
      kit::postToMain([=, this] {
        const Turn ended = asked == mTurn.holder ? std::exchange(mTurn, {}) : Turn();
        if (asked == mProjection) work(value...);
        if (ended.next) ended.next();
      });
    };
  }

  MultiScreenObject* const player = MultiScreenObject::sharedInstance();
  // For the calls that may block.
  kit::SerialQueue multiscreen_queue{kit::SerialQueue::AtEnd::kLeave};

  QTimer mSearchTimer;
  int32_t remainSearchCount = 0;

  std::atomic<uint64_t> mProjection = 0;  // counts them
  Cast mCast;
  Turn mTurn;
  bool mMayRendererPlay = false;  // it took a video of ours, and has not said that it stopped
  int32_t curPlayerType = 0;
  int32_t tpUrlCount = 0;
  bool isUserEverProjectVideo = false;
};
