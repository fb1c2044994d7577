#pragma once

#include <QList>
#include <QObject>
#include <QSize>
#include <QStringList>

#include <functional>
#include <memory>

struct mpv_event;
struct mpv_event_property;
struct mpv_handle;

// One film of the queue. Times are seconds. The player fills in all but the first three.
struct QueueItem {
  enum Status { kUnknown, kReadyToPlay, kFailed };

  QString url = {};
  double startTime = 0;
  QStringList subtitleUrls = {};  // the first is shown

  Status status = kUnknown;  // again each time the item becomes the current one
  double duration = 0;       // 0 while it is not known
  bool isOpenEnded = false;  // a stream: its duration may be only what has come so far
  double currentTime = 0;
  double loadedUntil = 0;
  QSize presentationSize = {0, 0};
};

// The platform's media player, libmpv, with a queue of items of which it loads one at a time.
// No call waits for it. Main thread only; its owner must outlive each of its signals.
class QueuePlayer : public QObject {
  Q_OBJECT

 public:
  using Item = std::shared_ptr<QueueItem>;
  using SeekHandler = std::function<void(bool finished)>;

  // For tests: the players made from now on stay silent.
  static inline bool withoutSoundCard = false;

  QueuePlayer();
  ~QueuePlayer() override;

  // False when libmpv could not be started; every item then fails.
  bool isReady() const { return mHandle != nullptr; }

  // The first of the queue; null when that is empty. It stays at its end until it is advanced.
  Item currentItem() const { return mQueue.value(0); }
  // False for an item that is in the queue already.
  bool insertItem(const Item& item);
  void advanceToNextItem();
  void removeAllItems();

  void play() { setRate(1); }
  void pause() { setRate(0); }
  float rate() const { return mRate; }
  void setRate(float rate);
  float volume() const { return mVolume; }
  void setVolume(float volume);
  // To that very picture. An earlier seek that is still under way ends unfinished.
  void seekToTime(double time, SeekHandler handler);
  void cancelPendingSeeks() { finishSeek(false); }

  // For the layer that shows the pictures, which shares the handle until it has let go of it.
  const std::shared_ptr<mpv_handle>& handle() const { return mHandle; }
  // A film that is loaded before there is an output plays without pictures, so none is until then.
  void outputIsReady();
  void setVideoGravity(uint64_t gravity);
  // By how much a plain layer must turn the picture clockwise: 0, 90, 180 or 270 degrees.
  int rotation() const { return mRotation; }

 signals:
  void currentItemChanged();
  void rateChanged();
  // The picture has begun to move, or moves again.
  void playbackResumed();
  void playbackStalled();
  // Each second of playing, and after a jump.
  void timeTick();

  // Of the current item.
  void itemStatusChanged();
  void loadedTimeRangesChanged();
  void likelyToKeepUpChanged(bool likely);
  void bufferEmptyChanged(bool empty);
  void presentationSizeChanged();
  void didPlayToEnd();
  void failedToPlayToEnd();

 private:
  // How far libmpv has come with the last command of its kind. What it reports before kBegun is
  // about an earlier one.
  enum class Stage { kNone, kAsked, kAccepted, kBegun };

  void start();
  void set(const char* property, const QString& value);
  uint64_t command(const QList<QByteArray>& words);
  void itemBecameCurrent();
  void loadCurrentItem();
  void finishSeek(bool finished);
  void failCurrentItem();

  void takeEvents();
  void onEvent(const mpv_event& event);
  void onReply(const mpv_event& event);
  void onPlaybackRestart();
  void onAnswer(const mpv_event& reply);
  void onPictureMoves();
  void onProperty(const mpv_event_property& property);
  void onTime(double time);
  void onStall(bool stalled);
  void onEnd();
  bool itemIsReady() const;

  std::shared_ptr<mpv_handle> mHandle;
  std::function<void()> mWakeUp;  // called on libmpv's threads
  QList<Item> mQueue;
  bool mHasOutput = false;
  int mRotation = 0;
  float mRate = 0;
  float mVolume = 1;
  bool mStalled = false;
  bool mAtEnd = false;
  double mLastTick = 0;

  uint64_t mLastRequest = 0;
  Stage mLoad = Stage::kNone;
  uint64_t mLoadRequest = 0;
  int64_t mLoadEntry = 0;  // libmpv's number for the file
  uint64_t mDurationRequest = 0;
  Stage mSeek = Stage::kNone;
  uint64_t mSeekRequest = 0;
  SeekHandler mSeekHandler;
};
